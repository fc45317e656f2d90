import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { APP_STORE } from './harness/interface'

/** Text that an editor still holds: it reaches the store only when the store asks for it. */
function holdInEditor(studio: Studio, content: string) {
  return studio.page.evaluate(`(async (store) => {
    await store.ensureChapterBodiesLoaded(['c1'])
    store.registerEditorFlush(() => store.updateChapter('c1', ${JSON.stringify({ content })}))
  })(${APP_STORE})`)
}

test('what was typed last is saved, whether the window is closed or the program told to quit', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters: [aChapter({ content: '<p>旧稿</p>' })] }) })
  const stored = () => studio.query('SELECT content FROM chapters')
  expect(stored()).toEqual([{ content: '<p>旧稿</p>' }])

  await holdInEditor(studio, '<p>退出前的一句</p>')
  await studio.restart()
  expect(stored()).toEqual([{ content: '<p>退出前的一句</p>' }])

  await holdInEditor(studio, '<p>关窗前的一句</p>')
  await Promise.all([studio.page.waitForEvent('close'), studio.closeWindow()])
  expect(stored()).toEqual([{ content: '<p>关窗前的一句</p>' }])
})
