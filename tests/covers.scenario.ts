import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { aPayload, aProject } from '@shared/testing/builders'
import type { Locator, Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { button, field, shown } from './harness/home'

const GENERATE = `${IMAGE_GATEWAY_PATH}/generate`

const historyCards = (page: Page) => page.getByRole('article', { name: '潮下盐｜封面提示词' })
const clipboard = (page: Page) => page.evaluate(() => navigator.clipboard.readText())
const decoded = (image: Locator) => image.evaluate((element: HTMLImageElement) => element.decode())

async function expectPictureAndCard(page: Page) {
  await decoded(page.getByRole('img', { name: '封面预览' }))
  await decoded(historyCards(page).locator('img').first())
}

test('a cover is generated, kept over a restart, ordered again and saved to a file', async () => {
  const studio = await openStudio()
  let { page } = studio
  await button(page, '封面工作台').click()
  await button(page, 'AI 生成封面').click()
  await shown(page, '请先填写书名，再生成封面。')

  await field(page, '题材').fill('悬疑')
  await field(page, '目标平台').fill('番茄小说')
  await field(page, '书名').fill('潮下盐')
  await button(page, 'AI 生成封面').click()
  await page.locator('.n-message', { hasText: '封面生成暂未接入当前云端线路。' }).waitFor()
  await button(page, '启用云端作图专线').click()
  const finish = studio.cloud.images.hold()
  await button(page, 'AI 生成封面').click()
  await expect.poll(() => studio.cloud.requestsTo('/api/desktop/task-events')).not.toEqual([])
  await button(page, '正在生成').waitFor()
  finish()
  await shown(page, 'AI 封面已生成。')
  await expectPictureAndCard(page)

  await studio.restart()
  page = studio.page
  await button(page, '封面工作台').click()
  await expectPictureAndCard(page)

  await page.getByRole('textbox', { name: '书名' }).fill('下一本书')
  await button(page, '保存到本地').click()
  expect(await studio.choosePath(null)).toMatch(/潮下盐-封面-\d+\.png$/)
  const file = join(studio.filesDir, '封面.png')
  await button(page, '保存封面').click()
  await studio.choosePath(file)
  await shown(page, `封面已保存到：${file}`)
  expect(await page.locator('.n-message').count()).toBe(1)
  const [{ cover = '' } = {}] = studio.query<{ cover?: string }>('SELECT cover FROM cover_workbench_history')
  expect(cover).toMatch(/^assets\/projects\/global\/covers\//)
  expect(await readFile(file)).toEqual(await readFile(join(studio.userDataDir, 'data', cover)))

  await button(page, '复用参数').click()
  await button(page, 'AI 生成封面').click()
  await historyCards(page).nth(1).waitFor()
  await button(page, '复制提示词').last().click()
  await shown(page, '提示词已复制。')
  const prompt = await clipboard(page)
  expect(prompt).toContain('"潮下盐"')
  const [first, second] = studio.cloud.requestsTo(GENERATE).map(({ body }) => body.prompt)
  expect(first).toContain(prompt)
  expect(second).toBe(first)
  expect(studio.pageErrors).toEqual([])
})

test('a cover is stopped from the dock, and one under way when the studio ends, by itself or with its browser, is collected', async () => {
  const studio = await openStudio()
  const { page, cloud } = studio
  await button(page, '封面工作台').click()
  await field(page, '题材').fill('悬疑')
  await field(page, '目标平台').fill('番茄小说')
  await field(page, '书名').fill('潮下盐')
  await button(page, '启用云端作图专线').click()
  cloud.fault({ path: GENERATE, stall: 'body' })
  await button(page, 'AI 生成封面').click()
  const stopped = await cloud.waitForRequest(GENERATE)
  await page.getByRole('region', { name: 'AI 任务' }).getByRole('button', { name: '停止 AI 生成封面' }).click()
  await shown(page, '已停止生成封面。')
  expect(await stopped.ended).toEqual({ closedByClient: true })

  async function collectAfter(end: () => Promise<unknown>) {
    const looks = () => cloud.requestsTo('/api/desktop/task-status').length
    const [looked, finish] = [looks(), cloud.images.hold()]
    await button(studio.page, 'AI 生成封面').click()
    await expect.poll(looks).toBeGreaterThan(looked)
    await end()
    await studio.start()
    finish()
    await shown(studio.page, '《潮下盐》的封面已补领，可在封面工作台查看。')
    await button(studio.page, '封面工作台').click()
    await expectPictureAndCard(studio.page)
  }
  await collectAfter(() => studio.quit())
  await button(studio.page, '复用参数').click()
  await collectAfter(() => {
    studio.killBrowser()
    return studio.ended()
  })
  expect(cloud.requestsTo(GENERATE)).toHaveLength(3)
  expect(studio.pageErrors).toEqual([])
})

test('a picked cover is on the shelf after a restart, and the music guide hands out its sheets', async () => {
  const studio = await openStudio({ workspace: aPayload({}, { projects: [aProject({ title: '潮下盐' })] }) })
  let { page } = studio
  const picture = join(studio.filesDir, '我的封面.JPG')
  await sharp({ create: { width: 900, height: 1200, channels: 3, background: 'teal' } }).toFile(picture)
  const painted = '[style*="data:image/webp"]'

  await page.getByRole('article', { name: '潮下盐' }).getByRole('button', { name: '项目菜单' }).click()
  await page.getByText('编辑项目信息').click()
  await studio.chooseFiles([picture], () => button(page, '选择封面').click())
  await shown(page, '封面已选好，保存后生效')
  await page.getByRole('dialog').locator(painted).waitFor()
  await button(page, '保存').click()
  await shown(page, '项目信息已更新')

  await studio.restart()
  page = studio.page
  await page.getByRole('article', { name: '潮下盐' }).locator(painted).waitFor()
  expect(studio.query('SELECT cover FROM projects')).toEqual([
    { cover: expect.stringMatching(/\/covers\/picked-cover-\d+\.jpg$/) },
  ])

  await button(page, '短剧 BGM 指南').click()
  await field(page, '搜索配乐').fill('宫变 琵琶')
  await button(page, '选用详情').click()
  await button(page, '复制完整选用单').click()
  await shown(page, '完整选用单已复制。')
  expect(await clipboard(page)).toMatch(/^古装权谋\n\n杀机｜宫变之夜\n\n/)
  await page.getByRole('table').getByRole('button', { name: '古装权谋' }).click()
  await page.getByRole('cell', { name: '长亭送别故人' }).waitFor()

  await button(page, '返回我的作品').click()
  await page.getByRole('article', { name: '潮下盐' }).click()
  await page.getByRole('main', { name: '作品概览' }).locator(painted).waitFor()
  expect(studio.pageErrors).toEqual([])
})
