// Dialogs that an author did not ask for just now, while he writes.
import { deferred } from '@shared/async/waits'
import { aChapter, aCharacter, anOutlineItem, aPayload } from '@shared/testing/builders'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { IMAGE_LINE_ON, openRecord } from './harness/assets'
import { clickChapter, manuscript, openChapter } from './harness/chapter-studio'
import { button, field } from './harness/home'
import { choosePanel, openPanel } from './harness/workbench'

const WORDS = 'ta yan zhe he an zou le hen jiu. '

const textOf = (text: Locator) =>
  text.evaluate((element) => (element instanceof HTMLTextAreaElement ? element.value : element.textContent))

/** Writes without a pause until a sign says that the dialog waits, pauses until it is there, and writes on. */
async function writeThrough(page: Page, text: Locator, title: string | RegExp, arrive: () => void): Promise<Locator> {
  const dialog = page.getByRole('dialog', { name: title })
  const sign = page.locator('.waiting-sign')
  const before = await textOf(text)
  let written = ''
  const write = async () => {
    await page.keyboard.type(WORDS, { delay: 10 })
    written += WORDS
  }
  await write()
  arrive()
  while (!(await sign.or(dialog).first().isVisible())) await write()
  await dialog.waitFor()
  await write()
  expect((await textOf(text))?.replaceAll('\u00a0', ' ')).toBe(before + written)
  return dialog
}

async function refine({ page }: Studio, entry: string): Promise<void> {
  await button(page, '本章提炼').click()
  const option = page.locator('.n-dropdown-option', { hasText: entry })
  await option.click()
  await option.waitFor({ state: 'detached' })
}

test('whoever writes on finds every letter where it was typed', async () => {
  const chapters = [
    aChapter({ id: 'c1', title: '第1章：夜渡', content: '<p>雨下了一夜。</p>', outlineItemId: 'o1' }),
    aChapter({ id: 'c2', title: '第2章：空宅', content: '<p>门开着。</p>' }),
  ]
  const outlineItems = [anOutlineItem({ id: 'o1', summary: '原定的情节' })]
  const characters = [
    aCharacter({ id: 'zhou', name: '周叔', description: '渡口的船工', appearanceDescription: '方脸。' }),
  ]
  const workspace = aPayload({ chapters, outlineItems, characters }, IMAGE_LINE_ON)
  const studio = await openStudio({ workspace, hasMotion: true })
  const { page, cloud } = studio
  const late = (taskType: string, reply: object) => {
    const { promise: until, resolve } = deferred<void>()
    cloud.queueReply(taskType, { ...reply, stall: 'answer', until } as never)
    return resolve
  }
  const requestOf = (task: string, count = 1) => cloud.waitForRequest(({ taskType }) => taskType === task, count)

  const entry = (title: string) => ({ name: 'propose_worldview', arguments: { type: '地理', title, content: title } })
  cloud.queueReply('global-assistant', { toolCalls: [entry('渡口'), entry('灯塔')] } as never)
  const propose = late('global-assistant', { text: '两条待确认。' })
  await openPanel(studio, '雾港来信', '大纲')
  await button(page, '助手侧栏').click()
  const composer = field(page, '给全局助手的消息')
  await composer.fill('录入两处地点')
  await button(page, '发送').click()
  await requestOf('global-assistant', 2)
  await composer.click()
  const proposal = await writeThrough(page, composer, '审阅写回提案', propose)
  await proposal.getByText('已确认 0 · 已忽略 0 · 待定 2').waitFor()
  await button(proposal, '关闭').first().click()
  await proposal.waitFor({ state: 'hidden' })
  await button(page, '助手侧栏').click()

  await choosePanel(page, '角色图鉴')
  await openRecord(page, '周叔')
  await page.getByRole('tab', { name: '外型', exact: true }).click()
  const describe = late('character-appearance', { json: { appearanceDescription: '瘦高。' } })
  await button(page, 'AI 生成外型').click()
  await requestOf('character-appearance')
  const looks = field(page, '基础外型描述')
  await looks.click()
  await page.keyboard.press('Control+End')
  const offer = await writeThrough(page, looks, 'AI 补充建议', describe)
  // Put aside over the open form, where no Tab leads out to its sign.
  await page.keyboard.press('Escape')
  await offer.waitFor({ state: 'hidden' })
  await page.keyboard.press('F6')
  await button(offer, '放弃').click()

  await openChapter(studio, 'c1')
  const summarize = late('chapter-summarize', { text: '她连夜过了江。' })
  await refine(studio, '生成摘要')
  await requestOf('chapter-summarize')
  await clickChapter(studio, '第2章：空宅')
  await page.keyboard.press('Control+End')
  const question = await writeThrough(page, manuscript(studio), '大纲里已有剧情描述', summarize)
  // A click meant for the page answers nothing, nor does Escape.
  const sign = button(page, '“大纲里已有剧情描述”等你查看')
  await page.mouse.click(500, 700)
  await question.waitFor({ state: 'hidden' })
  await sign.click()
  await page.keyboard.press('Escape')
  await question.waitFor({ state: 'hidden' })
  // The last one may still be fading.
  await expect.poll(() => sign.count()).toBe(1)
  await sign.click()
  await question.getByRole('button', { name: '换成新的' }).click()
  await expect.poll(() => studio.query('SELECT summary FROM outline_items')).toEqual([{ summary: '她连夜过了江。' }])

  const FOUND = ['信', '灯', '剑'].map((title) => ({ title, description: `${title}，没有交代来历。`, tags: ['悬念'] }))
  const detect = late('plot-thread-detect', { json: { entries: FOUND } })
  await refine(studio, '识别伏笔')
  await requestOf('plot-thread-detect')
  await manuscript(studio).click()
  await page.keyboard.press('Control+End')
  const threads = await writeThrough(page, manuscript(studio), 'AI 识别到的潜在伏笔', detect)
  await page.keyboard.press('Tab')
  await expect.poll(() => threads.evaluate((dialog) => dialog.contains(document.activeElement))).toBe(true)
  await page.keyboard.press('Escape')
  await threads.waitFor({ state: 'hidden' })
  expect(studio.pageErrors).toEqual([])
})
