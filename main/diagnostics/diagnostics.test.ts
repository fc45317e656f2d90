import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { createMemoryDialogs } from '@desktop/memory/memory-desktop'
import { openTestWorkspace } from '@main/workspace/testing'
import type { PerformanceEvent } from '@shared/diagnostics/performance'
import { expect, test } from 'vitest'
import { registerDiagnosticsChannels } from './channels'
import { PERFORMANCE_EVENT_LIMIT, PERFORMANCE_RETENTION_MS } from './performance-events'

async function openDiagnostics() {
  const { store, channels, dataDirectory } = openTestWorkspace()
  const dialogs = createMemoryDialogs()
  registerDiagnosticsChannels(channels, dialogs, store)
  await store.ensureWorkspaceDb()
  return {
    channels,
    record: (events: object[]) =>
      channels.invoke(
        'recordPerformanceEvents',
        events.map((event) => ({ source: 'renderer', name: 'a.b', durationMs: 1, ...event }) as PerformanceEvent),
      ),
    async exported() {
      const file = join(dataDirectory, 'report.json')
      dialogs.answers.saveFile.push(file)
      await channels.invoke('exportPerformanceDiagnostics', undefined)
      return JSON.parse(readFileSync(file, 'utf8'))
    },
  }
}

test('the export sums up the timings and holds nothing else that a page sent', async () => {
  const { channels, record, exported } = await openDiagnostics()
  const malformed = [
    { source: 'x' },
    { name: '第1章' },
    { durationMs: -1 },
    { durationMs: 3_600_001 },
    { durationMs: 'x' },
  ]
  const expired = { recordedAt: new Date(Date.now() - PERFORMANCE_RETENTION_MS - 60_000).toISOString() }
  const talkative = { name: 'slow.one', durationMs: 3_600_000, status: '/home/林晚', title: '林晚', recordedAt: 'x' }
  expect(await record([...malformed, expired, talkative])).toMatchObject({ count: 2 })
  await record(Array.from({ length: 100 }, (_, index) => ({ durationMs: 100.004 - index })))

  const report = await exported()
  expect(report.summary).toMatchObject([
    { name: 'slow.one', count: 1, p50Ms: 3_600_000 },
    { name: 'a.b', count: 100, p50Ms: 50, p95Ms: 95, p99Ms: 99, maxMs: 100 },
  ])
  expect(JSON.stringify(report)).not.toContain('林晚')
  expect(await channels.invoke('exportPerformanceDiagnostics', undefined)).toEqual({ success: true, canceled: true })
})

test('a call stores at most 200 events, and only the newest are kept', async () => {
  const { record, exported } = await openDiagnostics()
  await record([{ name: 'first.one' }])
  for (let stored = 0; stored < PERFORMANCE_EVENT_LIMIT; stored += 200) {
    expect(await record(Array(250).fill({}))).toMatchObject({ count: 200 })
  }
  expect((await exported()).summary).toMatchObject([{ name: 'a.b', count: PERFORMANCE_EVENT_LIMIT }])
})
