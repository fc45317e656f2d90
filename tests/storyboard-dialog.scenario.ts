import { readFile } from 'node:fs/promises'
import { AUTO_STORYBOARD_SKILL_ID, SCRIPT_SPLIT_TASK } from '@shared/storyboard/split-profiles'
import { aPayload } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { openChapter } from './harness/chapter-studio'
import { button, field, shown } from './harness/home'
import { aDrama, episodes } from './harness/review'
import { aCheckedStoryboard } from './harness/storyboard'

const PACKAGE = new URL(`../local-cloud/skills/packages/${AUTO_STORYBOARD_SKILL_ID}/`, import.meta.url)
const REFUSED_LONG_TAKE = '演技长镜需要自动分镜 Skill v1.15.0 或更高版本，请先同步新版 Skill。'

const dialog = (page: Page) => page.getByRole('dialog')
const requests = ({ cloud }: Studio) => cloud.requestsTo(({ taskType }) => taskType === SCRIPT_SPLIT_TASK)

async function openConfig({ page }: Studio): Promise<void> {
  await button(page, '拆分剧本').click()
  await dialog(page).getByRole('radio', { name: '自动分镜（短剧导演）', checked: true }).waitFor({ state: 'attached' })
}

async function close(page: Page): Promise<void> {
  await button(page, '取消').click()
  await dialog(page).waitFor({ state: 'hidden' })
}

/** The names of all that is chosen, of each kind of control. */
const chosen = (page: Page) =>
  dialog(page)
    .locator('[aria-pressed="true"], [role="switch"][aria-checked="true"], .n-radio-button--checked')
    .evaluateAll((elements) => elements.map((element) => element.getAttribute('aria-label') ?? element.textContent))

/** An older skill, whose routing leads out of its package. */
async function publishOldSkill({ cloud }: Studio): Promise<void> {
  const [skill, routing] = await Promise.all(
    ['SKILL.md', 'storyboard-routing.json'].map((file) => readFile(new URL(file, PACKAGE), 'utf8')),
  )
  await cloud.skills.publish({
    skillId: AUTO_STORYBOARD_SKILL_ID,
    files: {
      'SKILL.md': `${skill}`.replace(/^version: .*/m, 'version: 1.14.0'),
      'storyboard-routing.json': `${routing}`.replace('references/production-workflow.md', '../x.md'),
    },
  })
}

test('the dialog remembers a director’s choices and holds them against the skill of the account', async () => {
  const chapters = episodes(2)
  const storyboard = aCheckedStoryboard(chapters[0]?.content ?? '', 2, { chapterId: 'c1' })
  const content = storyboard.content.replace('人物：林晚', '$&</p><p>站位坐标：林晚（0.3，0.5，朝右）')
  const chapterParallelDocuments = [{ ...storyboard, content }]
  const workspace = aPayload({ chapters, chapterParallelDocuments }, { projects: [aDrama()] })
  const studio = await openStudio({ workspace })
  let { page } = studio
  await openChapter(studio, 'c1')
  await openConfig(studio)
  await button(page, '3D 漫剧').click()
  await shown(page, '漫剧载体已切换为弹性快剪，可在切镜节奏中调整。')
  await dialog(page).getByText('20 秒', { exact: true }).click()
  await button(page, '全程狂野').click()
  await dialog(page).getByRole('switch', { name: '内容审查' }).click()
  await button(page, '表现模块').press('Enter')
  await page.keyboard.press('Tab')
  const next = dialog(page).getByRole('tab', { name: '推荐' })
  expect(await next.evaluate((element) => element === document.activeElement)).toBe(true)
  await field(page, '搜索模块').fill('闪回')
  await dialog(page).getByRole('checkbox', { name: '回忆闪回' }).click()
  await field(page, '项目调性').fill('港口夜戏，冷色')
  await field(page, '补充要求').fill('结尾停在她没接的电话上')
  await button(page, '存为预设').click()
  await field(page, '预设名称').fill('夜戏')
  await button(page, '保存').click()
  const choices = await chosen(page)
  expect(choices).toEqual(expect.arrayContaining(['夜戏', '20 秒', '弹性快剪', '3D 漫剧', '全程狂野', '内容审查']))
  await close(page)

  await studio.restart()
  page = studio.page
  await openChapter(studio, 'c1')
  await page.getByRole('treeitem', { name: '自动分镜' }).click()
  await page.getByRole('tab', { name: '分段精修' }).click()
  await button(page, '生成站位图').click()
  await page.getByText(/^站位图已保存到本集临时素材：站位图-渡口仓库-/).waitFor()
  await page.getByRole('tab', { name: '资产', selected: true }).waitFor()

  await page.getByRole('treeitem', { name: '自动分镜' }).click({ button: 'right' })
  await page.getByText('重新生成', { exact: true }).click()
  await dialog(page).getByText('历史稿调整仅在本次操作中生效。').waitFor()
  expect(await chosen(page)).toEqual(expect.arrayContaining(['15 秒', '经典节奏', '常规运镜']))
  await dialog(page).getByRole('switch', { name: '武戏增强' }).click()
  await close(page)

  await openConfig(studio)
  expect(await chosen(page)).toEqual(choices)
  expect(await field(page, '项目调性').inputValue()).toBe('港口夜戏，冷色')
  expect(await field(page, '补充要求').inputValue()).toBe('结尾停在她没接的电话上')
  await dialog(page).getByText('已选表现 1').waitFor()
  await close(page)

  await publishOldSkill(studio)
  await openConfig(studio)
  await button(page, '演技长镜').click()
  await shown(page, REFUSED_LONG_TAKE)
  expect(await chosen(page)).toEqual(choices)
  await button(page, '开始拆分').click()
  await page.getByText('自动分镜资料路由版本不兼容').first().waitFor()
  expect(requests(studio)).toEqual([])
  expect(studio.pageErrors).toEqual([])
})
