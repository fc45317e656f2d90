import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, aPayload } from '@shared/testing/builders'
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
