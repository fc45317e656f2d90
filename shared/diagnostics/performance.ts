import { finiteNumber, isOneOf, isRecord, nowIso, trimmedText } from '@shared/values'

export const PERFORMANCE_EVENT_SOURCES = ['renderer', 'main'] as const
export const MAX_PERFORMANCE_EVENTS_PER_CALL = 200

const SAFE_NAME = /^[a-z][a-z0-9-]*(\.[a-z0-9-]+)+$/
const SAFE_TOKEN = /^[a-z0-9][a-z0-9-]{0,23}$/
const MAX_DURATION_MS = 60 * 60 * 1000

/** A timing. It holds no text, path, address, account or id of the author's work. */
export interface PerformanceEvent {
  source: (typeof PERFORMANCE_EVENT_SOURCES)[number]
  name: string
  durationMs: number
  payloadSizeBucket: string
  entityCountBucket: string
  status: string
  recordedAt: string
}

/** What a page has to send of a timing. The host completes it. */
export type PerformanceTiming = Pick<PerformanceEvent, 'source' | 'name' | 'durationMs'> & Partial<PerformanceEvent>

export interface PerformanceEventSummary extends Pick<PerformanceEvent, 'source' | 'name'> {
  count: number
  p50Ms: number
  p95Ms: number
  p99Ms: number
  maxMs: number
}

const SIZE_BUCKETS: [below: number, bucket: string][] = [
  [1024, 'under-1kb'],
  [10 * 1024, '1-10kb'],
  [100 * 1024, '10-100kb'],
  [1024 * 1024, '100kb-1mb'],
]

const COUNT_BUCKETS: [upTo: number, bucket: string][] = [
  [0, '0'],
  [1, '1'],
  [10, '2-10'],
  [100, '11-100'],
]

export const performanceSizeBucket = (bytes: number) => SIZE_BUCKETS.find(([below]) => bytes < below)?.[1] ?? 'over-1mb'

export const performanceCountBucket = (count: number) =>
  COUNT_BUCKETS.find(([upTo]) => count <= upTo)?.[1] ?? 'over-100'

function safeToken(value: unknown, fallback: string): string {
  const token = trimmedText(value)
  return SAFE_TOKEN.test(token) ? token : fallback
}

export function normalizePerformanceEvent(value: unknown): PerformanceEvent | null {
  if (!isRecord(value)) return null
  const [source, name] = [trimmedText(value.source), trimmedText(value.name)]
  if (!isOneOf(source, PERFORMANCE_EVENT_SOURCES) || !SAFE_NAME.test(name)) return null
  const duration = finiteNumber(value.durationMs)
  if (duration === undefined || duration < 0 || duration > MAX_DURATION_MS) return null
  const time = Date.parse(trimmedText(value.recordedAt))
  return {
    source,
    name,
    durationMs: Math.round(duration * 100) / 100,
    payloadSizeBucket: safeToken(value.payloadSizeBucket, 'unknown'),
    entityCountBucket: safeToken(value.entityCountBucket, 'unknown'),
    status: safeToken(value.status, 'ok'),
    recordedAt: Number.isNaN(time) ? nowIso() : new Date(time).toISOString(),
  }
}

/** Nearest-rank percentiles per kind of event, the slowest kind first. */
export function summarizePerformanceEvents(events: readonly PerformanceEvent[]): PerformanceEventSummary[] {
  const groups = new Map<string, Pick<PerformanceEvent, 'source' | 'name'> & { durations: number[] }>()
  for (const { source, name, durationMs } of events) {
    const key = `${source} ${name}`
    const group = groups.get(key) ?? { source, name, durations: [] }
    group.durations.push(durationMs)
    groups.set(key, group)
  }
  const summaries = [...groups.values()].map(({ source, name, durations }) => {
    durations.sort((a, b) => a - b)
    const count = durations.length
    const rank = (percent: number) => durations[Math.ceil((count * percent) / 100) - 1] ?? 0
    return { source, name, count, p50Ms: rank(50), p95Ms: rank(95), p99Ms: rank(99), maxMs: rank(100) }
  })
  return summaries.sort((a, b) => b.p95Ms - a.p95Ms)
}
