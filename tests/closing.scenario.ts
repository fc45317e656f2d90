import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { IMAGE_LINE_ON, storedImages } from './harness/assets'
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

test('a closing window asks about a form that is typed into and a long message that is not sent, and about no other', async () => {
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

  await page.getByRole('navigation').getByRole('button', { name: '全局助手', exact: true }).click()
  const message = field(page, '给全局助手的消息')
  await message.fill('入夜之后，雾港不得点灯。'.repeat(20))
  await page.getByRole('navigation').getByRole('button', { name: '世界观', exact: true }).click()
  await studio.closeWindow()
  await desktopBox(page).getByText('“给全局助手的消息”中的内容还没有保存。').waitFor()
  await studio.pressInBox('返回')
  await page.getByRole('navigation').getByRole('button', { name: '全局助手', exact: true }).click()
  await message.fill('先不说了')
  await Promise.all([page.waitForEvent('close'), studio.closeWindow()])
  expect(studio.query('SELECT title FROM worldview_entries')).toEqual([{ title: '灯禁' }])
})

test('a closing window says how much of a batch it would end, and after a crash nothing of it is paid for again', async () => {
  const appearanceDescription = '五十岁的船工，方脸短须，肩背宽厚，穿靛蓝短褂和黑布鞋，腰间别一杆旱烟。'
  const characters = ['林晚', '周叔', '船夫'].map((name, id) =>
    aCharacter({ id: `c${id}`, name, appearanceDescription }),
  )
  const studio = await openStudio({ workspace: aPayload({ characters }, IMAGE_LINE_ON) })
  const { images, waitForRequest } = studio.cloud
  async function startBatch() {
    await openPanel(studio, '雾港来信', '角色图鉴')
    await button(studio.page, '批量生成').click()
    await button(studio.page, '开始生成').click()
    await button(studio.page, '停止批量生成').waitFor()
  }
  const release = images.hold()
  await startBatch()

  await studio.closeWindow()
  await desktopBox(studio.page).getByText('“批量生成角色图”还有 3 项没有完成').waitFor()
  await studio.pressInBox('返回')
  // Two are drawn at a time.
  await expect.poll(() => images.billed).toBe(2)
  await studio.killHost()
  await studio.start()
  await startBatch()
  await waitForRequest(`${IMAGE_GATEWAY_PATH}/generate`, 4)
  release()
  await shown(studio.page, '角色外型与图片已批量补齐')
  const pictures = characters.map(({ name }) => storedImages(studio, ASSET_KINDS.character, name).length)
  expect([images.billed, pictures]).toEqual([3, [1, 1, 1]])
  await Promise.all([studio.page.waitForEvent('close'), studio.closeWindow()])
})
