import type { IpRecord } from '@shared/ip-monitor/record'
import { asRecord, isSameValue } from '@shared/values'

/** Whether a work has changed. A level or a rating count that is only now known is no change. */
export function ipPayloadChanged(previous: string, current: string): boolean {
  const before: Partial<IpRecord> = asRecord(JSON.parse(previous))
  const after: Partial<IpRecord> = asRecord(JSON.parse(current))
  for (const key of ['tierLevel', 'ratingCount'] as const) {
    if ((before[key] ?? null) !== null) continue
    delete before[key]
    delete after[key]
  }
  return !isSameValue(before, after)
}
