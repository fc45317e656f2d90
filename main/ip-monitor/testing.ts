import { join } from 'node:path'
import { IP_MONITOR_DATABASE } from '@main/backups/regenerable'
import { temporaryDirectory } from '@main/support/testing'
import type { IpRecord } from '@shared/ip-monitor/record'
import { onTestFinished } from 'vitest'
import { openIpMonitorStore } from './store/store'

export const anIpRecord = (id: number | string, fields: Partial<IpRecord> = {}): IpRecord => ({
  id: String(id),
  bookId: '',
  title: `示例作品 ${id}`,
  author: '佚名',
  kind: 'novel',
  words: 120_000,
  readers: 5000,
  score: 9,
  ratingCount: 40,
  selected: 0,
  tags: ['都市'],
  month: '2026-12',
  description: '',
  tierLevel: 0,
  ...fields,
})

/** A store of its own, or the one of an earlier root, closed when the test ends. */
export function anIpStore(root = temporaryDirectory()) {
  const file = join(root, 'data', IP_MONITOR_DATABASE)
  const store = openIpMonitorStore(file)
  onTestFinished(store.close)
  return { ...store, root, file }
}
