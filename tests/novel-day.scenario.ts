import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { deferred } from '@shared/async/waits'
import { aChapter, anOutlineItem, aPayload, aVolume } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import {
  chapterRow,
  clickChapter,
  expectText,
  manuscript,
  openChapter,
  readyToWrite,
  typeAtEnd,
} from './harness/chapter-studio'
import { button, field } from './harness/home'
import { APP_STORE } from './harness/interface'

/** What a screen reader says without the focus going there. */
const heard = (page: Page, text: string) => page.locator('[aria-live]').getByText(text).waitFor({ state: 'attached' })

test('a book is found again where it was left, searched to the word, and written without anything in the way', async () => {
  const body = (text: string) => `${'<p>雾还没有散。</p>'.repeat(60)}<p>${text}</p>`
  const chapters = ['序章', '第1章：夜航', '第2章：潮声'].map((title, at) =>
    aChapter({ id: `c${at}`, title, content: body(at === 2 ? '他把账本递过去，账本是湿的。' : title) }),
  )
  const outlineVolumes = [aVolume(), aVolume({ id: 'v2', title: '归航' })]
  const studio = await openStudio({
    workspace: aPayload({ chapters, outlineVolumes, outlineItems: [anOutlineItem({ title: '第1章：夜航' })] }),
  })
  const { cloud } = studio
  let { page } = studio
  const goTo = (panel: string) => page.getByRole('navigation').getByRole('button', { name: panel, exact: true }).click()

  await openChapter(studio, 'c1')
  await studio.quit()
  // On a busy machine the browser ends before it has written its pages' storage.
  await rm(join(studio.userDataDir, 'browser-profile', 'Default', 'Local Storage'), { recursive: true })
  await studio.start()
  page = studio.page
  await page.setViewportSize({ width: 1440, height: 900 })
  await page.evaluate(`${APP_STORE}.openProject('p1')`)
  await button(page, '继续创作').click()
  await readyToWrite(studio)
  expect(await chapterRow(studio, '第1章：夜航').getAttribute('aria-selected')).toBe('true')

  // The first click folds the last volume, and brings 新增章节 under the second.
  await page.getByRole('treeitem', { name: '归航' }).dblclick()
  await button(page, '返回工作台').click()
  await goTo('作品概览')
  const search = field(page, '搜索项目内容')
  await search.fill('湿的')
  await page.getByRole('region', { name: '重点内容' }).getByRole('button').click()
  await page.getByText('1/1').waitFor()
  await button(page, '返回工作台').click()
  await goTo('世界观')
  await search.fill('账本')
  await page.getByText('只显示含有“账本”的内容').waitFor()
  await search.press('Enter')
  await page.getByRole('region', { name: '章节' }).getByRole('button').click()
  await page.getByText('1/2').waitFor()
  await expect.poll(() => manuscript(studio).locator('.search-match.current').isVisible()).toBe(true)
  expect(await page.evaluate(`${APP_STORE}.chapters.length`)).toBe(3)

  await page.keyboard.press('Control+h')
  await field(page, '替换为').fill('船票')
  await button(page, '全部替换').focus()
  await page.keyboard.press('Enter')
  await manuscript(studio).getByText('他把船票递过去，船票是湿的。').waitFor()
  await page.keyboard.press('Escape')
  await page.keyboard.press('Control+f')
  await expect.poll(() => page.locator(':focus').getAttribute('aria-label')).toBe('查找')
  await page.keyboard.press('Escape')
  await page.getByPlaceholder('查找').waitFor({ state: 'detached' })
  await page.keyboard.press('Control+e')
  await page.keyboard.press('Tab')
  await typeAtEnd(studio, '灯亮。')
  expect(await manuscript(studio).locator('code').count()).toBe(0)

  const answered = deferred<void>()
  const entry = { type: '地理', title: '渡口', content: '一条船' }
  cloud.queueReply(
    'global-assistant',
    { toolCalls: [{ name: 'propose_worldview', arguments: entry }], stall: 'answer', until: answered.promise },
    '一条待确认。',
  )
  await button(page, '返回工作台').click()
  await goTo('全局助手')
  await field(page, '给全局助手的消息').fill('录入渡口')
  await button(page, '发送').click()
  await cloud.waitForRequest(({ taskType }) => taskType === 'global-assistant')
  await openChapter(studio, 'c0')
  answered.resolve()
  await expect
    .poll(() => page.evaluate(`${APP_STORE}.activeGlobalAssistantSession?.proposal?.worldviewCreates.length`))
    .toBe(1)
  await heard(page, '全局助手已回复')
  await typeAtEnd(studio, '没有人拦着。')
  await expectText(studio, `${'雾还没有散。'.repeat(60)}序章没有人拦着。`)
  await button(page, '返回工作台').click()
  await page.getByRole('dialog', { name: '审阅写回提案' }).waitFor()
  expect(studio.pageErrors).toEqual([])
})

test('a newcomer is told the way, keeps what was typed, and gets along by keyboard, by ear and in a small window', async () => {
  const chapters = [aChapter({ title: '第1章', content: '' })]
  const studio = await openStudio({ workspace: aPayload({ chapters }) })
  const { page } = studio
  const hasLook = (look: string) => page.evaluate((name) => document.documentElement.classList.contains(name), look)
  await page.setViewportSize({ width: 1024, height: 680 })

  const manuscriptFile = join(studio.filesDir, '雾港.txt')
  await writeFile(manuscriptFile, '第一卷 夜航\n第1章\n\n雾还没有散。\n第二卷 归航\n第2章 灯\n灯亮了。\n尾声\n天亮了。')
  await studio.chooseFiles([manuscriptFile], () => button(page, '导入').click())
  await heard(page, '新建作品后，在正文的章节列表上方点“导入正文”；大纲在大纲或集纲页导入，改编去拆书知识库')

  await button(page, '设置').press('Enter')
  await page.getByRole('switch', { name: '深色模式' }).press('Space')
  await expect.poll(() => hasLook('dark-mode')).toBe(true)
  await button(page, '取消').press('Enter')
  await expect.poll(() => hasLook('dark-mode')).toBe(false)
  const question = page.getByRole('dialog', { name: '放弃填写的内容？' })
  await button(page, '设置').press('Enter')
  await field(page, '配置名称').fill('我的线路')
  await page.keyboard.press('Escape')
  await question.getByRole('button', { name: '放弃' }).click()
  // The form goes after the question, and then takes the keyboard back.
  await page.getByRole('dialog').first().waitFor({ state: 'hidden' })
  await page.keyboard.press('Control+=')
  await expect.poll(() => page.evaluate(`${APP_STORE}.appSettings.uiScale`)).toBe(1.1)
  await page.keyboard.press('Control+0')
  await page.getByRole('button', { name: /^写作 / }).press('Enter')
  await page.locator('.n-dropdown-menu').waitFor()
  await page.keyboard.press('ArrowDown')
  await heard(page, '跟随云端默认')
  expect(await page.getByRole('menuitem').count()).toBeGreaterThan(1)
  await page.keyboard.press('Escape')

  await page.evaluate(`${APP_STORE}.openProject('p1')`)
  await page.getByRole('navigation').getByRole('button', { name: '世界观', exact: true }).click()
  await button(page, '新建词条').click()
  const form = page.getByRole('dialog', { name: '新建世界观词条' })
  await field(page, '词条标题').fill('灯禁')
  await button(page, '创建词条').press('Enter')
  await heard(page, '请完整填写词条标题和词条内容')
  await page.keyboard.type('点灯者逐出港外。')
  for (const leave of [() => page.keyboard.press('Escape'), () => button(page, '取消').click()]) {
    await leave()
    await button(page, '继续填写').click()
    await question.waitFor({ state: 'detached' })
  }
  expect(await field(page, '词条内容').inputValue()).toBe('点灯者逐出港外。')
  await button(page, '创建词条').click()
  await form.waitFor({ state: 'detached' })
  await button(page, '新建词条').click()
  await button(page, 'AI 补充').click()
  await button(page, '全部采纳').click()
  await button(page, '全部采纳').waitFor({ state: 'detached' })
  await button(page, '取消').click()
  await question.getByRole('button', { name: '放弃' }).click()
  await form.waitFor({ state: 'detached' })

  await openChapter(studio, 'c1')
  await studio.chooseFiles([manuscriptFile], () => button(page, '导入书稿').click())
  const preview = page.getByRole('dialog', { name: '导入章节正文' })
  await expect.poll(() => preview.getByRole('radio', { name: '覆盖导入' }).and(page.locator(':focus')).count()).toBe(1)
  await button(page, '确认导入').click()
  await page.setViewportSize({ width: 1440, height: 900 })
  await page.getByRole('treeitem', { name: '归航' }).waitFor()
  await clickChapter(studio, '尾声')
  await expectText(studio, '天亮了。')

  await button(page, '历史版本').click()
  await button(page, '保存当前版本').click()
  await button(page, '全文').click()
  await page.getByRole('dialog', { name: '章节历史版本' }).locator('.manuscript').getByText('天亮了。').waitFor()
  await page.keyboard.press('Escape')
  await readyToWrite(studio)
  expect(studio.pageErrors).toEqual([])
})
