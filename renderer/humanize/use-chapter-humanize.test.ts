import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { useChapterHumanize } from './use-chapter-humanize'
import { useChapterHumanizeBatch } from './use-humanize-batch'

test('passages that are rewritten one after the other come together, and a batch still takes the whole chapter', async () => {
  const chapters = [aChapter({ id: 'c1', content: '<p>雨停了。</p><p>她不禁苦笑。</p><p>船开了。</p>' })]
  const { store } = await startStore(aPayload({ chapters }), {
    humanizeTextCloud: async ({ text }) => ({ success: true, result: { text: `新${text}`, provider: '' } }),
  })
  const humanize = useChapterHumanize()
  async function rewrite(text: string) {
    store.currentChapterSelection = { chapterId: 'c1', text }
    expect(await humanize.run()).toEqual({ ok: true })
    expect(humanize.replacesOther).toBe(false)
    expect(await humanize.applyReview()).toEqual({ ok: true })
  }
  await rewrite('她不禁苦笑。')
  await rewrite('船开了。')
  expect(store.chapters[0]?.humanizedContent).toBe('雨停了。\n新她不禁苦笑。\n新船开了。')
  expect(await useChapterHumanizeBatch().findOutdated()).toEqual(['c1'])
})

test('after a renaming, its version is read and written on with the names of today', async () => {
  const content = '<p>苏晚停了。</p><p>船开了。</p>'
  const chapter = aChapter({ id: 'c1', content, humanizedContent: '<p>林晚站住。</p><p>船开了。</p>' })
  const characters = [aCharacter({ name: '苏晚', formerNames: ['林晚'] })]
  const { store } = await startStore(aPayload({ chapters: [chapter], characters }), {
    readChapterFromDb: async () => ({
      success: true,
      result: { ...chapter, humanizedFrom: content.replace('苏晚', '林晚') },
    }),
    humanizeTextCloud: async () => ({ success: true, result: { text: '船走了。', provider: '' } }),
  })
  const humanize = useChapterHumanize()
  await humanize.openSavedReview()
  expect(humanize.review).toMatchObject({ originalText: '苏晚停了。\n船开了。', revisedText: '苏晚站住。\n船开了。' })
  store.currentChapterSelection = { chapterId: 'c1', text: '船开了。' }
  await humanize.run()
  await humanize.applyReview()
  expect(store.chapters[0]?.humanizedContent).toBe('苏晚站住。\n船走了。')
})
