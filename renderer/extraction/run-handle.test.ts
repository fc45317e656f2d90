// Views that come late, twice or from elsewhere, and a draft that cannot be saved.
import { pass, useFakeClock } from '@renderer/store/testing'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { PlatformApi } from '@shared/channels'
import { viewOf } from '@shared/extraction/run/progress'
import type { AssetExtractionView } from '@shared/extraction/view'
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { useRunExtraction } from './run-handle'
import type { ExtractionReview } from './types'

useFakeClock()

const FIRST = viewOf({
  id: 'run',
  projectId: 'p1',
  assetType: 'props',
  mode: 'full',
  chapters: [],
  context: {},
  chunks: [],
  visuals: [],
  status: 'paused',
  revision: 3,
  description: '提取已暂停',
})

async function openHandle() {
  const host = { view: FIRST, sent: [] as string[] }
  const assetExtraction: PlatformApi['assetExtraction'] = async ({ command: { operation } }) => {
    if (operation !== 'get') host.sent.push(operation)
    if (operation === 'acknowledge')
      host.view = { ...host.view, revision: host.view.revision + 1, reviewPending: false }
    return { success: true, result: host.view }
  }
  const { bridge, store } = await startStore(libraryOf(1), { assetExtraction })
  const publish = vi.fn<ExtractionReview['publish']>(async () => {})
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const job = scope.run(() => useRunExtraction('props', publish))!
  await pass(0)
  async function tell(changes: Partial<AssetExtractionView>) {
    bridge.emit('onAssetExtractionProgress', { ...FIRST, ...changes })
    await pass(0)
  }
  return { host, job, publish, store, tell }
}

it('publishes each revision of its own run once, and never a storage failure', async () => {
  const { job, publish, tell } = await openHandle()
  for (const changes of [
    {},
    { revision: 2 },
    { revision: 9, projectId: 'p2' },
    { revision: 4, status: 'running' as const },
  ]) {
    await tell(changes)
  }
  await tell({ id: '', revision: -1, error: '磁盘已满' })
  expect(publish.mock.calls.map(([{ revision }]) => revision)).toEqual([3, 4])
  expect(job.run.value).toMatchObject({ revision: 4, status: 'paused', error: '磁盘已满' })
})

it('keeps telling of a retry while the polls know nothing of it', async () => {
  const { host, job, tell } = await openHandle()
  host.view = { ...FIRST, status: 'running', description: '扫描 1/1' }
  await tell({ ...host.view, description: '扫描 1/1 · 第 1/2 次自动重试' })
  await pass(2000)
  expect(job.run.value?.description).toContain('自动重试')
})

it('pauses when the draft cannot be saved, and acknowledges only what has been saved since', async () => {
  const { host, job, publish, tell } = await openHandle()
  host.view = { ...FIRST, status: 'completed', revision: 4 }
  publish.mockRejectedValueOnce(new Error('空间不足'))
  await tell(host.view)
  await tell(host.view)
  expect(job.recoveryError.value).toBe('审核草稿保存失败：空间不足')
  await expect(job.acknowledge('run')).rejects.toThrow('审核结果尚未保存')

  await job.resume()
  await job.acknowledge('run')
  await job.acknowledge('run')
  expect([job.recoveryError.value, host.sent]).toEqual(['', ['pause', 'acknowledge']])
})

it('lets the draft of a run that was replaced elsewhere be finished, and then shows the new run', async () => {
  const { host, job, publish, store } = await openHandle()
  const replaced = { requestId: 0, projectId: 'p1', runId: 'replaced', projectTitle: '', rawPropCount: 0 }
  await store.updateFulltextPropExtractionReview({
    ...replaced,
    ...{ candidates: [], processedChapters: [], progressDone: 1, progressTotal: 1 },
  })
  host.view = { ...FIRST, revision: 4 }
  await job.refresh()
  await job.acknowledge('replaced')
  publish.mockClear()
  const draft = store.fulltextPropExtractionReview
  await store.clearFulltextPropExtractionReview(draft?.requestId ?? 0, 'p1')
  await pass(0)
  expect([publish.mock.calls.map(([{ revision }]) => revision), host.sent]).toEqual([[4], []])
})

it('a start does not take the place of a run that another page has begun since', async () => {
  const { host, job } = await openHandle()
  host.view = { ...FIRST, id: 'elsewhere', status: 'running' }
  await expect(job.start({ mode: 'full', chapters: [] })).rejects.toThrow('该项目的同类提取正在运行')
  expect([host.sent, job.run.value?.id]).toEqual([[], 'elsewhere'])
})
