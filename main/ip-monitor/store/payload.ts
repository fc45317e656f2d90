import { createHash } from 'node:crypto'
import type { IpRecord } from '@shared/ip-monitor/record'
import { asRecord, isSameValue } from '@shared/values'

export const payloadHash = (payload: string): string => createHash('sha256').update(payload).digest('hex')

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
