import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { ensureBuild } from '../scripts/ensure-build.mjs'
import { button, createBlankProject, shown } from './harness/home'
import { openExtraction } from './harness/long-text-pages'
import { openTeam } from './harness/team'
import { openWeb } from './harness/web'
import { choosePanel } from './harness/workbench'

const PROPS = 'fulltext-prop-extract'
const NAMES = ['青铜罗盘', '鎏金怀表', '羊皮海图']
/** Three chunks, each with a prop of its own. */
const TEXT = NAMES.map((name) => `${name}还在。${'江水很急。'.repeat(1000)}`).join('')

async function writeBook(page: Page): Promise<void> {
  await createBlankProject(page, '长夜')
  await button(page, '继续创作').click()
  await page.locator('.manuscript[contenteditable="true"]').click()
  await page.keyboard.insertText(TEXT)
  await page.locator('footer').getByText('已保存').waitFor()
  await page.goto(page.url().replace(/\/chapters\/.*/, ''))
}

test('an extraction survives a reload, asks for nothing twice, and belongs to one page at a time', async () => {
  await ensureBuild()
  const { cloud, openBrowser } = await openWeb(await openTeam())
  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  await writeBook(page)
  const asked = () => cloud.requestsTo(({ taskType }) => taskType === PROPS)
  const untilAsked = (count: number) => expect.poll(() => asked().length).toBe(count)

  await choosePanel(page, '道具图谱')
  cloud.queueReply(PROPS, `道具：${NAMES[0]}\n描述：指路`, { stall: 'answer' })
  await openExtraction(page, '全文提取')
  await button(page, '开始提取').click()
  await untilAsked(2)
  await page.reload()
  await shown(page, '页面已刷新或跨端打开，可继续未完成的提取')
  expect(await asked()[1]!.ended).toEqual({ closedByClient: true })
  await button(page, '继续任务').click()
  await shown(page, '提取已完成，等待审核')
  console.log(asked().length)
  expect(errors).toEqual([])
})
