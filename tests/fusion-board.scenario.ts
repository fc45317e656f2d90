import { aPayload } from '@shared/testing/builders'
import { createReferenceLibrary } from '@shared/testing/reference-library'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { button, field, shown, signInAtGate } from './harness/home'
import { APP_STORE } from './harness/interface'
import { TEST_ACCOUNT } from './harness/studio'

const episode = (page: Page, number: number) => page.getByRole('article', { name: `第${number}集`, exact: true })

test('a block of ten is laid on episodes, taken back, and is there after a restart', async () => {
  const library = createReferenceLibrary({ works: 1, documentsPerWork: 26 })
  const studio = await openStudio({ workspace: { ...aPayload({}, { projects: [], workspaces: {} }), ...library } })
  const { page } = studio
  await page.evaluate(`${APP_STORE}.showView('fusion-setup')`)
  await button(page, '创建并进入画布').click()
  await shown(page, '请填写项目名称后再创建')
  await field(page, '项目名称').fill('  灯船八十集 ')
  await page.getByRole('textbox', { name: '目标集数' }).fill('80')
  await button(page, '创建并进入画布').click()

  await shown(page, '长篇小说 · 2 个十章块 · 23 个单章块')
  await page.getByText('官船', { exact: true }).click()
  const block = page.getByRole('region', { name: '《官船》的剧情块' }).getByRole('button').first()
  await page.getByRole('region', { name: '第71-80集' }).getByRole('button').first().click()
  await block.dragTo(episode(page, 75))
  await shown(page, '该十章块会超出目标总集数，请换一个更靠前的位置。')
  await block.dragTo(episode(page, 71))
  await episode(page, 80).getByText('第010章').waitFor()
  await button(page, '撤销').click()
  await episode(page, 80).getByText('第010章').waitFor({ state: 'hidden' })
  await button(page, '重做').click()
  await episode(page, 80).getByText('第010章').waitFor()
  await block.press('Control+c')
  await page.getByRole('region', { name: '待选区' }).locator('[tabindex]').press('Control+v')
  await button(page, '移出待选区').waitFor()

  await episode(page, 80)
    .getByRole('button', { name: /^第010章/ })
    .click()
  await field(page, '剧情内容').fill('官船在雾里调头。')
  await studio.cloud.revokeSessions()
  expect(await studio.call('fetchDuskmereModels', undefined)).toMatchObject({ success: false })
  await signInAtGate(page, TEST_ACCOUNT)
  expect(await field(page, '剧情内容').inputValue()).toBe('官船在雾里调头。')
  await button(page, '保存').click()

  await studio.restart()
  await studio.page.getByText('灯船八十集').first().click()
  await button(studio.page, '融合画布').click()
  await episode(studio.page, 71).getByText('第001章').waitFor()
  expect(await button(studio.page, '撤销').isDisabled()).toBe(true)
  expect(studio.pageErrors).toEqual([])
})
