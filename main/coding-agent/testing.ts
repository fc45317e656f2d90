import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { CODEX_VERSION_LINE, type CodexRuntimeArtifact } from './runtime-artifacts'

/**
 * A stand-in for the agent: a script that tells its version, else runs `body`. That sees `args`, the `prompt`, the path
 * `lastMessage`, `say(event)` for a line of output, `ask(input)` for the items that its model answers, and `require`.
 */
function fakeCodexScript(body: string, version = CODEX_VERSION_LINE): string {
  // The shell answers for the version, since Node can take its time on a busy machine.
  return `#!/bin/sh
':' //; [ "$1" = --version ] && echo '${version}' && exit; exec '${process.execPath}' "$0" "$@"
const args = process.argv.slice(2)
const lastMessage = args[args.indexOf('--output-last-message') + 1]
const say = (event) => console.log(JSON.stringify(event))
const prompt = require('node:fs').readFileSync(0, 'utf8')
async function ask(input) {
  const read = (name) => require('node:fs').readFileSync(process.env.CODEX_HOME + '/' + name, 'utf8')
  const [, base] = /^base_url = "(.+)"$/m.exec(read('config.toml'))
  const tools = [{ type: 'function', name: 'shell', parameters: { type: 'object' } }]
  const body = { model: 'gpt-5.4', instructions: read('../system-instructions.md'), input, tools, tool_choice: 'auto', stream: true }
  const headers = { authorization: 'Bearer ' + process.env.CODEX_API_KEY, 'content-type': 'application/json' }
  const response = await fetch(base + '/responses', { method: 'POST', headers, body: JSON.stringify(body) })
  const events = [...(await response.text()).matchAll(/^data: (.+)$/gm)].map(([, data]) => JSON.parse(data))
  return events.filter(({ type }) => type === 'response.output_item.done').map(({ item }) => item)
}
${body}
`
}

export function writeFakeCodex(body: string, version?: string, file = join(temporaryDirectory(), 'codex')): string {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, fakeCodexScript(body, version), { mode: 0o755 })
  return file
}

/** What a run says that ends well. */
export const sayAnswer = (text: string) => `
  say({ type: 'turn.started' })
  say({ type: 'item.completed', item: { type: 'agent_message', text: ${JSON.stringify(text)} } })
  say({ type: 'turn.completed', usage: { input_tokens: 7 } })`

/** The stand-in as a package for this machine, with its row of the table. */
export function packFakeCodex(body: string, version?: string): { archive: Buffer; artifact: CodexRuntimeArtifact } {
  const folder = temporaryDirectory()
  writeFakeCodex(body, version, join(folder, 'package', 'bin', 'codex'))
  const file = join(folder, 'codex.tgz')
  execFileSync('tar', ['-czf', file, '-C', folder, 'package'])
  const archive = readFileSync(file)
  return {
    archive,
    artifact: {
      platform: process.platform,
      arch: process.arch,
      packageVersion: 'test',
      executableRelativePath: 'bin/codex',
      archivePath: 'agent/codex.tgz',
      sha512Base64: createHash('sha512').update(archive).digest('base64'),
    },
  }
}
