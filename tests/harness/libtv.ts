import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Stands for the LibTV program: it knows one node, with its output, and notes how it is called. */
export function writeLibTv(folder: string, node: string, url: unknown = '') {
  const fileOf = (name: string) => join(folder, name)
  const [path, reply, log, failures] = [fileOf('libtv'), fileOf('node.json'), fileOf('calls.log'), fileOf('failures')]
  /** The node has this output now. */
  const make = (output: unknown) => writeFileSync(reply, JSON.stringify({ nodeKey: node, data: { url: output } }))
  make(url)
  /** The next run of the node makes this. */
  const next = fileOf('next.json')
  const makeInRun = (output: unknown) => writeFileSync(next, JSON.stringify({ nodeKey: node, data: { url: output } }))
  writeFileSync(log, '')
  /** As without a connection. */
  const failNext = (times: number) => writeFileSync(failures, 'x\n'.repeat(times))
  failNext(0)
  const fail = `if [ -s '${failures}' ]; then sed -i 1d '${failures}'; exit 1; fi`
  const run = `case "$*" in *--run) [ -f '${next}' ] && mv '${next}' '${reply}';; esac`
  const script = `#!/bin/sh\necho "$*" $(env | grep -i '^libtv') >> '${log}'\n${fail}\n${run}\ncat '${reply}'\n`
  writeFileSync(path, script, { mode: 0o755 })
  /** The arguments of each call, and after them the settings that it got. */
  const calls = () => readFileSync(log, 'utf8').split('\n').filter(Boolean)
  return { path, calls, make, makeInRun, failNext }
}
