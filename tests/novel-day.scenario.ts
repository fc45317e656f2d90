import { deferred } from '@shared/async/waits'
import { aChapter, anOutlineItem, aPayload, aVolume } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { chapterRow, expectText, manuscript, openChapter, readyToWrite, typeAtEnd } from './harness/chapter-studio'
import { button, field } from './harness/home'
import { APP_STORE } from './harness/interface'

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
  await studio.restart()
  page = studio.page
  await page.setViewportSize({ width: 1440, height: 900 })
  await page.evaluate(`${APP_STORE}.openProject('p1')`)
  await button(page, '继续创作').click()
  await readyToWrite(studio)
  expect(await chapterRow(studio, '第1章：夜航').getAttribute('aria-selected')).toBe('true')

  // The first click folds the last volume, and brings 新增章节 under the second.
  await page.getByRole('treeitem', { name: '归航' }).dblclick()
  await button(page, '返回工作台').click()
  await goTo('世界观')
  const search = field(page, '搜索项目内容')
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
  await typeAtEnd(studio, '没有人拦着。')
  await expectText(studio, `${'雾还没有散。'.repeat(60)}序章没有人拦着。`)
  await button(page, '返回工作台').click()
  await page.getByRole('dialog', { name: '审阅写回提案' }).waitFor()
  expect(studio.pageErrors).toEqual([])
})
