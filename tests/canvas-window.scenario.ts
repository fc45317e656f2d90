// The canvas from the studio's side: opening, handing over a storyboard, closing, and what happens when that fails.

import { existsSync } from 'node:fs'
import { cp } from 'node:fs/promises'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { stableVqCanvasUserId } from '@shared/canvas/scope-storage'
import type { VqCanvasSession } from '@shared/canvas/session'
import { sourceFieldsOf } from '@shared/chapters/source-mark'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { canvasBackendPid, canvasPage } from './harness/canvas'
import { desktopBox } from './harness/driver'
import { button, shown } from './harness/home'
import { waitUntilGone } from './harness/host-process'
import { APP_STORE } from './harness/interface'
import { aCheckedStoryboard } from './harness/storyboard'

const SCRIPT = '第1场 旧码头 夜 外'
const content = `<p>${SCRIPT}</p>`
const episode = (id: string, title: string) => aChapter({ id, title, content })

async function openDramas(): Promise<Studio> {
  const { workspaces } = aPayload({
    chapters: [episode('c1', '第1集：重逢'), episode('c2', '第2集：对峙')],
    chapterParallelDocuments: [aCheckedStoryboard(SCRIPT, 3, { chapterId: 'c1', ...sourceFieldsOf('改动前的正文') })],
  })
  const other = aPayload({ chapters: [episode('other-1', '第1集：归来')] }).workspaces.p1
  const novel = aPayload({ chapters: [aChapter({ id: 'novel-1', content })] }).workspaces.p1
  const projects = [
    aProject({ projectKind: 'short-drama' }),
    aProject({ id: 'p2', title: '海上灯', projectKind: 'short-drama' }),
    aProject({ id: 'p3', title: '长夜' }),
  ]
  return openStudio({ workspace: aPayload({}, { projects, workspaces: { ...workspaces, p2: other!, p3: novel! } }) })
}

async function sessionOf(studio: Studio): Promise<VqCanvasSession> {
  const status = await studio.call('getVqCanvasStatus', undefined)
  if (!status.success || !status.result.session) throw new Error('No canvas is open')
  return status.result.session
}

async function goTo({ page }: Studio, chapterId: string, projectId = 'p1'): Promise<void> {
  await page.evaluate(`location.hash = '#/projects/${projectId}/chapters/${chapterId}'`)
  await expect.poll(() => page.evaluate(`${APP_STORE}.selectedChapterId`)).toBe(chapterId)
}

/** By the keyboard, since the last message may lie over the toolbar. */
const press = ({ page }: Studio, name: string) => button(page, name).press('Enter')

async function make(studio: Studio, chapterId: string, projectId?: string): Promise<Page> {
  await goTo(studio, chapterId, projectId)
  await press(studio, '本集制作')
  await expect.poll(() => button(studio.page, '本集制作').isEnabled()).toBe(true)
  return canvasPage(studio)
}

/** The host writes the episode by itself, as it does with what a teammate has published. */
async function publishTitle(studio: Studio, chapterId: string, title: string): Promise<void> {
  const episode = { projectId: 'p1', targetId: chapterId, targetType: 'chapter' }
  const board = await studio.call('teamProductionBoard', episode)
  const items = board.success ? board.result.workItems : []
  const { id: workItemId = '' } = items.find((item) => item.stage === 'script' && item.targetId === chapterId) ?? {}
  const grant = await studio.call('teamProductionLeaseAcquire', {
    projectId: 'p1',
    resourceKey: `chapter:${chapterId}:main`,
  })
  const made = await studio.call('teamProductionRevisionCreate', { ...episode, workItemId, payload: { title } })
  if (!grant.success || !made.success) throw new Error('Nothing to publish')
  const publication = { projectId: 'p1', workItemId, revisionId: made.result.id, lease: grant.result.lease }
  expect(await studio.call('teamProductionRevisionPublish', publication)).toMatchObject({ success: true })
}

const cards = (canvas: Page) => canvas.getByText(/^视频 \d · /)

test('one canvas serves the episodes of a drama, another drama gets its own, and a storyboard becomes cards', async () => {
  const studio = await openDramas()
  const { page } = studio
  const canvas = await make(studio, 'c1')
  await shown(page, '砚舟画布 已打开；画布项目和工作流由本机保存')
  const first = await sessionOf(studio)
  const pid = canvasBackendPid(first)
  expect(await canvas.title()).toBe('砚舟画布 · 雾港来信')
  await canvas.locator('aside[data-vq-canvas-balance]').waitFor()
  await canvas.getByText('重逢').waitFor()
  await page.evaluate(`${APP_STORE}.updateAppSetting('darkMode', true)`)
  await expect.poll(() => canvas.evaluate('document.documentElement.className')).toBe('dark-mode')
  await page.evaluate(`${APP_STORE}.setTheme('forest')`)

  await goTo(studio, 'c2')
  await press(studio, '注入画布')
  await shown(page, '请先生成本集自动分镜')
  await goTo(studio, 'c1')
  await press(studio, '注入画布')
  await shown(page, '已注入并保存 3 个视频节点')
  expect(await cards(canvas).count()).toBe(3)
  await expect
    .poll(() => canvas.evaluate(`document.documentElement.style.getPropertyValue('--vane-primary')`))
    .toBe('#1f7363')
  await cards(canvas).first().click()
  await canvas.getByText('本集正文在这份分镜之后改过，这个镜头仍按原来的正文。生成前请先核对。').waitFor()
  await canvas.getByRole('button', { name: '优化提示词' }).click()
  await canvas.getByRole('button', { name: '换回原文' }).waitFor()
  expect(await canvas.getByRole('textbox', { name: '提示词' }).inputValue()).toContain('【示例】中景平视')
  await canvas.getByRole('tab', { name: '助手' }).click()
  await canvas.getByRole('textbox', { name: '向助手提问' }).fill('这一集先画哪里？')
  await canvas.getByRole('button', { name: '发送' }).click()
  await canvas.getByText('（示例到此结束。').waitFor()

  await goTo(studio, 'c2')
  await press(studio, '本集制作')
  await canvas.getByText('对峙').waitFor()
  await expect.poll(() => cards(canvas).count()).toBe(0)
  expect(await sessionOf(studio)).toEqual({ ...first, scope: { projectId: 'p1', chapterId: 'c2' } })
  await publishTitle(studio, 'c2', '第2集：摊牌')
  await canvas.getByText('摊牌').waitFor()

  const shownPaths = () =>
    canvas
      .context()
      .pages()
      .map((shownPage) => new URL(shownPage.url()).pathname)
  await canvas.getByRole('link', { name: '诊断' }).click()
  await expect.poll(shownPaths).toContain('/diagnostics')

  // The page is a guest: it stays on its origin and opens nothing else.
  await canvas.evaluate(`open('https://site.test'); location.href = 'https://site.test/'`)
  await canvas.evaluate(`__VQ_CANVAS_SAVE__.flush = async ({ hold }) => {
    await fetch('/held-' + hold)
    return { saved: true }
  }`)
  const held = canvas.waitForRequest(/held-true/)
  await goTo(studio, 'other-1', 'p2')
  await press(studio, '本集制作')
  await held
  await waitUntilGone(pid)
  await expect.poll(async () => (await sessionOf(studio)).scope.projectId).toBe('p2')

  await goTo(studio, 'novel-1', 'p3')
  await button(page, '历史版本').waitFor()
  expect(await button(page, '本集制作').count()).toBe(0)

  // Another computer, or another place on this one.
  await studio.quit()
  const moved = await openStudio({ prepare: (folder) => cp(studio.userDataDir, folder, { recursive: true }) })
  const movedCards = cards(await make(moved, 'c1'))
  await expect.poll(() => movedCards.count()).toBe(3)
})

test('a canvas that cannot save stays open, and nothing closes over it unless the author says so', async () => {
  const studio = await openDramas()
  const canvas = await make(studio, 'c1')
  const pid = canvasBackendPid(await sessionOf(studio))
  await canvas.evaluate(`__VQ_CANVAS_SAVE__.flush = () => new Promise(() => {})`)
  const box = desktopBox(canvas)

  await canvas.close({ runBeforeUnload: true })
  await box.getByText('画布保存等待超过 10 秒').waitFor()
  await box.getByRole('button', { name: '返回画布' }).click()
  await studio.closeWindow()
  await box.getByText('画布关闭失败').waitFor()
  await box.getByRole('button', { name: '返回画布' }).click()
  process.kill(studio.hostPid!, 'SIGTERM')
  await box.getByText('画布关闭失败').waitFor()
  await box.getByRole('button', { name: '返回画布' }).click()
  expect(await sessionOf(studio)).toMatchObject({ state: 'running' })
  expect(studio.page.isClosed()).toBe(false)

  await canvas.close({ runBeforeUnload: true })
  await box.getByRole('button', { name: '强制关闭' }).click()
  await waitUntilGone(pid)
  await expect.poll(() => canvas.isClosed()).toBe(true)
})

test('prompts that are being improved when the canvas closes reach their cards, but not over what was typed', async () => {
  const studio = await openDramas()
  const { cloud } = studio
  const writing = '/api/desktop/writing/llm'
  const held = cloud.fault({ path: writing, stall: 'headers', times: 2 })
  const canvas = await make(studio, 'c1')
  const prompt = canvas.getByRole('textbox', { name: '提示词' })
  for (const [kind, text] of [
    ['图片', '夜里的码头'],
    ['视频', '潮水退去'],
  ] as const) {
    await canvas.getByRole('button', { name: `添加${kind}` }).click()
    await prompt.fill(text)
    await canvas.getByRole('button', { name: '优化提示词' }).click()
  }
  await cloud.waitForRequest(writing, 2)
  await prompt.fill('涨潮')
  const pid = canvasBackendPid(await sessionOf(studio))
  await canvas.close({ runBeforeUnload: true })
  await waitUntilGone(pid)
  held.release()

  const reopened = await make(studio, 'c1')
  const prompts = () =>
    reopened.evaluate(
      `fetch('/api/vq/board').then((answer) => answer.json()).then(({ content }) => content.cards.map((card) => [card.prompt, card.promptBefore, card.promptSent]))`,
    )
  await expect.poll(prompts).toEqual([
    [expect.stringMatching(/^夜里的码头\n/), '夜里的码头', undefined],
    ['涨潮', undefined, undefined],
  ])
  expect(cloud.requestsTo(writing)).toHaveLength(2)
})

test('a backend that dies costs no edit, whatever is opened next; a deleted drama takes its open canvas along', async () => {
  const studio = await openDramas()
  const { page } = studio
  const lost = await make(studio, 'c1')
  const session = await sessionOf(studio)
  const lostPid = canvasBackendPid(session)
  await lost.getByRole('button', { name: '添加图片' }).click()
  const prompt = lost.getByRole('textbox', { name: '提示词' })
  await prompt.fill('码头')
  // The last edit is not saved when the backend ends, and another program on its port takes everything for saved.
  process.kill(lostPid, 'SIGSTOP')
  await prompt.fill('夜里的码头')
  process.kill(lostPid, 'SIGKILL')
  await page.getByText(/砚舟画布 后端异常：/).waitFor()
  const stranger = createServer((_, response) => response.end('{}')).listen(Number(new URL(session.baseUrl).port))
  onTestFinished(() => void stranger.close())
  await lost.getByText('未保存，正在重试').waitFor()
  await make(studio, 'other-1', 'p2')
  const canvas = await make(studio, 'c1')
  await canvas.getByText('夜里的码头').waitFor()
  const pid = canvasBackendPid(await sessionOf(studio))

  // What is under way is paid for, and without its episode or drama nobody could get there.
  const release = studio.cloud.images.hold()
  await canvas.locator('[data-card] .open').click()
  await canvas.getByRole('button', { name: '生成', exact: true }).click()
  await canvas.getByText('正在生成').first().waitFor()
  await page.getByRole('treeitem', { name: '重逢' }).first().click({ button: 'right' })
  await page.locator('.n-dropdown-option').getByText('删除分集').click()
  await shown(page, '画布正在生成图片，费用不退。请等它完成，或在画布上取消后再删除。')
  expect(await studio.call('deleteLocalProject', { projectId: 'p1' })).toMatchObject({ success: false })
  release()
  await canvas.getByRole('button', { name: '在文件夹中显示' }).waitFor()

  const data = join(studio.userDataDir, 'data', 'tidewren-canvas')
  const library = join(data, 'users', stableVqCanvasUserId(data, { projectId: 'p1' }))
  expect(existsSync(library)).toBe(true)
  expect(await studio.call('deleteLocalProject', { projectId: 'p1' })).toMatchObject({ success: true })
  await expect.poll(() => canvas.isClosed()).toBe(true)
  await waitUntilGone(pid)
  expect(existsSync(library)).toBe(false)
})
