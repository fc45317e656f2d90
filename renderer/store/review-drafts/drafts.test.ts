import { installReviewWorker } from '@renderer/testing/review-worker'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { PropExtractionReview } from '@shared/extraction/review/draft'
import { preparePropCandidates } from '@shared/extraction/review/prop-candidates'
import { aFoundProp } from '@shared/testing/extraction'
import { IDBFactory } from 'fake-indexeddb'
import { expect, it, vi } from 'vitest'
import { createReviewDatabase, REVIEW_DATABASE } from './database'
import { CHARACTER_EXTRACTION_REVIEW_STORAGE_KEY } from './loading'

const aDraft = (runId: string, names = ['铜镜']): PropExtractionReview => ({
  ...{ requestId: 1, projectId: 'p1', projectTitle: '', runId, processedChapters: [] },
  ...{ progressDone: 0, progressTotal: 1, rawPropCount: 1 },
  candidates: preparePropCandidates(
    names.map((name) => aFoundProp(name)),
    [],
  ),
})
const slot = { id: 1, assetType: 'props', projectId: 'p1' } as const

async function start(...drafts: PropExtractionReview[]) {
  const factory = new IDBFactory()
  const database = createReviewDatabase(factory)
  for (const review of drafts)
    await database({
      ...slot,
      operation: 'put',
      engine: review.runId?.startsWith('ltd_') ? 'shared' : 'legacy',
      review,
    })
  const started = await startStore(libraryOf(1, 1), {
    deleteLocalProject: async () => ({ success: true, pendingSessionCleanup: false }),
  })
  const serve = vi.fn(database)
  installReviewWorker(serve)
  return { ...started, factory, serve }
}

it('shows a run’s draft before a job’s, and that one when the first is cleared', async () => {
  const { store, serve } = await start(aDraft('run'), aDraft('ltd_1'))
  serve.mockImplementationOnce(async ({ id }) => ({ id, success: false, error: '磁盘已满' }))
  await expect(store.ensureAssetExtractionReviewsLoaded()).rejects.toThrow('磁盘已满')
  await store.ensureAssetExtractionReviewsLoaded()
  await store.clearFulltextPropExtractionReview(0)
  expect([store.fulltextPropExtractionReview?.runId, store.assetExtractionReviewStorageErrors]).toEqual(['run', {}])

  await store.clearFulltextPropExtractionReview(1)
  expect(store.hasPersistedAssetExtractionDraft('props', 'p1', 'ltd_1')).toBe(true)
  expect(await serve({ id: 0, operation: 'list' })).toHaveProperty('reviews.props', {})
})

it('hides an empty draft, and takes over those of the key-value storage once', async () => {
  const older = { p1: { ...aDraft('old'), appearances: [] }, p2: aDraft('of another project') }
  localStorage.setItem(CHARACTER_EXTRACTION_REVIEW_STORAGE_KEY, JSON.stringify(older))
  const { store, serve } = await start(aDraft('run', []), aDraft('ltd_1'))
  await store.ensureAssetExtractionReviewsLoaded()

  expect(store.fulltextPropExtractionReview?.runId).toBe('ltd_1')
  expect(store.fulltextCharacterExtractionReview?.candidates[0]?.extractionAssetId).toMatch(
    /^extract-characters-[\da-f]{64}$/,
  )
  expect(await serve({ id: 0, operation: 'list' })).toHaveProperty('reviews.characters', {
    p1: store.fulltextCharacterExtractionReview,
  })
  expect(localStorage.getItem(CHARACTER_EXTRACTION_REVIEW_STORAGE_KEY)).toBeNull()
})

it('moves a job’s draft out of the live row instead of overwriting it, and refuses what does not fit', async () => {
  const { factory, serve } = await start(aDraft('run'))
  const opening = factory.open(REVIEW_DATABASE)
  await new Promise((resolve) => (opening.onsuccess = resolve))
  const rows = opening.result.transaction('reviews', 'readwrite').objectStore('reviews')
  rows.put({ ...slot, key: 'props:p1', review: aDraft('ltd_1') })

  await serve({ ...slot, operation: 'delete' })
  await serve({ ...slot, operation: 'put', review: aDraft('run') })
  expect(await serve({ id: 0, operation: 'list', engine: 'shared' })).toHaveProperty('reviews.props.p1.runId', 'ltd_1')

  const put = { ...slot, operation: 'put', review: aDraft('ltd_2') } as const
  const replies = await Promise.all(
    [put, { ...put, engine: 'all' as const }, { ...put, projectId: 'p2' }].map((one) => serve(one)),
  )
  expect(replies).toMatchObject([
    { error: '候选审核版本与提取任务不匹配' },
    { error: '候选审核版本无效' },
    { error: '候选审核草稿无效' },
  ])
})

it('removes the drafts of a deleted project only, and says when it could not', async () => {
  const { store, serve } = await start(aDraft('run'), aDraft('ltd_1'))
  await store.updateFulltextPropExtractionReview({ ...aDraft('run'), projectId: 'p2' })
  await expect(store.cleanupDeletedProjectReviewDrafts(['p1'])).rejects.toThrow('项目尚未删除')
  serve.mockImplementationOnce(async ({ id }) => ({ id, success: false, error: '被占用' }))
  expect((await store.deleteProject('p1')).warning).toBe('审核草稿未清理：被占用；可在存储空间中重试清理已删除项目残留')

  await store.cleanupDeletedProjectReviewDrafts(['p1'])
  await expect(store.updateFulltextPropExtractionReview(aDraft('run'))).rejects.toThrow('项目已删除')
  expect(await serve({ id: 0, operation: 'list' })).toHaveProperty('reviews.props', { p2: expect.anything() })
  expect(await serve({ id: 0, operation: 'list', engine: 'shared' })).toHaveProperty('reviews.props', {})
})
