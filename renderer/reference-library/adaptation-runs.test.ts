/*
 * Checks how the state of an adaptation run is shown, first for the mark alone and then for a run
 * whose long job has moved on while its stored summary still says 'running'.
 */
import { acceptLongTextJob } from '@renderer/long-text-decomposition/client'
import { aJob } from '@renderer/long-text-decomposition/testing'
import { startStore } from '@renderer/testing/store-fixture'
import type { ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import { expect, test } from 'vitest'
import { adaptationRunMark, adaptationRunOf, refreshAdaptationRunSummaries } from './adaptation-runs'

// 'later' stands for a status the marks do not know. The two 'failed' rows differ only in their
// stage count, which alone changes the label.
test.each([
  ['failed', 0, '上次失败'],
  ['failed', 3, '有部分结果'],
  ['waiting-user', 3, '待你确认'],
  ['later', 0, '已有结果'],
])('a run that is %s with %s stages shows as %s', (status, stageCount, label) => {
  expect(adaptationRunMark({ status, stageCount, cardCount: 0 }).label).toBe(label)
})

test('a run whose job has ended waits for the author, also before its page is opened', async () => {
  const running = { status: 'running', cardCount: 0, stageCount: 0, updatedAt: '' }
  const result = ['w1', 'w2'].map((referenceWorkId) => ({ ...running, referenceWorkId }))
  await startStore(undefined, {
    listAdaptationRunSummaries: async () => ({ success: true, result }),
    longTextDecomposition: async () => ({ success: false, error: '' }),
  })
  await refreshAdaptationRunSummaries()
  const jobOf = (referenceWorkId: string) => ({ goals: ['adaptation' as const], configuration: { referenceWorkId } })
  // The work w1 has two jobs, and the newer one awaiting review must win over the failed one. The
  // job of w2 has not ended, so its summary stays 'running'.
  acceptLongTextJob(
    aJob({ ...jobOf('w1'), id: 'earlier', status: 'failed' }),
    aJob({ ...jobOf('w1'), id: 'latest', status: 'awaiting_review', createdAt: '2026-01-01T00:00:00.000Z' }),
    aJob({ ...jobOf('w2'), id: 'other' }),
  )
  const statuses = result.map(({ referenceWorkId: id }) => adaptationRunOf({ id } as ReferenceAssetLibrary)?.status)
  expect(statuses).toEqual(['waiting-user', 'running'])
})
