// A skill's script runs as a child of the host's own Node, and sees next to nothing of the host's environment.
import { spawn } from 'node:child_process'
import { extname } from 'node:path'
import type { Readable } from 'node:stream'
import { errorMessage } from '@shared/values'

const DEFAULT_TIMEOUT_MS = 60_000
const DEFAULT_MAX_OUTPUT_BYTES = 64 * 1024
const KILL_GRACE_MS = 1000
const WINDOWS_VARIABLES = ['PATHEXT', 'SystemRoot', 'SystemDrive', 'TEMP', 'TMP', 'USERPROFILE']

interface RunScriptOptions {
  cwd?: string
  args?: string[]
  timeoutMs?: number
  /** Of each of the two streams. */
  maxOutputBytes?: number
  envWhitelist?: string[]
  signal?: AbortSignal
}

export interface SkillScriptRun {
  /** Null when a signal ended the script, or when it never started. */
  exitCode: number | null
  signal: string | null
  stdout: string
  stderr: string
  truncated: boolean
  timedOut: boolean
  error?: string
  durationMs: number
}

function neverStarted(error: string): SkillScriptRun {
  const nothing = { stdout: '', stderr: '', truncated: false, timedOut: false, durationMs: 0 }
  return { exitCode: null, signal: null, ...nothing, error }
}

function reducedEnvironment(whitelist: string[] = []): NodeJS.ProcessEnv {
  const names = ['PATH', ...whitelist, ...(process.platform === 'win32' ? WINDOWS_VARIABLES : [])]
  return Object.fromEntries(names.filter((name) => name in process.env).map((name) => [name, process.env[name]]))
}

function capture(stream: Readable, maxBytes: number) {
  const chunks: Buffer[] = []
  let seen = 0
  stream.on('data', (chunk: Buffer) => {
    if (seen < maxBytes) chunks.push(chunk.subarray(0, maxBytes - seen))
    seen += chunk.length
  })
  return { text: () => Buffer.concat(chunks).toString(), isCut: () => seen > maxBytes }
}

function runChild(scriptPath: string, options: RunScriptOptions): Promise<SkillScriptRun> {
  const { cwd, args = [], timeoutMs = DEFAULT_TIMEOUT_MS, maxOutputBytes = DEFAULT_MAX_OUTPUT_BYTES, signal } = options
  return new Promise((resolve) => {
    const startedAt = Date.now()
    const child = spawn(process.execPath, ['--no-deprecation', scriptPath, ...args], {
      cwd,
      env: reducedEnvironment(options.envWhitelist),
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    })
    const stdout = capture(child.stdout, maxOutputBytes)
    const stderr = capture(child.stderr, maxOutputBytes)
    let stoppedBy: 'limit' | 'abort' | undefined
    let lastResort: NodeJS.Timeout | undefined

    function stop(reason: 'limit' | 'abort'): void {
      if (stoppedBy) return
      stoppedBy = reason
      child.kill('SIGTERM')
      lastResort = setTimeout(() => {
        child.kill('SIGKILL')
        // A process that the script left behind may hold the pipes open for ever.
        lastResort = setTimeout(() => child.stdio.map((pipe) => pipe?.destroy()), KILL_GRACE_MS)
      }, KILL_GRACE_MS)
    }

    function finish(exitCode: number | null, endedBy: string | null, error?: string): void {
      clearTimeout(limit)
      clearTimeout(lastResort)
      signal?.removeEventListener('abort', abort)
      resolve({
        exitCode,
        signal: endedBy,
        stdout: stdout.text(),
        stderr: stderr.text(),
        truncated: stdout.isCut() || stderr.isCut(),
        timedOut: stoppedBy === 'limit',
        error,
        durationMs: Date.now() - startedAt,
      })
    }

    const abort = () => stop('abort')
    const limit = setTimeout(stop, timeoutMs, 'limit')
    child.on('error', (error) => finish(null, null, error.message))
    child.once('close', (code, endedBy) => finish(code, endedBy, stoppedBy === 'abort' ? '已被取消' : undefined))
    if (signal?.aborted) abort()
    else signal?.addEventListener('abort', abort)
  })
}

/** Never rejects: a failure stands in the result. */
export async function runScript(scriptPath: string, options: RunScriptOptions = {}): Promise<SkillScriptRun> {
  const extension = extname(scriptPath).toLowerCase()
  if (extension !== '.js') return neverStarted(`不支持的脚本类型 ${extension || '(无扩展名)'}，目前只支持 .js`)
  return runChild(scriptPath, options).catch((error) => neverStarted(errorMessage(error)))
}
