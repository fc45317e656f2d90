import { aChapter, aPayload, aProject, aVolume, aWorkspace } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { clickChapter } from './harness/chapter-studio'
import { button, field } from './harness/home'
import { card, choosePanel, discard, openPanel, save, shows } from './harness/workbench'

const WRITING = '/api/desktop/writing/llm'

const titles = (page: Page) => page.getByRole('article').getByRole('heading').allTextContents()

async function toggleByKeyboard(page: Page, title: string): Promise<void> {
  await card(page, title).focus()
  for (const key of ['Tab', 'Enter']) await page.keyboard.press(key)
  await shows(page, '切换状态')
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
}

test('the worldview is kept by hand and by the AI, whose entry goes to the project that asked', async () => {
  const workspaces = {
    p1: aWorkspace({ worldviewEntries: [{ id: 'w1', type: '地理', title: '雾港', content: '终年起雾的 Sea 港。' }] }),
    p2: aWorkspace({ outlineVolumes: [aVolume({ id: 'v2' })] }),
  }
  const projects = [aProject(), aProject({ id: 'p2', title: '别的书' })]
  const studio = await openStudio({ workspace: aPayload({}, { projects, workspaces }) })
  const { page, cloud } = studio
  await openPanel(studio, '雾港来信', '世界观')

  await button(page, '新建词条').click()
  await field(page, '词条标题').fill('  ')
  await field(page, '词条内容').fill('入夜不得点灯。')
  await button(page, '创建词条').click()
  await shows(page, '请完整填写词条标题和词条内容')
  await field(page, '词条标题').fill('灯禁')
  await save(page, '创建词条')
  expect(await titles(page)).toEqual(['灯禁', '雾港'])
  await card(page, '灯禁').getByText('排序 1').waitFor()

  await card(page, '灯禁').press('Enter')
  cloud.queueReply('worldview-enhance', { json: { type: '法则', title: '宵灯之禁', content: '点灯者逐出港外。' } })
  await button(page, 'AI 补充').click()
  await button(page, '全部采纳').click()
  await button(page, '全部采纳').waitFor({ state: 'hidden' })
  expect(await field(page, '词条标题').inputValue()).toBe('宵灯之禁')
  await discard(page)
  await card(page, '灯禁').getByText('入夜不得点灯。').waitFor()

  await field(page, '搜索项目内容').fill(' sea ')
  await expect.poll(() => titles(page)).toEqual(['雾港'])
  await field(page, '搜索项目内容').press('Escape')

  for (const text of ['今天天气不错', '还是不错']) cloud.queueReply('worldview-entry', { text })
  await button(page, 'AI 扩写').click()
  await page.locator('.n-message--error-type').waitFor()
  expect(await titles(page)).toEqual(['灯禁', '雾港'])

  cloud.queueReply('worldview-entry', { json: { type: '地理', title: '“雾港”', content: '终年有雾的港。' } })
  await button(page, 'AI 扩写').click()
  await shows(page, '“雾港”已经有了')
  expect(await titles(page)).toEqual(['灯禁', '雾港'])

  const asked = cloud.requestsTo(WRITING).length
  const held = cloud.fault({ path: WRITING, stall: 'headers' })
  cloud.queueReply('worldview-entry', { json: { type: '势力', title: '灯船会', content: '替死人送信的行会。' } })
  await button(page, 'AI 扩写').click()
  await cloud.waitForRequest(WRITING, asked + 1)
  await openPanel(studio, '别的书', '世界观')
  held.release()
  await shows(page, 'AI 已生成新的世界观词条草稿')
  await expect
    .poll(() => studio.query('SELECT project_id, title FROM worldview_entries ORDER BY sort_order'))
    .toEqual(['灯船会', '灯禁', '雾港'].map((title) => ({ project_id: 'p1', title })))
  expect(studio.pageErrors).toEqual([])
})

test('ideas come in packs and by hand, and a thread opens again when its closing chapter goes', async () => {
  const chapters = [aChapter({ content: '<p>灯塔熄了。</p>' }), aChapter({ id: 'c2', title: '第2章：铃响' })]
  const studio = await openStudio({ workspace: aPayload({ chapters }) })
  let { page } = studio
  await openPanel(studio, '雾港来信', '灵感')

  const entries = ['假信', undefined, '内鬼', '旧债'].map((title) => ({
    title,
    content: '守灯人早就死了。',
    tags: ['反转'],
  }))
  studio.cloud.queueReply('inspiration-pack', { json: { entries } })
  await page.getByRole('radio', { name: '剧情转折' }).click()
  await button(page, 'AI 生成剧情转折').click()
  await shows(page, '已生成 4 张剧情转折灵感卡片')
  expect((await studio.cloud.waitForRequest(WRITING)).prompt).toContain('灯塔熄了。')
  expect(await titles(page)).toEqual(['旧债', '内鬼', '剧情转折 2', '假信'])
  await card(page, '剧情转折 2').getByText('AI', { exact: true }).waitFor()

  await button(page, '新建灵感').click()
  await field(page, '灵感标题').fill('七个标签')
  await field(page, '灵感内容').fill('潮水退了七次。')
  await field(page, '标签').fill('一，二，三，四，五，六')
  await field(page, '标签').fill('七')
  await save(page)

  await choosePanel(page, '剧情线索')
  await button(page, '新增线索').click()
  await field(page, '线索标题').fill('铜铃')
  await save(page)
  await card(page, '铜铃').getByText('埋入：第1章：开篇').waitFor()
  await choosePanel(page, '章节正文')
  await clickChapter(studio, '第2章：铃响')
  await button(page, '返回工作台').click()
  await toggleByKeyboard(page, '铜铃')
  await shows(page, '已标记为已收尾')
  await card(page, '铜铃').getByText('收尾：第2章：铃响').waitFor()
  await choosePanel(page, '章节正文')
  await page.getByRole('treeitem', { name: '第2章：铃响' }).click({ button: 'right' })
  await page.getByText('删除章节').click()
  await save(page, '确认删除')
  await button(page, '返回工作台').click()
  await page.getByRole('region', { name: '待收尾' }).getByText('铜铃').waitFor()

  await studio.restart()
  page = studio.page
  await openPanel(studio, '雾港来信', '灵感')
  await card(page, '七个标签').getByText('手记').waitFor()
  expect(await card(page, '七个标签').getByRole('listitem').allTextContents()).toEqual([...'一二三四五六七'])
  expect(studio.pageErrors).toEqual([])
})

test('the search finds a passage in a chapter that has not been opened', async () => {
  const chapters = Array.from({ length: 60 }, (_, index) =>
    aChapter({
      id: `c${index + 1}`,
      title: `第${index + 1}章`,
      content:
        `<p>潮声不断。</p>`.repeat(index === 36 ? 80 : 1) +
        (index === 36 ? '<p>他捡到<strong>鲛</strong>珠。</p><p>潮停了。</p>' : ''),
    }),
  )
  const worldviewEntries = [{ id: 'w1', type: '法则', title: '灯禁', content: '入夜不得点灯。' }]
  const outlineVolumes = [aVolume(), aVolume({ id: 'v2', title: '第二卷 灯禁' })]
  const plotThreads = [{ id: 't1', title: '谁在点灯', status: 'open' as const }]
  const workspace = aPayload({ chapters, worldviewEntries, outlineVolumes, plotThreads })
  const studio = await openStudio({ workspace })
  const { page } = studio
  const box = field(page, '搜索项目内容')
  await openPanel(studio, '雾港来信', '大纲')

  const passage = '鲛珠。 潮停了'
  await box.fill(passage)
  await box.press('Enter')
  await shows(page, `“${passage}”的搜索结果`)
  await shows(page, '1 条命中结果')
  await page.getByRole('button', { name: '第37章' }).click()
  const selected = () =>
    page.evaluate(() => {
      const selection = getSelection()
      const top = selection?.rangeCount ? selection.getRangeAt(0).getBoundingClientRect().top : -1
      return { text: String(selection).replace(/\s+/g, ' '), isInView: top > 0 && top < innerHeight }
    })
  await expect.poll(selected).toEqual({ text: passage, isInView: true })
  await button(page, '返回工作台').click()

  await box.fill('无处可寻')
  await shows(page, '没有找到匹配内容')
  await shows(page, '0 条命中结果')
  await box.fill('')
  await button(page, '新增分卷').waitFor()

  await box.fill('点灯')
  await box.press('Enter')
  await page.getByRole('region', { name: '世界观' }).getByRole('button', { name: '灯禁' }).click()
  await card(page, '灯禁').waitFor()

  await box.press('Enter')
  await page.getByRole('button', { name: '谁在点灯' }).click()
  await card(page, '谁在点灯').waitFor()
  await box.fill('灯禁')
  await box.press('Enter')
  await page.getByRole('button', { name: '第二卷 灯禁' }).click()
  await page.locator('button:focus', { hasText: '第二卷 灯禁' }).waitFor()
  expect(studio.pageErrors).toEqual([])
})
