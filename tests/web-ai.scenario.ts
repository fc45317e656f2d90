import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { ensureBuild } from '../scripts/ensure-build.mjs'
import { button, createBlankProject } from './harness/home'
import { openTeam } from './harness/team'
import { openWeb } from './harness/web'

const DRAFT = 'chapter-first-draft'
const TEXT = '雨停的时候，渡口只剩下最后一条船。'.repeat(40)

const progress = (page: Page) => page.getByRole('dialog', { name: /执行中$/ })
const manuscript = (page: Page) => page.getByRole('textbox', { name: '正文', exact: true })

async function startDraft(page: Page): Promise<void> {
  await button(page, '生成初稿').click()
  await button(page, '开始生成').click()
}

test('a draft streams into the editor, and stopping it hangs up on the model', async () => {
  await ensureBuild()
  const { cloud, openBrowser } = await openWeb(await openTeam())
  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  await createBlankProject(page, '长夜')
  await button(page, '继续创作').click()
  await manuscript(page).waitFor()

  cloud.queueReply(DRAFT, TEXT)
  const stall = cloud.fault({ taskType: DRAFT, stall: 'body', afterChunks: 52 })
  await startDraft(page)
  await page.getByText(/^本章已生成 6\d\d 字/).waitFor()
  stall.release()
  await progress(page)
    .getByText(/本次 AI 初稿流程已完成/)
    .waitFor()
  await button(page, '回到正文').click()
  await expect.poll(() => manuscript(page).textContent()).toBe(TEXT)
  expect((await cloud.waitForRequest(({ taskType }) => taskType === DRAFT)).prompt).toContain(
    '== 本章写作备忘（硬契约，每条都必须在正文里有可定位的兑现） ==',
  )
  expect(errors).toEqual([])
})
