import { type ServerReply, startModelServer } from '@local-cloud/writing/testing'
import { deferred } from '@shared/async/waits'
import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { button, createBlankDrama, shown } from './harness/home'
import { openWebOnCloudProcess } from './harness/web'

const SCRIPT = ['1-1 夜 外 渡口', '△ 林晚踏上跳板。', '周屿：还过江？', '林晚：过。', '△ 对岸亮起一盏灯。']
const STORYBOARD = '## 视频编号 01｜上船\n\n林晚踏上跳板。\n\n## 视频编号 02｜灯\n\n对岸亮起一盏灯。'
const manuscript = '.manuscript[contenteditable="true"]'

const tasks = (page: Page) => page.getByRole('list', { name: '分镜任务' }).getByRole('listitem')
const openTasks = (page: Page) => page.getByRole('tab', { name: '云端分镜' }).click()

async function writeEpisode(page: Page): Promise<void> {
  await createBlankDrama(page, '渡口')
  await button(page, '继续创作').click()
  await page.locator(manuscript).click()
  for (const line of SCRIPT) {
    await page.keyboard.insertText(line)
    await page.keyboard.press('Enter')
  }
  await page.locator('footer').getByText('已保存').waitFor()
}

/** Holds the next change of a task until `letGo`. Then it reaches the backend, but no answer the page. */
const loseNextAnswer = (page: Page) =>
  page.evaluate(() => {
    const send = window.fetch
    window.fetch = async (address, init) => {
      if (init?.method !== 'POST' || !String(address).includes('/vq-web/storyboards')) return send(address, init)
      await new Promise<void>((resolve) => Object.assign(window, { letGo: resolve }))
      await send(address, init)
      window.fetch = send
      throw new TypeError('offline')
    }
  })

test('a storyboard whose start got no answer is made once, one that a crash cut short on retry, and both reach the canvas', async () => {
  const replies: (ServerReply | Promise<ServerReply>)[] = []
  const model = await startModelServer(() => replies.shift() ?? { deltas: [STORYBOARD] })
  vi.stubEnv('PLOTVANE_MODEL_URL', model.url)
  vi.stubEnv('PLOTVANE_MODEL', 'own')
  const { cloud, openBrowser } = await openWebOnCloudProcess()
  const { context, openTab, errors } = await openBrowser()
  const page = await openTab()
  await writeEpisode(page)
  await openTasks(page)
  const other = await openTab(new URL(page.url()).pathname)
  await openTasks(other)

  const answered = deferred<ServerReply>()
  replies.push(answered.promise)
  await loseNextAnswer(page)
  await button(page, '生成分镜').click()
  await shown(other, '上一步还没有得到云端答复，正在核对')
  expect(await button(other, '生成分镜').isDisabled()).toBe(true)
  await page.evaluate('letGo()')
  // Whichever finds the task first ends the wait of both.
  await Promise.any([page, other].map((tab) => shown(tab, '已与云端任务对账')))
  answered.resolve({ deltas: [STORYBOARD] })
  await tasks(page).getByText('已完成').waitFor()
  expect(await tasks(page).count()).toBe(1)
  expect(model.bodies).toHaveLength(1)
  await button(page, '打开拆分稿').click()
  await page.locator('.manuscript h2').first().waitFor()
  await page.getByRole('treeitem', { name: '正文' }).click()
  await openTasks(page)

  replies.push(deferred<ServerReply>().promise)
  await page.getByText(/^完成后更新“.*”；在那之前原稿不动。没有改过的原稿不另存。$/).waitFor()
  await button(page, '生成分镜').click()
  await expect.poll(() => model.bodies.length).toBe(2)
  const storyboard = page.getByRole('treeitem', { name: '自动分镜' })
  await storyboard.click()
  await page.locator('.manuscript[contenteditable="false"] h2').first().waitFor()
  await page.getByRole('treeitem', { name: '正文' }).click()
  await openTasks(page)
  await cloud.kill()
  await cloud.start()
  await tasks(page).first().getByText('失败').waitFor()
  await button(tasks(page).first(), '重试').click()
  await expect.poll(() => tasks(page).getByText('已完成').count()).toBe(2)
  expect(model.bodies).toHaveLength(3)

  const popup = context.waitForEvent('page')
  // The message goes by itself, perhaps before a busy machine has drawn the canvas.
  const told = shown(page, '已注入并保存 2 个视频节点')
  await button(page, '注入画布').click()
  const [canvas] = await Promise.all([popup, told])
  await canvas.getByRole('list', { name: '镜头' }).getByRole('heading', { name: '上船' }).waitFor()
  expect(await canvas.getByRole('listitem').count()).toBe(2)
  await canvas.getByText('在桌面端的砚舟画布上制作').waitFor()
  expect(errors).toEqual([])
})

test('a new episode can get its storyboard before the cloud knows it', async () => {
  const model = await startModelServer(() => ({ deltas: [STORYBOARD] }))
  vi.stubEnv('PLOTVANE_MODEL_URL', model.url)
  vi.stubEnv('PLOTVANE_MODEL', 'own')
  const { openBrowser } = await openWebOnCloudProcess()
  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  await writeEpisode(page)
  await openTasks(page)
  for (const count of [1, 2]) {
    await page.getByText('新增分集').click()
    await page.locator(manuscript).click()
    await page.keyboard.insertText(SCRIPT.join('\n'))
    await button(page, '生成分镜').click()
    // Until then the tasks of the episode before may be on show.
    await expect.poll(() => model.bodies.length).toBe(count)
    await tasks(page).getByText('已完成').waitFor()
    expect(model.bodies).toHaveLength(count)
  }
  expect(errors).toEqual([])
})
