import { deferred } from '@shared/async/waits'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { button, createBlankProject, shown } from './harness/home'
import { openExtraction } from './harness/long-text-pages'
import { closeReview } from './harness/reviews'
import { openTeam } from './harness/team'
import { openWeb } from './harness/web'
import { card, choosePanel } from './harness/workbench'

const PROPS = 'fulltext-prop-extract'
const NAMES = ['青铜罗盘', '鎏金怀表', '羊皮海图']
/** More than one chunk. */
const TEXT = NAMES.map((name) => `${name}还在。${'江水很急。'.repeat(1000)}`).join('')

const propOf = (name = '') => `道具：${name}\n描述：旧物`

/** Answers the address of the work. */
async function writeBook(page: Page): Promise<string> {
  await createBlankProject(page, '长夜')
  await shown(page, '作品概览')
  const overview = page.url()
  await button(page, '继续创作').click()
  await page.locator('.manuscript[contenteditable="true"]').click()
  await page.keyboard.insertText(TEXT)
  await page.locator('footer').getByText('已保存').waitFor()
  await page.goto(overview)
  return overview
}

async function chooseOption(page: Page, select: string, option?: string): Promise<void> {
  await page.getByLabel(select, { exact: true }).click()
  const options = page.locator('.n-base-select-option:visible')
  await (option ? options.filter({ hasText: option }) : options).first().click()
}

test('an extraction survives a reload, asks for nothing twice, and belongs to one page at a time', async () => {
  const { cloud, openBrowser } = await openWeb(await openTeam())
  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  const overview = await writeBook(page)
  const asked = () => cloud.requestsTo(({ taskType }) => taskType === PROPS)
  const untilAsked = (count: number) => expect.poll(() => asked().length).toBe(count)

  await choosePanel(page, '道具图谱')
  cloud.queueReply(PROPS, propOf(NAMES[0]), { stall: 'answer' })
  await openExtraction(page, '全文提取')
  await button(page, '开始提取').click()
  await untilAsked(2)
  await page.reload()
  await shown(page, '页面已刷新或跨端打开，可继续未完成的提取')
  expect(await asked()[1]!.ended).toEqual({ closedByClient: true })
  await closeReview(page, '稍后审核')

  // Another tab pauses the run while this one waits for the model.
  const release = deferred()
  cloud.queueReply(PROPS, { stall: 'answer', until: release.promise })
  await button(page, '继续任务').click()
  await untilAsked(3)
  const other = await openTab(new URL(overview).pathname)
  await choosePanel(other, '道具图谱')
  await button(other, '暂停').click()
  await shown(other, '提取已暂停')
  release.resolve()
  await shown(page, '其他页面已更新提取进度，请检查最新进度后重试')

  await closeReview(other, '稍后审核')
  await button(other, '继续任务').click()
  await shown(other, '提取已完成，等待审核')
  const first = asked()[0]!.prompt
  expect(asked().filter(({ prompt }) => prompt === first)).toHaveLength(1)
  expect(asked().length).toBeGreaterThan(3)

  // The backend reads the same chapter by itself. What it has found before a stop can be approved, and an approval that
  // arrives twice is written once.
  await page.reload()
  await closeReview(page, '稍后审核')
  cloud.queueReply(PROPS, NAMES.slice(0, 2).map(propOf).join('\n'), { stall: 'answer' })
  const before = asked().length
  await button(page, '从正文提取').click()
  await page.getByRole('tab', { name: '云端共读' }).click()
  await chooseOption(page, '模型')
  await button(page, '全选').click()
  await button(page, '开始共读').click()
  await untilAsked(before + 2)
  await button(page, '取消任务').click()
  await page.getByText('· 待审核').waitFor()
  // The button that has stopped it would now throw away what was found.
  await button(page, '取消任务').click()
  await page.getByText('还有 2 个候选没有入库').waitFor()
  await button(page, '返回').click()
  // Whoever closes the page and comes back is led to what he has paid for.
  await page.reload()
  await closeReview(page, '稍后审核')
  await button(page, '云端共读 · 待审核').click()
  await button(page, '全选').click()
  await page.route('**/api/vq-web/co-reading', async (route) => {
    await route.fetch()
    await route.continue()
  })
  await page.getByRole('button', { name: '入库所选 2' }).click()
  await shown(page, '审核已确认。')
  await button(page, '关闭').last().click()
  for (const name of NAMES.slice(0, 2)) await expect.poll(() => card(page, name).count()).toBe(1)

  // Both tabs have the candidates of the run. The second one to finish writes nothing unasked.
  await closeReview(other, '完成审核')
  await button(page, '审核候选').click()
  await button(page, '完成审核').click()
  await button(page, '丢弃本页草稿').click()
  await expect.poll(() => button(page, '审核候选').count()).toBe(0)
  expect(errors).toEqual([])
})
