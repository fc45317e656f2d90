import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Stands for the LibTV program: it knows one node and prints it, with the output once it has run. What it was called with,
 * and the settings that it got, stand in its log.
 */
export function writeLibTv(folder: string, node: string, url: unknown = '') {
  const path = join(folder, 'libtv')
  const log = join(folder, 'libtv.log')
  const script = `#!${process.execPath}
const { appendFileSync, readFileSync } = require('node:fs')
const args = process.argv.slice(2)
const settings = Object.entries(process.env).filter(([name]) => /^libtv/i.test(name))
appendFileSync(${JSON.stringify(log)}, JSON.stringify([args.join(' '), Object.fromEntries(settings)]) + '\\n')
const hasRun = readFileSync(${JSON.stringify(log)}, 'utf8').includes('--run')
console.log(JSON.stringify({ nodeKey: ${JSON.stringify(node)}, data: hasRun ? { url: ${JSON.stringify(url)} } : {} }))
`
  writeFileSync(log, '')
  writeFileSync(path, script, { mode: 0o755 })
  const calls = (): [string, Record<string, string>][] =>
    readFileSync(log, 'utf8')
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line))
  return { path, calls }
}
