// What goes on in the backend, whether the author's browser is open or not.
import type { LocalCloud } from '@local-cloud/start'
import { SCRIPT_SPLIT_TASK } from '@shared/storyboard/split-profiles'
import type { Page } from 'playwright-core'
import { button, createBlankDrama, enterAtGate } from '../harness/home'
import { APP_STORE } from '../harness/interface'
import { TEST_ACCOUNT } from '../harness/studio'
import { killWebHosts, openTeam } from '../harness/team'
import { callWeb, openWeb } from '../harness/web'
import { ofModel } from './reading'
import type { Finding, Order, Place, Road } from './road'

/** The tab that shows the storyboards, which an open page keeps. */
async function openTasks({ page }: Browser): Promise<void> {
  const tab = page.getByRole('tab', { name: '云端分镜' })
  await tab.waitFor()
  if ((await tab.getAttribute('aria-selected')) !== 'true') await tab.click()
}

const STORYBOARD = '## 视频编号 01｜上船\n\n林晚踏上跳板。'

interface Browser extends Place {
  cloud: LocalCloud
  readonly page: Page
}

async function openBrowser(): Promise<Browser> {
  const { cloud, openBrowser } = await openWeb(await openTeam())
  const { openTab } = await openBrowser()
  let page = await openTab()
  await createBlankDrama(page, '渡口')
  await button(page, '继续创作').click()
  await page.locator('.manuscript[contenteditable="true"]').click()
  await page.keyboard.insertText('△ 林晚踏上跳板。')
  await page.locator('footer').getByText('已保存').waitFor()
  // A drama keeps its only episode.
  await page.evaluate(`(() => {
    const { selectedChapterId, createChapter, selectChapter } = ${APP_STORE}
    createChapter()
    selectChapter(selectedChapterId)
  })()`)
  const { pathname } = new URL(page.url())
  async function restart() {
    await page.close()
    page = await openTab(pathname)
  }
  return {
    cloud,
    projectId: await page.evaluate<string>(`${APP_STORE}.selectedProjectId`),
    get page() {
      return page
    },
    call: (member, request) => callWeb(page, member, request),
    async signIn(account = TEST_ACCOUNT) {
      await page.goto(cloud.url)
      await enterAtGate(page, account)
      if (account === TEST_ACCOUNT) await restart()
    },
    restart,
    killHost: async () => killWebHosts(),
    killBrowser() {},
    async ended() {
      await restart()
      return 0
    },
    start: async () => {},
  }
}

async function orderStoryboard(browser: Browser): Promise<Order> {
  const tasks = () => browser.page.getByRole('list', { name: '分镜任务' }).getByRole('listitem')
  const before = await tasks().count()
  await button(browser.page, '生成分镜').dblclick()
  return {
    async find(): Promise<Finding> {
      const isDeleted = await browser.page.evaluate(
        `!${APP_STORE}.projects.some(({ id }) => id === '${browser.projectId}')`,
      )
      if (isDeleted) return { state: 'told' }
      await openTasks(browser)
      if ((await tasks().count()) === before) return { state: 'under way' }
      const message = await tasks().first().innerText()
      if (message.includes('已完成')) return { state: 'made', message }
      return { state: message.includes('失败') ? 'told' : 'under way', message }
    },
    /** On a page that was opened later, and knows of the order from the backend alone. */
    async removeRecord() {
      await browser.restart()
      await openTasks(browser)
      const { page } = browser
      await page.getByRole('treeitem', { level: 2 }).first().click({ button: 'right' })
      await page.locator('.n-dropdown-option', { hasText: '删除分集' }).click()
      const refusal = page.getByText('本集正在拆分，完成或取消后才能删除。')
      await refusal.or(button(page, '确认删除')).waitFor()
      return !(await refusal.isVisible())
    },
  }
}

export const storyboard: Road<Browser> = {
  ...ofModel(SCRIPT_SPLIT_TASK, STORYBOARD),
  begin: openBrowser,
  open: openTasks,
  order: orderStoryboard,
}
