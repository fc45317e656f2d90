import { setSharedCloudSession } from '@renderer/store/cloud-session'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { PlatformApi } from '@shared/channels'
import type { PublicSession } from '@shared/cloud/types'
import { aFoundProp } from '@shared/testing/extraction'
import { waitUntil } from '@tests/waits'
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { acceptLongTextJob, forgetLongTextJobs } from '../client'
import { aJob, anAssetResult } from '../testing'
import { assetAutoImportErrors, retryAssetAutoImport } from './import-state'
import { planAutomaticAssets } from './plan'
import { requestAssetAutoPlan } from './plan-request'
import { useAssetAutoImport } from './use-asset-auto-import'

vi.mock(import('./plan-request'), async (original) => ({ ...(await original()), requestAssetAutoPlan: vi.fn() }))

async function startImport(chapterTitle?: string) {
  let job = aJob({ status: 'awaiting_review', goals: ['props'], configuration: { assetImportPolicy: 'safe-v1' } })
  const data = anAssetResult('props', { props: [[aFoundProp('铜钥匙'), 'key']] })
  const result = { id: 'result', jobId: job.id, kind: 'props', unitId: 'integration:props', data }
  const records = [{ chapterId: 'p1-c1', chapterTitle }, { chapterId: 'deleted' }].map((record) => {
    return { ...record, textHash: 'hash' }
  })
  const acknowledge = vi.fn(() => {
    job = { ...job, revision: 2, configuration: { ...job.configuration, reviewAcknowledged: { props: 'result' } } }
    return job
  })
  const answers: Record<string, (command: object) => unknown> = {
    get: () => job,
    source: () => ({ chapters: [], assetExtractionRecords: records }),
    results: (command) => ('resultId' in command ? result : { items: [result], hasMore: false }),
    'acknowledge-assets': acknowledge,
  }
  const serve = async (command: { operation: string }) => ({
    success: true,
    result: answers[command.operation]?.(command),
  })
  const started = await startStore(libraryOf(1), {
    longTextDecomposition: serve as PlatformApi['longTextDecomposition'],
  })
  setSharedCloudSession({ user: { id: 'author' } } as PublicSession)
  const scope = effectScope()
  scope.run(useAssetAutoImport)
  onTestFinished(() => {
    scope.stop()
    forgetLongTextJobs()
    setSharedCloudSession(null)
  })
  const plan = vi.mocked(requestAssetAutoPlan).mockReset()
  plan.mockImplementation(async (request) => planAutomaticAssets(request))
  return { ...started, plan, acknowledge, finishJob: () => acceptLongTextJob(job) }
}

it('plans anew after an edit of an asset, but not after typing', async () => {
  // Its chapter had another title when it was read.
  const { store, plan, acknowledge, finishJob } = await startImport('第1章：开篇')
  for (const edit of [
    () => store.createPropItem({ name: '油灯' }),
    () => store.updateChapter('p1-c1', { content: '<p>新写的</p>' }),
  ])
    plan.mockImplementationOnce(async (request) => {
      edit()
      return planAutomaticAssets(request)
    })
  finishJob()
  await waitUntil(() => acknowledge.mock.calls.length)
  expect(plan).toHaveBeenCalledTimes(2)
  const titledChapters = [{ title: '第1章', chapterId: 'p1-c1' }]
  expect(store.propItems).toMatchObject([
    { name: '油灯' },
    { name: '铜钥匙', chapterTitles: ['第1章'], titledChapters },
  ])
})

it('takes a result that tells of known cards only without a review, and remembers which', async () => {
  const { store, acknowledge, finishJob } = await startImport()
  const { description, ...found } = aFoundProp('铜钥匙')
  const id = store.createPropItem({ ...found, description: `${description}\n\n它还能开灯塔的门。` })
  finishJob()
  await waitUntil(() => acknowledge.mock.calls.length)
  expect(store.propItems).toMatchObject([{ id }])
  expect(store.assetAutoReceipt('props')).toMatchObject({ pendingPaths: [], knownIds: [id] })
})

it('confirms nothing that is not saved, and goes on with the save when asked', async () => {
  const { host, plan, acknowledge, finishJob } = await startImport()
  const save = host.api.saveWorkspace.getMockImplementation()!
  host.api.saveWorkspace.mockResolvedValue({ success: false, error: '磁盘已满' })
  finishJob()
  expect(await waitUntil(() => assetAutoImportErrors.value.get('ltd_1'))).toMatch(/^道具：.*磁盘已满/)
  expect(acknowledge).not.toHaveBeenCalled()

  host.api.saveWorkspace.mockImplementation(save)
  retryAssetAutoImport('ltd_1')
  await waitUntil(() => acknowledge.mock.calls.length)
  expect(host.storage.payload.workspaces.p1?.propItems).toMatchObject([{ name: '铜钥匙' }])
  expect(plan).toHaveBeenCalledOnce()
  expect(assetAutoImportErrors.value.size).toBe(0)
})
