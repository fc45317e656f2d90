import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { IMAGE_LINE_ON } from './harness/assets'
import { desktopBox } from './harness/driver'
import { button, field, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { openPanel, save } from './harness/workbench'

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

test('a closing window asks about a form that is typed into, and about no other', async () => {
  const studio = await openStudio({ workspace: aPayload() })
  const { page } = studio
  await openPanel(studio, '雾港来信', '世界观')
  await button(page, '新建词条').click()
  await field(page, '词条标题').fill('灯禁')
  await field(page, '词条内容').fill('入夜不得点灯。')

  await studio.closeWindow()
  await desktopBox(page).getByText('“新建世界观词条”中的内容还没有保存。').waitFor()
  await studio.pressInBox('返回')
  await save(page, '创建词条')
  await Promise.all([page.waitForEvent('close'), studio.closeWindow()])
  expect(studio.query('SELECT title FROM worldview_entries')).toEqual([{ title: '灯禁' }])
})

test('a closing window says how much of a batch it would end', async () => {
  const appearanceDescription = '五十岁的船工，方脸短须，肩背宽厚，穿靛蓝短褂和黑布鞋，腰间别一杆旱烟。'
  const characters = ['林晚', '周叔', '船夫'].map((name, id) =>
    aCharacter({ id: `c${id}`, name, appearanceDescription }),
  )
  const studio = await openStudio({ workspace: aPayload({ characters }, IMAGE_LINE_ON) })
  const { page } = studio
  await openPanel(studio, '雾港来信', '角色图鉴')
  const release = studio.cloud.images.hold()
  await button(page, '批量生成').click()
  await button(page, '开始生成').click()
  await button(page, '停止批量生成').waitFor()

  await studio.closeWindow()
  await desktopBox(page).getByText('“批量生成角色图”还有 3 项没有完成').waitFor()
  await studio.pressInBox('返回')
  release()
  await shown(page, '角色外型与图片已批量补齐')
  await Promise.all([page.waitForEvent('close'), studio.closeWindow()])
})
