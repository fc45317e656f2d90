import { spawn } from 'node:child_process'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { resourcePath } from '@main/support/installation'

export const PACK = join(resourcePath('skills'), 'inkpot-claudecode')

/** What a script of the pack exports; loading it runs nothing. */
export const loadScript = (path: string) => createRequire(import.meta.url)(join(PACK, path))

/** As a caller without a terminal runs it. It does not block, so that the test's own servers can answer. */
export function startScript(script: string, args: string[], options: { cwd?: string; env?: NodeJS.ProcessEnv } = {}) {
  const child = spawn(process.execPath, [script, ...args], { ...options, stdio: ['ignore', 'pipe', 'pipe'] })
  const output = { stdout: '', stderr: '' }
  child.stdout.setEncoding('utf8').on('data', (text) => (output.stdout += text))
  child.stderr.setEncoding('utf8').on('data', (text) => (output.stderr += text))
  const ended = new Promise<{ code: number | null } & typeof output>((resolve) =>
    child.on('close', (code) => resolve({ code, ...output })),
  )
  return { child, ended }
}
