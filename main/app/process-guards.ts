import { logError } from '@main/support/log-error'
import type { RecordCrashEvent } from './crash-log'

/** A stray error in one subject must not take the author's unsaved text down with the host. */
export function surviveStrayErrors(recordAppCrashEvent: RecordCrashEvent): void {
  const reportAs = (event: 'host-uncaught-exception' | 'host-unhandled-rejection') => (error: unknown) => {
    logError(`[app] ${event}:`, error)
    recordAppCrashEvent({ event, processType: 'host', error })
  }
  process.on('uncaughtException', reportAs('host-uncaught-exception'))
  process.on('unhandledRejection', reportAs('host-unhandled-rejection'))
  // Once the terminal is gone every log line fails, and would be logged in its turn.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
}

// npm passes a terminal's Ctrl+C on, so one key press arrives twice.
const SAME_KEY_PRESS_MS = 1000

/** A signal, or the loss of the parent that forked us, quits in order. Another one while that is going on ends the process at once. */
export function quitOnSignals(quit: () => Promise<void>): void {
  let askedAt: number | undefined
  function ask(): void {
    if (askedAt === undefined) {
      askedAt = Date.now()
      void quit().then(() => (askedAt = undefined))
    } else if (Date.now() - askedAt > SAME_KEY_PRESS_MS) process.exit(1)
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP', 'disconnect']) process.on(signal, ask)
  // A parent that has ended while we were getting ready is told of only once, and nobody was listening yet.
  if (process.connected === false) ask()
}
