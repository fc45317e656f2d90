import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { useChapterHumanizeBatch } from './use-humanize-batch'

test('a text that was changed while it was rewritten gets no de-AI version of its old words', async () => {
  const chapters = ['c1', 'c2'].map((id) => aChapter({ id, content: '<p>旧句</p>' }))
  const { store } = await startStore(aPayload({ chapters }), {
    async humanizeTextCloud() {
      store.updateChapter('c1', { content: '<p>新句</p>' })
      return { success: true, result: { text: '改写的旧句', provider: '' } }
    },
  })
  const batch = useChapterHumanizeBatch()
  await batch.start({ targetMode: 'all', rangeStart: 1, rangeEnd: 2, concurrency: 2 })
  expect(store.chapters.map(({ humanizedContent }) => humanizedContent)).toEqual(['', '改写的旧句'])
  expect(batch.failures).toMatchObject([{ chapterId: 'c1', reason: expect.stringContaining('正文在处理期间有改动') }])
  expect(store.currentWorkspace.aiRuns).toMatchObject([{ output: { text: '改写的旧句' } }])
})
