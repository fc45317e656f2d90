import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Stands for the LibTV program: it knows one node, with its output, and notes how it is called. */
export function writeLibTv(folder: string, node: string, url: unknown = '') {
  const [path, reply, log] = ['libtv', 'node.json', 'calls.log'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ]
  /** The node has this output now. */
  const make = (output: unknown) => writeFileSync(reply, JSON.stringify({ nodeKey: node, data: { url: output } }))
  make(url)
  writeFileSync(log, '')
  const script = `#!/bin/sh\necho "$*" $(env | grep -i '^libtv') >> '${log}'\ncat '${reply}'\n`
  writeFileSync(path, script, { mode: 0o755 })
  /** The arguments of each call, and after them the settings that it got. */
  const calls = () => readFileSync(log, 'utf8').split('\n').filter(Boolean)
  return { path, calls, make }
}
