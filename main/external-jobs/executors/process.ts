import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { asRecord, errorCode } from '@shared/values'

const DEFAULT_BUFFER_BYTES = 1024 * 1024

interface ProcessOptions {
  signal: AbortSignal
  /** In milliseconds. */
  timeout: number
  /** That of the host when absent. */
  env?: NodeJS.ProcessEnv
  /** Of each of the two outputs. */
  maxBuffer?: number
}

/**
 * Runs a program once, without a shell, and settles only when it has ended: its files can then be removed. The error of
 * a failed run carries what diagnostics keep of it.
 */
export async function runAsyncPlanAProcess(
  program: string,
  args: string[],
  { signal, timeout, env, maxBuffer = DEFAULT_BUFFER_BYTES }: ProcessOptions,
): Promise<{ stdout: string; stderr: string }> {
  signal.throwIfAborted()
  const startedAt = performance.now()
  const running = promisify(execFile)(program, args, { timeout, env, maxBuffer, windowsHide: true })
  const stop = () => void running.child.kill()
  signal.addEventListener('abort', stop, { once: true })
  try {
    return await running
  } catch (error) {
    const { code, killed } = asRecord(error)
    throw Object.assign(error as Error, {
      exitCode: typeof code === 'number' ? code : undefined,
      errorCode: errorCode(error) || undefined,
      timedOut: killed === true && !signal.aborted,
      durationMs: Math.round(performance.now() - startedAt),
    })
  } finally {
    signal.removeEventListener('abort', stop)
  }
}
