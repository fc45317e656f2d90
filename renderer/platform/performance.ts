import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import {
  MAX_PERFORMANCE_EVENTS_PER_CALL,
  type PerformanceEvent,
  performanceSizeBucket,
} from '@shared/diagnostics/performance'
import { nowIso } from '@shared/values'

const FLUSH_DELAY_MS = 2000

interface MeasurementDetails {
  payloadBytes?: number
  entityCountBucket?: string
  status?: 'ok' | 'error'
}

const waiting: PerformanceEvent[] = []
let isFlushScheduled = false
let stopRunning: (() => void) | undefined

const canRecord = () => getPlatformBridgeOrNull()?.recordPerformanceEvents !== undefined

/** Measuring must never disturb the author: a batch that cannot be sent is lost without a word. */
async function send(events: PerformanceEvent[]): Promise<void> {
  try {
    await getPlatformBridgeOrNull()?.recordPerformanceEvents?.(events)
  } catch {}
}

function scheduleFlush(): void {
  if (isFlushScheduled) return
  isFlushScheduled = true
  setTimeout(() => {
    isFlushScheduled = false
    void send(waiting.splice(0, MAX_PERFORMANCE_EVENTS_PER_CALL))
    if (waiting.length > 0) scheduleFlush()
  }, FLUSH_DELAY_MS)
}

export function recordRendererPerformance(name: string, durationMs: number, details: MeasurementDetails = {}): void {
  if (!canRecord()) return
  const { payloadBytes, entityCountBucket = 'unknown', status = 'ok' } = details
  const payloadSizeBucket = payloadBytes === undefined ? 'unknown' : performanceSizeBucket(payloadBytes)
  waiting.push({
    source: 'renderer',
    name,
    durationMs,
    payloadSizeBucket,
    entityCountBucket,
    status,
    recordedAt: nowIso(),
  })
  scheduleFlush()
}

function observeLongTasks(): PerformanceObserver | undefined {
  if (!globalThis.PerformanceObserver?.supportedEntryTypes?.includes('longtask')) return undefined
  const observer = new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) recordRendererPerformance('renderer.long-task', duration)
  })
  observer.observe({ type: 'longtask' })
  return observer
}

/** The first frame's callback runs before that frame is painted, so it takes the second. */
function measurePointerToPaint(): void {
  const pressedAt = performance.now()
  requestAnimationFrame(() =>
    requestAnimationFrame(() => recordRendererPerformance('renderer.pointer-to-paint', performance.now() - pressedAt)),
  )
}

/** Answers what stops it. Timings that still wait then are sent all the same. */
export function startRendererPerformanceDiagnostics(): () => void {
  if (stopRunning) return stopRunning
  if (!canRecord()) return () => {}
  const observer = observeLongTasks()
  window.addEventListener('pointerdown', measurePointerToPaint, { capture: true, passive: true })
  stopRunning = () => {
    observer?.disconnect()
    window.removeEventListener('pointerdown', measurePointerToPaint, { capture: true })
    stopRunning = undefined
  }
  return stopRunning
}
