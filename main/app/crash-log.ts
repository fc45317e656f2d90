import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { appendToLog } from '@main/support/log-file'
import { clamp } from '@shared/values'
import { type CrashEventInput, type CrashMetadata, sanitizeAppCrashEvent } from './crash-event'

const MAX_PENDING = 200
const MAX_BYTES = 1024 * 1024

export type RecordCrashEvent = (input: CrashEventInput) => void

interface CrashEventLogger {
  /** Never fails and never waits. */
  record(input: CrashEventInput, metadata?: CrashMetadata): void
  /** Resolves when every recorded line has been written or dropped. */
  flush(): Promise<void>
}

export function createAppCrashEventLogger(
  file: string,
  { maxPending = MAX_PENDING, maxBytes = MAX_BYTES } = {},
): CrashEventLogger {
  const pendingLimit = clamp(maxPending, 1, MAX_PENDING)
  let waiting: string[] = []
  let draining: Promise<void> | undefined

  async function writeWaiting() {
    await mkdir(dirname(file), { recursive: true })
    await appendToLog(file, waiting.splice(0).join(''), maxBytes)
  }

  async function drain() {
    while (waiting.length) await writeWaiting().catch(() => (waiting = []))
    draining = undefined
  }

  return {
    record(input, metadata) {
      try {
        const event = sanitizeAppCrashEvent(input, metadata)
        if (!event) return
        if (waiting.length >= pendingLimit) waiting.shift()
        waiting.push(`${JSON.stringify(event)}\n`)
        draining ??= drain()
      } catch {
        // Reporting a fault must not cause the next one.
      }
    },
    flush: async () => draining,
  }
}
