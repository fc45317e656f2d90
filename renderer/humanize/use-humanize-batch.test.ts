import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { aChapter, aPayload } from '@shared/testing/builders'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h, nextTick } from 'vue'
import ChapterHumanizeBatchDialog from './ChapterHumanizeBatchDialog.vue'
import { useChapterHumanizeBatch } from './use-humanize-batch'

const NONE_OUTDATED = {
  success: true as const,
  humanized: [],
  outgrown: [],
  storyboards: [],
  reviews: [],
  summaries: [],
}

test('a text that was changed while it was rewritten gets no de-AI version of its old words', async () => {
  const chapters = ['c1', 'c2'].map((id) => aChapter({ id, content: '<p>第2章：旧名</p><p>旧句</p>' }))
  let number = 2
  const { store } = await startStore(aPayload({ chapters }), {
    async humanizeTextCloud() {
      store.updateChapter('c1', { content: '<p>新句</p>' })
      store.updateChapter('c2', { content: `<p>第${++number}章：新名</p><p>旧句</p>` })
      return { success: true, result: { text: '改写的旧句', provider: '' } }
    },
  })
  const batch = useChapterHumanizeBatch()
  await batch.start({ targetMode: 'all', rangeStart: 1, rangeEnd: 2, concurrency: 2 })
  expect(store.chapters.map(({ humanizedContent }) => humanizedContent)).toEqual(['', '改写的旧句'])
  expect(batch.failures).toMatchObject([{ chapterId: 'c1', reason: expect.stringContaining('正文在处理期间有改动') }])
  expect(store.currentWorkspace.aiRuns).toMatchObject([{ output: { text: '改写的旧句' } }])
})

test('the batch goes on in its own work while another one is open', async () => {
  const { store } = await startStore(libraryOf(3, 1), {
    async humanizeTextCloud({ text }) {
      store.selectProject('p2')
      return { success: true, result: { text: `改写的${text}`, provider: '' } }
    },
  })
  const batch = useChapterHumanizeBatch()
  await batch.start({ targetMode: 'all', rangeStart: 1, rangeEnd: 3, concurrency: 1 })
  expect(batch.progress).toMatchObject({ succeeded: 3, stopped: false })
  const versions = store.getProjectWorkspace('p1').chapters.map(({ humanizedContent }) => humanizedContent)
  expect(versions).toEqual(['改写的正文1', '改写的正文2', '改写的正文3'])
})

test('a second batch also takes what the author has changed since, and the version before stays readable', async () => {
  const chapters = ['c1', 'c2'].map((id) => aChapter({ id, content: '<p>旧句</p>', humanizedContent: '旧版' }))
  const { store } = await startStore(aPayload({ chapters }), {
    listOutdated: async () => ({ ...NONE_OUTDATED, humanized: ['c2'] }),
    humanizeTextCloud: async () => ({ success: true, result: { text: '新版', provider: '' } }),
  })
  const batch = useChapterHumanizeBatch()
  const config = { targetMode: 'all', rangeStart: 1, rangeEnd: 2, concurrency: 1, skipsMade: true } as const
  await batch.start({ ...config, outdated: await batch.findOutdated() })
  expect(store.chapters.map(({ humanizedContent }) => humanizedContent)).toEqual(['旧版', '新版'])
  expect(await store.getChapterVersions('c2')).toMatchObject([{ content: '<p>旧版</p>' }])
})

test('a second batch takes what the first has not reached', async () => {
  const chapters = ['旧版', '', ''].map((humanizedContent, at) =>
    aChapter({ id: `c${at}`, content: '<p>旧句</p>', humanizedContent }),
  )
  const { store } = await startStore(aPayload({ chapters }), {
    humanizeTextCloud: async () => ({ success: true, result: { text: '新版', provider: '' } }),
  })
  const batch = useChapterHumanizeBatch()
  const config = { targetMode: 'all', rangeStart: 1, rangeEnd: 3, concurrency: 1, skipsMade: true } as const
  await batch.start(config)
  expect(store.chapters.map(({ humanizedContent }) => humanizedContent)).toEqual(['旧版', '新版', '新版'])
  expect(await batch.start(config)).toMatchObject({ reason: '所选范围都已有去 AI 版本' })
})

test('on a full disk the de-AI version before stays, and the batch says why', async () => {
  const chapters = [aChapter({ id: 'c1', content: '<p>旧句</p>', humanizedContent: '旧版' })]
  const { store, host } = await startStore(aPayload({ chapters }), {
    async humanizeTextCloud() {
      host.api.mutateWorkspaceBatch.mockResolvedValueOnce({ success: false, error: '磁盘可用空间不足' })
      return { success: true, result: { text: '新版', provider: '' } }
    },
  })
  const batch = useChapterHumanizeBatch()
  await batch.start({ targetMode: 'all', rangeStart: 1, rangeEnd: 1, concurrency: 1 })
  expect(batch.failures).toMatchObject([{ reason: expect.stringContaining('磁盘可用空间不足') }])
  expect(store.chapters[0]?.humanizedContent).toBe('旧版')
})

test('a question in place of a de-AI version is kept for the author, and not written', async () => {
  const chapters = [
    aChapter({ id: 'c1', content: `<p>${'船到江心，灯灭了。'.repeat(20)}</p>`, humanizedContent: '旧版' }),
  ]
  const text = '请提供需要处理的正文。'
  const { store } = await startStore(aPayload({ chapters }), {
    humanizeTextCloud: async () => ({ success: true, result: { text, provider: '' } }),
  })
  const batch = useChapterHumanizeBatch()
  await batch.start({ targetMode: 'all', rangeStart: 1, rangeEnd: 1, concurrency: 1 })
  expect(store.chapters[0]?.humanizedContent).toBe('旧版')
  expect(batch.failures).toMatchObject([{ reason: expect.stringContaining('在反问') }])
  expect(store.currentWorkspace.aiRuns).toMatchObject([{ output: { text } }])
})

test('a text that comes back as it was is named, and not paid for again', async () => {
  const chapters = [aChapter({ id: 'c1', content: '<p>旧句</p>' })]
  const { store } = await startStore(aPayload({ chapters }), {
    humanizeTextCloud: async ({ text }) => ({ success: true, result: { text, provider: '' } }),
  })
  const batch = useChapterHumanizeBatch()
  const config = { targetMode: 'all', rangeStart: 1, rangeEnd: 1, concurrency: 1, skipsMade: true } as const
  await batch.start(config)
  expect(batch.progress).toMatchObject({ succeeded: 0, skipped: 1 })
  expect(batch.failures).toMatchObject([{ reason: 'AI 没有改动原文' }])
  expect(store.chapters[0]?.humanizedContent).toBe('旧句')
  expect(await batch.start(config)).toMatchObject({ reason: '所选范围都已有去 AI 版本' })
})

test('a line that is down for a minute costs no chapter, and a stop ends the wait', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const chapters = Array.from({ length: 9 }, (_, at) => aChapter({ id: `c${at}`, content: '<p>旧句</p>' }))
  let upAt = Date.now() + 60_000
  await startStore(aPayload({ chapters }), {
    humanizeTextCloud: async () =>
      Date.now() < upAt
        ? { success: false, error: '云端没有回答', status: 503 }
        : { success: true, result: { text: '改写', provider: '' } },
  })
  const batch = useChapterHumanizeBatch()
  const start = () => batch.start({ targetMode: 'all', rangeStart: 1, rangeEnd: 9, concurrency: 1 })
  const first = start()
  await vi.advanceTimersByTimeAsync(5000)
  expect(batch.statusText).toContain('线路暂时不通')
  await vi.advanceTimersByTimeAsync(120_000)
  await first
  expect(batch.progress).toMatchObject({ succeeded: 9, failed: 0 })

  upAt = Number.POSITIVE_INFINITY
  const second = start()
  await vi.advanceTimersByTimeAsync(5000)
  batch.stop()
  await vi.advanceTimersByTimeAsync(1000)
  await second
  expect(batch.progress).toMatchObject({ completed: 0, stopped: true })
})

test('the dialog goes with the chapter for which it was opened', async () => {
  const { store, pinia } = await startStore(libraryOf(2))
  const batch = useChapterHumanizeBatch()
  batch.configVisible = true
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(ChapterHumanizeBatchDialog))))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  store.selectChapter('p1-c2')
  await nextTick()
  expect(batch.configVisible).toBe(false)
})

test('what a stopped batch has not reached is made anew by the next one', async () => {
  const chapters = ['c1', 'c2'].map((id) => aChapter({ id, content: `<p>${id}</p>`, humanizedContent: '旧版' }))
  const { store } = await startStore(aPayload({ chapters }), {
    listOutdated: async () => NONE_OUTDATED,
    async humanizeTextCloud({ text }) {
      batch.stop()
      return { success: true, result: { text: `新版${text}`, provider: '' } }
    },
  })
  const batch = useChapterHumanizeBatch()
  const config = { targetMode: 'all', rangeStart: 1, rangeEnd: 2, concurrency: 1 } as const
  await batch.start(config)
  await batch.start({ ...config, skipsMade: true, outdated: await batch.findOutdated() })
  expect(store.chapters.map(({ humanizedContent }) => humanizedContent)).toEqual(['新版c1', '新版c2'])
})

test('what could not be made anew is not skipped by the next batch, and what could is not paid for again', async () => {
  const chapters = ['c1', 'c2', 'c3'].map((id) => aChapter({ id, content: `<p>${id}</p>`, humanizedContent: '旧版' }))
  const asked: string[] = []
  const { store } = await startStore(aPayload({ chapters }), {
    listOutdated: async () => NONE_OUTDATED,
    async humanizeTextCloud({ text }) {
      asked.push(text)
      if (text === 'c2' && asked.length < 4) return { success: false, error: '没有写完', status: 422 }
      return { success: true, result: { text: `新版${asked.length}`, provider: '' } }
    },
  })
  const batch = useChapterHumanizeBatch()
  const config = { targetMode: 'all', rangeStart: 1, rangeEnd: 3, concurrency: 1 } as const
  await batch.start(config)
  const again = async () => batch.start({ ...config, skipsMade: true, outdated: await batch.findOutdated() })
  await again()
  expect(asked).toEqual(['c1', 'c2', 'c3', 'c2'])
  expect(store.chapters[1]?.humanizedContent).toBe('新版4')
  expect(await again()).toMatchObject({ ok: false })
})
