import type { RecordedRequest } from '@local-cloud/recorder'
import { sampleLongTextCalls } from '@local-cloud/writing/long-text/tool-calls'
import { aCharacter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { answerQuestion } from './harness/assets'
import { button, field, shown } from './harness/home'
import {
  chaptersOf,
  closeExtraction,
  closeTask,
  extractAll,
  extractionDialog,
  openExtraction,
  pressInTask,
  taskPanel,
  taskShows,
} from './harness/long-text-pages'
import { closeReview, reviewDialog } from './harness/reviews'
import { card, choosePanel, openPanel, shows } from './harness/workbench'

const READING = 'long-text-asset-reading'
const INTEGRATION = 'long-text-asset-integration'
const MARKUP = '<img src=x onerror=window.broken=1>'

const names = (studio: Studio, table: string) =>
  studio.query<{ name: string }>(`SELECT name FROM ${table} ORDER BY name`).map(({ name }) => name)

/** The sample's tool calls, with their text changed. */
const sampleWith = (change: (json: string) => string) => (request: RecordedRequest) => ({
  toolCalls: JSON.parse(change(JSON.stringify(sampleLongTextCalls(request)))),
})

test('a book is read in the background, and its assets arrive by themselves', async () => {
  const chapters = chaptersOf(['一', '二', '三', '四', '五', '六'].map((day) => `渡口的第${day}天，雾还没散。`))
  const studio = await openStudio({ workspace: aPayload({ chapters }) })
  let { page } = studio
  await openPanel(studio, '雾港来信', '角色图鉴')
  await extractAll(page)
  await page.getByRole('dialog', { name: '全部资产提取 · 雾港来信' }).waitFor()
  for (const kind of ['角色', '场景', '道具']) await taskShows(page, `${kind} · 已入库`)
  await taskShows(page, '新增 1 个：示例人物')
  await taskPanel(page).getByText('自动处理完成 · 已保存').waitFor()
  await expect
    .poll(() => page.getByRole('region', { name: '章节' }).getByText('已保存', { exact: true }).count())
    .toBe(6)
  await page.getByRole('tab', { name: '已保存成果' }).click()
  for (const unit of ['通读主控 · 2项', '名册员 · 分片 1', '全局名册 · 覆盖检查', '范围、证据与结果完整性检查'])
    await button(page, `查看${unit}成果`).waitFor()
  await closeTask(page)
  await card(page, '示例人物').waitFor()

  await studio.restart()
  page = studio.page
  await openPanel(studio, '雾港来信', '道具图谱')
  // Who has read the book once pays for no second reading unless he chooses so.
  await button(page, '从正文提取').click()
  await button(page, '开始提取').click()
  await shown(page, '没有新增或改动过的正文需要提取')
  const assets = ['characters', 'scene_locations', 'prop_items'].flatMap((table) => names(studio, table))
  expect(assets).toEqual(['示例人物', '示例场景', '示例道具'])
  expect(studio.pageErrors).toEqual([])
})

test('what is doubtful waits for its review, and what a model wrote stays text', async () => {
  const chapters = chaptersOf(['林晚把铜钥匙交给船夫。'])
  const studio = await openStudio({ workspace: aPayload({ chapters, characters: [aCharacter({ id: 'lin' })] }) })
  const { page, cloud } = studio
  const cast = (json: string) =>
    json
      .replace(/\{"name":"示例人物".*?\}/, (row) =>
        ['林晚', '船夫'].map((name) => row.replaceAll('示例人物', name)).join(),
      )
      .replaceAll('示例道具', '铜钥匙')
  const describe = (json: string) =>
    json
      .replace(/"description":"【示例】林晚[^"]*"/, `"description":"${MARKUP}"`)
      .replace('"name":"铜钥匙"', '$&,"holder":"无名氏"')
  cloud.queueReply(READING, sampleWith(cast))
  cloud.queueReply(INTEGRATION, ...Array.from({ length: 6 }, () => sampleWith(describe)))

  await openPanel(studio, '雾港来信', '角色图鉴')
  await extractAll(page)
  const lin = reviewDialog(page).getByRole('article', { name: '林晚', exact: true })
  expect(await lin.getByRole('textbox', { name: '角色简介' }).inputValue()).toContain(MARKUP)
  await closeReview(page, '稍后审核')
  await taskShows(page, '道具 · 1 项待审核')
  expect([...names(studio, 'characters'), ...names(studio, 'prop_items')]).toEqual(['林晚', '船夫'])
  await page.getByRole('tab', { name: '已保存成果' }).click()
  await taskPanel(page).getByRole('listitem').filter({ hasText: '角色整合' }).last().getByRole('button').click()
  await taskPanel(page).getByText(MARKUP).waitFor()
  await pressInTask(page, '前往道具图鉴')
  await reviewDialog(page).getByRole('article', { name: '铜钥匙' }).waitFor()
  await closeReview(page, '完成审核')

  await choosePanel(page, '场景图谱')
  await card(page, '示例场景').waitFor()
  await openExtraction(page, '全文提取')
  await shown(page, '角色 · 待审核草稿')
  expect(await button(page, '开始提取').isDisabled()).toBe(true)
  await closeExtraction(page, '打开任务')
  await pressInTask(page, '前往角色图鉴')
  await lin.getByRole('group', { name: '写入到' }).locator('.n-select').click()
  await page.locator('.n-select-menu:visible').getByText('林晚').click()
  await closeReview(page, '完成审核')
  expect([...names(studio, 'characters'), ...names(studio, 'prop_items')]).toEqual(['林晚', '船夫', '铜钥匙'])
  await openExtraction(page, '全文提取')
  await expect.poll(() => button(page, '开始提取').isEnabled()).toBe(true)
  expect(await page.evaluate('window.broken')).toBeUndefined()
  expect(studio.pageErrors).toEqual([])
})

test('a gap fill reads only where its target stands, and marks no chapter', async () => {
  const known = ['周守义走进来，伙计们都喊他“老周”。', ...Array.from({ length: 6 }, () => '老周在门口咳了一声。')]
  const texts = ['苏然被人叫作“小苏”。', '无关的一章。', '小苏上了船。', ...known]
  const studio = await openStudio({ workspace: aPayload({ chapters: chaptersOf(texts) }) })
  const { page, cloud } = studio
  async function locate(name: string, answer: string) {
    await field(page, '补漏名称').fill(name)
    await button(page, '定位正文').click()
    await shows(page, answer)
  }

  await openPanel(studio, '雾港来信', '角色图鉴')
  await openExtraction(page, '按名称补漏')
  await locate('无名氏', '正文里没有找到“无名氏”')
  expect(await button(page, '开始提取').isDisabled()).toBe(true)
  await locate('苏然', '将阅读 1 / 10 章')
  await closeExtraction(page, '开始提取')
  await page.getByRole('dialog', { name: '角色补漏：苏然 · 雾港来信' }).waitFor()
  await taskShows(page, '角色 · 已入库')
  await page.getByRole('tab', { name: '已保存成果' }).click()
  await button(page, '查看别名补查 · 第3章成果').waitFor()
  await closeTask(page)
  expect(names(studio, 'characters')).toEqual(['苏然'])

  // So many more chapters are not read unasked.
  await openExtraction(page, '按名称补漏')
  await locate('周守义', '将阅读 1 / 10 章')
  await closeExtraction(page, '开始提取')
  await taskPanel(page).getByText('“老周”也是“周守义”的叫法，另有 6 处正文提到').waitFor()
  await pressInTask(page, '继续')
  await button(page, '只用读过的').click()
  await taskShows(page, '角色 · 已入库')
  await closeTask(page)
  expect(names(studio, 'characters')).toEqual(['周守义', '苏然'])
  expect(cloud.requestsTo(({ prompt }) => /无关的一章|老周在门口/.test(prompt ?? ''))).toEqual([])
  await openExtraction(page, '新增或改动')
  await page.getByText('同时提取角色、场景和道具').click()
  await expect
    .poll(() =>
      extractionDialog(page)
        .getByText(/^10 章/)
        .count(),
    )
    .toBe(2)
  await closeExtraction(page, '取消')

  await button(page, '资产拆解').click()
  await button(page, '新建任务').click()
  await shows(page, '共 10 章')
  await page.getByText('按名称补漏', { exact: true }).click()
  await locate('小苏', '将阅读 2 / 10 章')
  const asked = cloud.requests.length
  await button(page, '开始拆解').click()
  const prompts = () => cloud.requests.slice(asked).map(({ prompt }) => prompt)
  await expect.poll(() => prompts().join()).toContain('小苏上了船')
  expect(prompts().join()).not.toContain('无关的一章')
  await shows(page, '；未写入图鉴')
  await button(page, '结束任务').click()
  await answerQuestion(page, '删除任务')
  await button(page, '开始拆解').waitFor()
  expect(studio.pageErrors).toEqual([])
})

test('a refused chapter is left out, and the kinds that come later cost the first one nothing', async () => {
  const chapters = chaptersOf(['一', '二', '三', '四', '五', '六'].map((day) => `渡口的第${day}天，雾还没散。`))
  const studio = await openStudio({ workspace: aPayload({ chapters }) })
  const { page, cloud } = studio
  const refusal = { taskType: READING, status: 400, body: { message: '内容未通过审核' } }

  cloud.fault(refusal)
  await openPanel(studio, '雾港来信', '角色图鉴')
  await button(page, '从正文提取').click()
  await page.getByText('同时提取角色、场景和道具').click()
  await closeExtraction(page, '开始提取')
  await pressInTask(page, '查看失败项')
  cloud.fault(refusal)
  await pressInTask(page, '逐章重读')
  await pressInTask(page, '返回列表')
  await pressInTask(page, '跳过此章')
  await button(page, '跳过并继续').click()
  await taskShows(page, '角色 · 已入库')
  await taskShows(page, '已跳过')
  await closeTask(page)

  await choosePanel(page, '场景图谱')
  await button(page, '从正文提取').click()
  await closeExtraction(page, '开始提取')
  await page.getByRole('dialog', { name: '场景、道具提取 · 雾港来信' }).waitFor()
  for (const kind of ['场景', '道具']) await taskShows(page, `${kind} · 已入库`)
  await closeTask(page)
  await choosePanel(page, '角色图鉴')
  await button(page, '从正文提取').click()
  await page.getByText('同时提取角色、场景和道具').click()
  await extractionDialog(page).getByText(/^1 章/).waitFor()
  expect(studio.pageErrors).toEqual([])
})
