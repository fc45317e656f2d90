import { registerWebPlatformAdapter } from '@renderer/platform/api'
import { createAdaptationRun } from '@shared/adaptation/run'
import { buildReferenceAssetLibraries } from '@shared/knowledge/asset-library'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { expect, test } from 'vitest'
import { adaptationRunMark, adaptationRunMeta, adaptationRunOf, refreshAdaptationRunSummaries } from './adaptation-runs'

test.each([
  ['failed', 0, '上次失败'],
  ['failed', 3, '有部分结果'],
  ['waiting-user', 3, '待你确认'],
  ['later', 0, '已有结果'],
])('a run that is %s with %s stages shows as %s', (status, stageCount, label) => {
  expect(adaptationRunMark({ status, stageCount, cardCount: 0, updatedAt: '' }).label).toBe(label)
})

test('a novel shows its latest run, also when the next look fails', async () => {
  const aRun = (referenceWorkId: string, updatedAt: string, targetEpisodeCount: number) => ({
    ...createAdaptationRun({ id: 'r', referenceWorkId, sourceTitle: '', sourceContentHash: '', targetEpisodeCount }),
    updatedAt,
    status: targetEpisodeCount === 60 ? ('completed' as const) : ('draft' as const),
  })
  const result = [aRun('w1', '2030', 80), aRun('w1', '2031', 60), aRun(' w1 ', '2031', 80), aRun('w2', '2031', 60)]
  registerWebPlatformAdapter({ listAdaptationRuns: async () => ({ success: true, result }) })
  await refreshAdaptationRunSummaries()
  registerWebPlatformAdapter({})
  await refreshAdaptationRunSummaries()

  const works = normalizeReferenceWorks([{ id: 'w1' }, { id: 'w2', metadata: { sourceForm: 'screenplay' } }])
  const [novel, script] = ['w1', 'w2'].map((id) => buildReferenceAssetLibraries(works, []).find((it) => it.id === id)!)
  expect(adaptationRunOf(novel!)).toMatchObject({ status: 'completed' })
  expect(adaptationRunMeta(adaptationRunOf(novel!)!)).toMatch(/^暂无剧情卡 · /)
  expect(adaptationRunOf(script!)).toBeUndefined()
})
