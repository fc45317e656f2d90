import { useImageLine } from '@renderer/images/image-line'
import { registerWebPlatformAdapter } from '@renderer/platform/api'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { AnswerOf, EventOf, PlatformApi } from '@shared/channels'
import { expect, test, vi } from 'vitest'
import { buildCoverPromptWorkbenchResult, resolvePlatformStyle } from './cover-prompt'
import { collectAcceptedCovers } from './generate-cover'
import { resolveGenreStyle } from './genre-styles'
import { createHistoryItem } from './history'
import { useCoverWorkbench } from './use-cover-workbench'

const INPUTS = { bookTitle: '潮下盐', genre: '悬疑', targetPlatform: '番茄', authorName: '', extraNotes: '' }
const anEntry = (cover: string) => createHistoryItem(cover, INPUTS, buildCoverPromptWorkbenchResult(INPUTS))

async function openWorkbench() {
  const api = {
    generateImage: vi.fn<PlatformApi['generateImage']>(async () => ({ success: true, result: { dataUrl: 'data:' } })),
    saveAssetImage: vi.fn<PlatformApi['saveAssetImage']>(async () => ({ success: true, relativePath: 'new' })),
  }
  localStorage.clear()
  const { store, host, bridge } = await startStore(libraryOf(1), api)
  useImageLine().enable()
  const message = { info: vi.fn(), success: vi.fn(), warning: vi.fn(), error: vi.fn() }
  const page = useCoverWorkbench(message)
  page.workbench.value = { ...INPUTS }
  return { store, host, bridge, api, message, page }
}

test.each([
  ['知乎盐选', '知乎盐言', 'minimalist'],
  ['起点或番茄', '番茄小说', 'vibrant saturated'],
  [' 豆瓣阅读 ', '豆瓣阅读', 'polished commercial'],
])('the platform "%s" is styled as %s', (typed, platformLabel, keywords) => {
  expect(resolvePlatformStyle(typed)).toEqual({ platformLabel, styleKeywords: expect.stringContaining(keywords) })
})

test.each([
  ['都市重生', 'second chance'],
  ['穿越古代', 'two eras'],
  ['都市修仙', 'urban fantasy'],
  ['修仙', 'xianxia'],
  ['民国言情', 'period drama'],
  ['古代战争', 'historical epic'],
  ['历史探案', 'historical Chinese mystery'],
  ['都市特工', 'modern urban'],
])('the cover of a work of %s shows its own age: %s', (genre, keywords) => {
  expect(resolveGenreStyle(genre).visualKeywords).toContain(keywords)
})

test('notes stand in prompt and summary only when there are any', () => {
  const plain = buildCoverPromptWorkbenchResult({ ...INPUTS, extraNotes: ' ' })
  expect(plain.prompt).toContain('Author name "作者名待定"')
  expect(plain.prompt + plain.summary).not.toMatch(/art direction|补充要求| {2}/)
  const noted = buildCoverPromptWorkbenchResult({ ...INPUTS, extraNotes: '雨夜' })
  expect(noted.prompt).toMatch(/^Art direction: 雨夜\. .+ Character direction \(only where/)
  expect(noted.summary).toMatch(/^平台：番茄小说｜题材：悬疑｜封面重心：.+｜补充要求：雨夜$/)
})

test('a reused prompt is sent as it was stored, until an input really changes', async () => {
  const { page, api } = await openWorkbench()
  page.reuseHistoryItem({ ...anEntry('old'), prompt: 'an earlier formula' })
  page.workbench.value.bookTitle += ' '
  await page.generateCoverImage()
  page.workbench.value.extraNotes = '雨夜'
  await page.generateCoverImage()
  const prompts = api.generateImage.mock.calls.map(([{ prompt }]) => prompt)
  expect(prompts).toEqual(['an earlier formula', expect.stringContaining('雨夜')])
})

test('a failure leaves the history as it was; a picture pushes out the oldest of 24 of its book', async () => {
  const { page, api, store, message } = await openWorkbench()
  const covers = Array.from({ length: 24 }, (_, index) => `old-${index}`)
  const stored = () => store.coverWorkbenchHistory.map(({ cover }) => cover)
  const another = { ...anEntry('another'), promptTitle: '雾港｜封面提示词' }
  store.updateCoverWorkbenchHistory([...covers.map(anEntry), another])
  api.generateImage.mockResolvedValueOnce({ success: false, error: '线路繁忙' })
  api.saveAssetImage.mockResolvedValueOnce({ success: false })
  await page.generateCoverImage()
  await page.generateCoverImage()
  expect(message.error.mock.calls).toEqual([['线路繁忙'], ['封面保存到资料库失败']])
  expect(stored()).toEqual([...covers, 'another'])

  await Promise.all([page.generateCoverImage(), page.generateCoverImage()])
  expect(stored()).toEqual(['new', ...covers.slice(0, 23), 'another'])
  expect(api.generateImage.mock.lastCall).toMatchObject([{ projectId: '', requestKind: 'cover' }])
  expect(api.saveAssetImage.mock.lastCall).toMatchObject([{ projectId: 'global', kind: 'cover-history' }])
})

test.each<[string, AnswerOf<'generateImage'>, boolean, { kept: number; requests: number }]>([
  ['comes in spite of a stop', { success: true, result: { dataUrl: 'data:' } }, true, { kept: 1, requests: 1 }],
  ['is stopped', { success: false, error: '任务已停止' }, true, { kept: 0, requests: 1 }],
  ['fails in the cloud', { success: false, error: '未通过审核', refused: true }, false, { kept: 0, requests: 1 }],
  ['outlasts its request', { success: false, error: '请求超时', refused: false }, false, { kept: 1, requests: 2 }],
])('an accepted cover that %s', async (_, answer, isStopped, { kept, requests }) => {
  const { page, api, store, bridge, message } = await openWorkbench()
  api.generateImage.mockImplementationOnce(async ({ clientTaskId = '' }) => {
    bridge.emit('onImageTaskAccepted', { clientTaskId, cloudTaskId: 'task-1' })
    await collectAcceptedCovers(message)
    if (isStopped) page.stopCoverGeneration()
    return answer
  })
  await page.generateCoverImage()
  expect(store.coverWorkbenchHistory).toHaveLength(kept)
  await collectAcceptedCovers(message)
  const collected = api.generateImage.mock.calls.map(([{ cloudTaskId }]) => cloudTaskId)
  expect(collected).toEqual([undefined, 'task-1'].slice(0, requests))
})

test('a cover that another tab has collected stands in the history once', async () => {
  const { page, api, store, bridge } = await openWorkbench()
  api.generateImage.mockImplementationOnce(async ({ clientTaskId = '' }) => {
    bridge.emit('onImageTaskAccepted', { clientTaskId, cloudTaskId: 'task-1' })
    const [order] = JSON.parse(localStorage.getItem('plotvane:accepted-cover-orders') ?? '').entries
    store.updateCoverWorkbenchHistory([{ ...order, cover: 'theirs' }])
    return { success: true, result: { dataUrl: 'data:' } }
  })
  await page.generateCoverImage()
  expect(store.coverWorkbenchHistory.map(({ cover }) => cover)).toEqual(['new'])
})

test('a cover that is drawn while the page reads its account anew is collected afterwards', async () => {
  const { page, api, store, host, message } = await openWorkbench()
  let accept: (task: EventOf<'onImageTaskAccepted'>) => void = () => {}
  vi.stubGlobal('plotVane', undefined)
  registerWebPlatformAdapter({
    ...host.api,
    ...api,
    cancelAiTask: async () => ({ success: true }),
    onImageTaskAccepted(listener) {
      accept = listener
      return () => {}
    },
  })
  api.generateImage.mockImplementationOnce(async ({ clientTaskId = '' }) => {
    accept({ clientTaskId, cloudTaskId: 'task-1' })
    await store.reloadWebWorkspace(true, false)
    return { success: false, error: '任务已停止' }
  })
  await page.generateCoverImage()
  await collectAcceptedCovers(message)
  expect(api.generateImage.mock.lastCall?.[0].cloudTaskId).toBe('task-1')
  expect(store.coverWorkbenchHistory).toHaveLength(1)
})
