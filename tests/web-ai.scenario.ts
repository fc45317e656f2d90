import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  button,
  createBlankDrama,
  createBlankProject,
  enterAtGate,
  field,
  fillWizard,
  shown,
  signInAtGate,
} from './harness/home'
import { APP_STORE } from './harness/interface'
import { TEST_ACCOUNT } from './harness/studio'
import { killWebHosts, openTeam, TEAM_MEMBERS } from './harness/team'
import { openWeb } from './harness/web'

const OPENING = 'story-opening'
const ASSISTANT = 'chapter-assistant'
const DRAFT = 'chapter-first-draft'
const TEXT = Array.from({ length: 40 }, (_, at) => `雨停的时候，渡口只剩下第${at + 10}条船。`).join('')

const progress = (page: Page) => page.getByRole('dialog', { name: /^AI (初稿|单集剧本)/ })
const manuscript = (page: Page) => page.getByRole('textbox', { name: '正文', exact: true })
const expectText = (page: Page, text: string) => expect.poll(() => manuscript(page).textContent()).toBe(text)

async function openEditor(page: Page): Promise<void> {
  await button(page, '继续创作').click()
  await manuscript(page).waitFor()
}

const untilSaved = (page: Page) => page.locator('footer').getByText('已保存').waitFor()

/** Until its text, which the model is holding back, shows up to there. */
async function startDraft(page: Page): Promise<void> {
  await button(page, '生成初稿').click()
  await button(page, '开始生成').click()
  await page.getByText(/^本章已生成 6\d\d 字/).waitFor()
}

async function signOut(page: Page): Promise<void> {
  await page.evaluate(`${APP_STORE}.backToProjects()`)
  await button(page, '设置').click()
  await button(page, '退出登录').click()
}

async function backToText(page: Page): Promise<void> {
  await button(page, '回到正文').click()
  await progress(page).waitFor({ state: 'hidden' })
}

test('the AI works for an author in a browser, and hangs up on the model as soon as nobody waits for it', async () => {
  const { cloud, openBrowser } = await openWeb(await openTeam())
  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  const requests = (task: string, count = 1) => cloud.waitForRequest(({ taskType }) => taskType === task, count)

  await fillWizard(page, '长夜', '渡口只剩下一条船')
  await page.getByRole('radio', { name: '快速自动开书' }).check()
  cloud.fault({ taskType: OPENING, stall: 'body' })
  await button(page, '创建项目').click()
  const opening = await requests(OPENING)
  await button(page, '停止生成').click()
  await shown(page, '已请求停止当前生成。')
  expect(await opening.ended).toEqual({ closedByClient: true })
  await button(page, '创建项目').click()
  await openEditor(page)
  // No work was open yet that could have heard of the run.
  const runs = await page.evaluate(`${APP_STORE}.currentWorkspace.aiRuns.map(({ task }) => task)`)
  expect(runs).toEqual([OPENING])

  await manuscript(page).click()
  await page.keyboard.type('雨停了。')
  await untilSaved(page)
  const edit = { operation: 'replace', search: '雨停了', content: '雨还在下' }
  cloud.queueReply(ASSISTANT, { toolCalls: [{ name: 'edit_chapter', arguments: edit }] }, '改了**一处**。')
  await field(page, '给创作助理的消息').fill('紧一些')
  await page.keyboard.press('Enter')
  await shown(page, '一处')
  await button(page, '全部采纳').click()
  await expectText(page, '雨还在下。')

  const holdDraft = () => cloud.fault({ taskType: DRAFT, stall: 'body', afterChunks: 52 })
  cloud.queueReply(DRAFT, TEXT, TEXT, TEXT, TEXT)
  const held = holdDraft()
  await startDraft(page)
  held.release()
  await progress(page)
    .getByText(/本次 AI 初稿流程已完成/)
    .waitFor()
  await backToText(page)
  await expectText(page, TEXT)
  expect((await requests(DRAFT)).prompt).toContain('== 本章写作备忘（硬契约，每条都必须在正文里有可定位的兑现） ==')

  holdDraft()
  await startDraft(page)
  await button(page, '停止生成').click()
  await progress(page).getByText('已停止或完成本次 AI 初稿生成。').waitFor()
  expect(await (await requests(DRAFT, 2)).ended).toEqual({ closedByClient: true })
  // The stop names no work of its own.
  const [, projectId] = /projects\/([^/]+)/.exec(page.url()) ?? []
  const { headers } = await cloud.waitForRequest('/api/vq-web/ai/cancel', 2)
  expect(headers['x-vq-billing-project-id']).toBe(projectId)
  await backToText(page)

  holdDraft()
  await startDraft(page)
  killWebHosts()
  await progress(page).getByText('AI 流连接意外中断').waitFor()
  await backToText(page)
  await untilSaved(page)

  // The next author in this browser finds nothing of it.
  holdDraft()
  await startDraft(page)
  await button(page, '最小化').click()
  await signOut(page)
  await button(page, '仍要退出').click()
  expect(await (await requests(DRAFT, 4)).ended).toEqual({ closedByClient: true })
  await enterAtGate(page, TEAM_MEMBERS[0]!)
  await shown(page, '还没有作品')
  await createBlankProject(page, '潮下盐')
  await openEditor(page)
  await expectText(page, '')
  expect(await page.getByText(/渡口|本章已生成|长夜/).count()).toBe(0)

  await signOut(page)
  await signInAtGate(page, TEST_ACCOUNT)
  await page.getByRole('article', { name: '长夜' }).getByText('长夜').first().click()
  await openEditor(page)
  await expectText(page, TEXT)
  expect(errors).toEqual([])
})

test('a draft is read for the story once its chapter holds it, not while another tab types there', async () => {
  const { cloud, openBrowser } = await openWeb(await openTeam())
  const { openTab, errors } = await openBrowser()
  const ordering = await openTab()
  await createBlankProject(ordering, '长夜')
  await openEditor(ordering)
  const typing = await openTab(new URL(ordering.url()).pathname)
  const readings = () => cloud.requests.filter(({ prompt = '' }) => prompt.includes('你是状态变更提取器'))

  cloud.queueReply(DRAFT, TEXT)
  const held = cloud.fault({ taskType: DRAFT, stall: 'body', afterChunks: 52 })
  await startDraft(ordering)
  await manuscript(typing).click()
  await typing.keyboard.type('她先写了一句。')
  await untilSaved(typing)
  held.release()
  await progress(ordering).getByText('正文在生成期间有改动，新稿没有写入').first().waitFor()
  expect(readings()).toEqual([])
  await button(progress(ordering), '仍然写入').click()
  await expect.poll(() => readings().length).toBe(1)
  await expectText(typing, TEXT)
  expect(errors).toEqual([])
})

test.each([
  ['chapter-memo', '生成初稿', '开始生成'],
  ['short-drama-episode-draft', '生成剧本', '开始生成'],
  ['short-drama-script-split', '拆分剧本', '开始拆分'],
] as const)('of two tabs that order the same %s, one pays', async (taskType, open, start) => {
  const { cloud, openBrowser } = await openWeb(await openTeam())
  const { openTab } = await openBrowser()
  const first = await openTab()
  await (taskType === 'chapter-memo' ? createBlankProject : createBlankDrama)(first, '渡口')
  await openEditor(first)
  await manuscript(first).click()
  if (open === '拆分剧本') await first.keyboard.type('1-1 夜 外 渡口\n△ 林晚踏上跳板。\n周屿：还过江？\n林晚：过。')
  await untilSaved(first)
  const second = await openTab(new URL(first.url()).pathname)
  cloud.fault({ taskType, stall: 'body' })
  for (const page of [first, second]) {
    await button(page, open).click()
    await button(page, start).click()
    await cloud.waitForRequest((request) => request.taskType === taskType)
  }
  await second
    .getByText(/另一个窗口正在生成同样的内容，请等它完成/)
    .first()
    .waitFor()
  expect(cloud.requestsTo((request) => request.taskType === taskType)).toHaveLength(1)
})
