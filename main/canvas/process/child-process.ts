import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { deferred, withTimeLimit } from '@shared/async/waits'

const EXIT_GRACE_MS = 3500
const KILL_GRACE_MS = 1000
const LAST_WORDS_MS = 2000

type Unlisten = () => void
export type ProcessExit = [code: number | null, signal: NodeJS.Signals | null]

/** A running backend, as its host sees it. */
export interface CanvasProcess {
  onStdout(listener: (text: string) => void): Unlisten
  onStderr?(listener: (text: string) => void): Unlisten
  onExit(listener: (...exit: ProcessExit) => void): Unlisten
  onError(listener: (error: Error) => void): Unlisten
  /** Sends nothing when a signal was sent before. */
  kill(signal?: NodeJS.Signals): void
  /** Resolves when the process is gone, or cannot be ended. */
  terminate(): Promise<void>
}

export interface CanvasCommand {
  command: string
  args: readonly string[]
  cwd?: string
  env: NodeJS.ProcessEnv
}

export type ProcessFactory = (command: CanvasCommand) => CanvasProcess

async function endWindowsProcessTree(pid: number): Promise<void> {
  const args = ['/PID', String(pid), '/T', '/F']
  const tool = spawn('taskkill.exe', args, { windowsHide: true, stdio: 'ignore' })
  await once(tool, 'close').catch(() => {})
}

export const defaultProcessFactory: ProcessFactory = ({ command, args, cwd, env }) => {
  const isWindows = process.platform === 'win32'
  const child = spawn(command, args, {
    cwd,
    env,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
    // Ctrl+C in a terminal reaches the whole group of the host, and the canvas must still save then.
    detached: !isWindows,
  })
  // Stays, because an error that nobody listens to would end the host.
  child.on('error', () => {})
  const gone = deferred()
  const outcome = deferred<ProcessExit>()
  child.once('exit', (...exit) => {
    gone.resolve()
    // Its last words are still on their way, unless a child of its own keeps the pipes open.
    setTimeout(outcome.resolve, LAST_WORDS_MS, exit).unref()
    child.once('close', () => outcome.resolve(exit))
  })
  const hasExited = () => child.pid === undefined || child.exitCode !== null || child.signalCode !== null
  const goneWithin = (ms: number) => withTimeLimit(gone.promise, ms, () => new Error('still running'))

  function listenTo(stream: Readable, listener: (text: string) => void): Unlisten {
    stream.setEncoding('utf8').on('data', listener)
    return () => stream.off('data', listener)
  }

  function kill(signal: NodeJS.Signals = 'SIGTERM'): void {
    if (!child.killed) child.kill(signal)
  }

  return {
    onStdout: (listener) => listenTo(child.stdout, listener),
    onStderr: (listener) => listenTo(child.stderr, listener),
    onExit(listener) {
      let isListening = true
      void outcome.promise.then((exit) => isListening && listener(...exit))
      return () => void (isListening = false)
    },
    onError(listener) {
      child.on('error', listener)
      return () => child.off('error', listener)
    },
    kill,
    async terminate() {
      if (hasExited()) return
      if (isWindows && child.pid) await endWindowsProcessTree(child.pid)
      else kill()
      await goneWithin(EXIT_GRACE_MS).catch(async () => {
        child.kill('SIGKILL')
        await goneWithin(KILL_GRACE_MS).catch(() => {})
      })
    },
  }
}
