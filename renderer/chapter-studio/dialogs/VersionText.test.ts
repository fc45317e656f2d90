import { startStore } from '@renderer/testing/store-fixture'
import { createHumanizedVersion } from '@shared/chapters/normalize'
import { waitUntil } from '@tests/waits'
import { expect, onTestFinished, test } from 'vitest'
import { createApp } from 'vue'
import VersionText from './VersionText.vue'

test('a version is compared with the one of the two texts that it would replace', async () => {
  const { pinia, store } = await startStore()
  store.updateChapter('p1-c1', { content: '<p>雨停了。</p>', humanizedContent: '雨歇了。' })
  await store.saveCurrentChapterVersion()
  store.keepVersion(createHumanizedVersion({ ...store.selectedChapter!, humanizedContent: '雨还下着。' }))
  const shown = store.chapterVersions.map((version) => {
    const page = document.createElement('div')
    const app = createApp(VersionText, { version }).use(pinia)
    app.mount(page)
    onTestFinished(() => app.unmount())
    return page
  })
  const removed = await Promise.all(
    shown.map((page) => waitUntil(() => page.querySelector('.text-diff')?.querySelectorAll('del, span'))),
  )
  expect(removed.map((parts) => [...parts].map(({ textContent }) => textContent).join(''))).toEqual([
    '雨歇了。',
    '雨停了。',
  ])
})
