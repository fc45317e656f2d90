import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import { createReferenceLibrary } from '@shared/testing/reference-library'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button, field, passGenre, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { waitFor } from './waits'

const list = (page: Page, name: string) => page.getByRole('listbox', { name, exact: true })
const chosen = (page: Page, name: string) => list(page, name).locator('[aria-selected=true]')
const countOf = (studio: Studio, table: string) =>
  studio.query<{ count: number }>(`SELECT count(*) AS count FROM ${table}`)[0]?.count

test('without any project, the library is searched, read by keyboard and cleaned up', async () => {
  const library = createReferenceLibrary({ works: 3, documentsPerWork: 45 })
  const studio = await openStudio({ workspace: { ...aPayload({}, { projects: [], workspaces: {} }), ...library } })
  const { page } = studio
  await button(page, '拆书知识库').click()
  await shown(page, '3 部作品 · 135 篇文档')
  await list(page, '参考作品').getByText('潮下盐').click()

  await page.getByRole('region', { name: '拆书文档' }).locator('.n-select').click()
  await page.getByText('十章情节 4', { exact: true }).click()
  await list(page, '文档').focus()
  await page.keyboard.press('End')
  await page.getByRole('article', { name: '《潮下盐》｜十章情节｜第031-040章' }).getByText('送信的人').waitFor()
  await page.keyboard.press('ArrowUp')
  await button(page, '删除这篇文档').click()
  await button(page, '删除').click()
  await shown(page, '已删除「《潮下盐》｜十章情节｜第021-030章」')
  expect(await chosen(page, '文档').innerText()).toContain('第031-040章')

  // These words stand only in the body of one document of another work.
  await field(page, '搜索作品和文档').fill('reference-0，21')
  await expect.poll(() => list(page, '参考作品').getByRole('option').count()).toBe(1)
  await page.getByRole('article', { name: '《官船》｜逐章情节｜第020章' }).waitFor()
  await button(page, '删除这篇文档').click()
  await button(page, '删除').click()
  await shown(page, '已删除「《官船》｜逐章情节｜第020章」')
  await shown(page, '没有符合的作品或文档')
  await button(page, '清除搜索').click()

  await list(page, '参考作品').getByText('雾港来信').click()
  await button(page, '删除这部作品').click()
  await button(page, '删除').click()
  await shown(page, '已删除《雾港来信》的拆书资产')
  await waitFor(() =>
    expect([countOf(studio, 'reference_works'), countOf(studio, 'knowledge_documents')]).toEqual([2, 88]),
  )
  await studio.restart()
  await button(studio.page, '拆书知识库').click()
  await shown(studio.page, '2 部作品 · 88 篇文档')
  await button(studio.page, '返回项目中心').click()
  await shown(studio.page, '还没有作品')
  expect(studio.pageErrors).toEqual([])
})

test('an imported novel can be chosen as main style everywhere once it has a fingerprint', async () => {
  const { referenceWorks } = createReferenceLibrary({ works: 2, documentsPerWork: 0 })
  const workspace = aPayload({ chapters: [aChapter()] }, { projects: [aProject()], referenceWorks })
  const studio = await openStudio({
    workspace,
    prepare(userDataDir) {
      const folder = join(userDataDir, 'data', 'reference-novels')
      mkdirSync(folder, { recursive: true })
      writeFileSync(join(folder, 'reference-0.txt'), '第1章 官船\n\n“开船。”她说。雨停了。')
    },
  })
  const { page } = studio
  const pick = (title: string) => page.getByRole('button', { name: new RegExp(`^${title}`) })
  async function openPremise() {
    await button(page, '新建作品').click()
    await field(page, '作品名称').fill('新书')
    await passGenre(page)
  }
  await openPremise()
  await pick('官船').getByText('缺风格指纹').waitFor()
  expect(await pick('官船').getAttribute('aria-disabled')).toBe('true')

  await page.evaluate(`${APP_STORE}.openProject('p1'), ${APP_STORE}.setPanel('workflow')`)
  await button(page, '打开拆书知识库').click()
  await list(page, '参考作品').getByText('官船').click()
  await button(page, '提取风格指纹').click()
  await page.getByText(/^已完成《官船》风格指纹提取/).waitFor()
  await button(page, '返回项目中心').click()

  await openPremise()
  await pick('官船').click()
  expect(await pick('官船').getAttribute('aria-pressed')).toBe('true')
  expect(await pick('雾港来信').getAttribute('aria-disabled')).toBe('true')
  await page.evaluate(`${APP_STORE}.openProject('p1'), ${APP_STORE}.openChapterStudio('c1')`)
  await button(page, '生成初稿').click()
  await page.getByRole('dialog').locator('.n-form-item', { hasText: '主文风' }).locator('.n-select').click()
  await page.getByText('官船 · 长篇小说', { exact: true }).click()
  await button(page, '开始生成').click()
  const draft = await studio.cloud.waitForRequest(({ taskType }) => taskType === 'chapter-first-draft')
  expect(JSON.stringify(draft)).toContain('示例风格指纹')
  expect(studio.pageErrors).toEqual([])
})
