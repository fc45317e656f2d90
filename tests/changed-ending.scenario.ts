import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { openRecord } from './harness/assets'
import { button, field, fillWizard, passGenre } from './harness/home'
import { card, choosePanel, save, shows } from './harness/workbench'

const OLD = '父亲把林晚推下楼，林晚与沈砚成亲'
const NEW = '父亲自己失足，林晚与沈砚各走各路'
const CAST = {
  characters: [{ name: '林晚', role: '主角', tags: ['查案', '别名：小晚'], description: OLD }, { name: '沈砚' }],
  characterRelationships: [{ fromName: '林晚', toName: '沈砚', type: '恋人', description: OLD }],
}
const BY_SUMMARY = /作者后来的改动：剧情照改写过的写，越靠前的越新：《[^》]+》的摘要/

async function openDrama({ page, cloud }: Studio): Promise<void> {
  const plan = { storyPackage: `林晚查案。${OLD}`, wholeSeriesStageOutline: OLD, openingPacingMap: `结局：${OLD}` }
  const patches = { 'drama-start': {}, 'drama-plan': plan, 'drama-characters': CAST }
  for (const [stageId, structuredPatch] of Object.entries(patches))
    cloud.queueReply('short-drama-opening-stage', { json: { stageId, draftMarkdown: `${OLD}。`, structuredPatch } })
  await button(page, '新建作品').click()
  await field(page, '作品名称').fill('坠楼')
  await page.getByRole('radio', { name: '微短剧剧本' }).check()
  await passGenre(page)
  for (const _ of ['故事前提', '开书方式']) await button(page, '下一步').click()
  for (const name of ['短剧定位', '创作方案', '角色与阻力'])
    await page.getByRole('region', { name }).getByRole('button', { name: '确认本阶段' }).click()
  await button(page, '创建项目').click()
}

async function openNovel({ page, cloud }: Studio): Promise<void> {
  cloud.queueReply('story-opening', {
    json: {
      workflowDocuments: { task_plan: `终局：${OLD}。`, novel_setting: `${OLD}。` },
      worldviewEntries: [{ type: '历史', title: '旧案', content: OLD }],
      ...CAST,
      outlineVolumes: [{ title: '第一卷：坠楼', summary: OLD }],
      outlineItems: [{ title: '第1章：回家', conflict: `${OLD}以前，她不敢回家`, summary: '林晚回到旧楼。' }],
    },
  })
  await fillWizard(page, '坠楼', '林晚查父亲的案子')
  await page.getByRole('radio', { name: '快速自动开书' }).check()
  await button(page, '创建项目').click()
}

async function rewriteSummary(page: Page, volume: string, summary = NEW): Promise<void> {
  await button(page, `${volume}菜单`).click()
  await page.locator('.n-dropdown-option').getByText(`编辑${volume}`).click()
  await field(page, `${volume}摘要`).fill(summary)
  await page.getByRole('dialog').getByRole('button', { name: '保存', exact: true }).click()
  await page.getByRole('dialog', { name: '剧情也改了吗？' }).waitFor()
}

/** AI 补充 for a later chapter, and then its draft. */
async function ordersFor({ page, cloud }: Studio, title: string, draftTask: string): Promise<string[]> {
  const promptOf = async (task: string) => (await cloud.waitForRequest(({ taskType }) => taskType === task)).prompt
  await button(page, '新增节点').click()
  await field(page, '节点标题').fill(title)
  await field(page, '剧情描述').fill('故事在这里讲完。')
  await button(page, 'AI 补充').click()
  await button(page, '放弃').click()
  await save(page)
  await page.getByRole('option', { name: title }).press('Control+Enter')
  await page.getByRole('button', { name: /^生成(初稿|剧本)$/ }).click()
  await button(page, '开始生成').click()
  return [await promptOf('outline-enhance'), await promptOf(draftTask)]
}

test.each([
  ['drama', openDrama, '集纲', '分组', '第60集：结局', 'short-drama-episode-draft'],
  ['novel', openNovel, '大纲', '分卷', '第60章：结局', 'chapter-memo'],
] as const)(
  'the ending of a %s that its author changes is the ending in all orders',
  async (_, open, panel, volume, title, draftTask) => {
    const studio = await openStudio()
    const { page, cloud } = studio
    await open(studio)
    await shows(page, '开书完成')
    await choosePanel(page, panel)

    await rewriteSummary(page, volume)
    await page.keyboard.press('Escape')
    await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
    // He has put it off, and saves the text once more as it is.
    await rewriteSummary(page, volume)
    const changes = { [OLD]: NEW, '林晚：主角｜查案': '林晚：主角｜独行' }
    const json = { changes: Object.entries(changes).map(([old, now]) => ({ old, now })) }
    cloud.queueReply('plan-update', { json })
    await button(page, '改了，更新其他资料').click()
    await save(page, '全部采纳')
    const { prompt: update } = await cloud.waitForRequest(({ taskType }) => taskType === 'plan-update')
    expect(update).toContain(`改写前：\n${OLD}`)
    for (const prompt of await ordersFor(studio, title, draftTask)) {
      expect(prompt).toContain(NEW)
      expect(prompt).toContain('独行、别名：小晚')
      expect(prompt).not.toContain(OLD)
      expect(prompt).toMatch(BY_SUMMARY)
    }
    expect(studio.pageErrors).toEqual([])
  },
)

test('until the others follow, orders go by what the author has changed last', async () => {
  const studio = await openStudio()
  const { page, cloud } = studio
  await openNovel(studio)
  await shows(page, '开书完成')
  const rank = async () => {
    const asked = cloud.requestsTo(({ taskType }) => taskType === 'outline-enhance').length
    await choosePanel(page, '大纲')
    await button(page, '新增节点').click()
    await button(page, 'AI 补充').click()
    await button(page, '放弃').click()
    await page.getByRole('dialog').getByRole('button', { name: '取消' }).click()
    const { prompt } = await cloud.waitForRequest(({ taskType }) => taskType === 'outline-enhance', asked + 1)
    return /越靠前的越新：(.*?)。/.exec(prompt)?.[1]
  }
  const question = page.getByRole('dialog', { name: '剧情也改了吗？' })
  const typo = () => button(page, '没有，只改了文字').click()
  const later = () => question.press('Escape')
  /** Says in the form whether it tells another plot. */
  async function saveAs(isPlot: boolean, name: string): Promise<void> {
    if (isPlot) {
      cloud.queueReply('plan-update', { json: { changes: [] } })
      await page.getByRole('checkbox', { name: /^剧情或名字也改了/ }).check()
    }
    await button(page, name).click()
    if (isPlot) await shows(page, '其他资料里没有找到要改的句子')
  }
  async function rewriteCard(text: string, isPlot = false): Promise<void> {
    await choosePanel(page, '角色图鉴')
    await openRecord(page, '林晚')
    await field(page, '角色简介').fill(text)
    await saveAs(isPlot, '保存')
  }
  async function rewriteSetting(text: string, isPlot = false): Promise<void> {
    await choosePanel(page, '世界观')
    await card(page, '旧案').press('Enter')
    await field(page, '词条内容').fill(text)
    await saveAs(isPlot, '保存修改')
  }

  await choosePanel(page, '大纲')
  await rewriteSummary(page, '分卷')
  await typo()
  expect(await rank()).toBeUndefined()

  await rewriteSetting(`${NEW}。`, true)
  expect(await rank()).toBe('设定“旧案”')

  await rewriteSummary(page, '分卷', '父亲还活着')
  await later()
  await rewriteSetting(`${NEW}！`)
  await rewriteCard(`${OLD}。`)
  expect(await rank()).toBe('《第一卷：坠楼》的摘要“父亲还活着”、设定“旧案”')

  await choosePanel(page, '开书资料')
  await button(page, '创作计划').click()
  await field(page, '文件内容').fill('终局：父亲回来了。')
  await button(page, '保存').click()
  await later()
  await rewriteCard('她留在旧楼。', true)
  expect(await rank()).toBe('角色“林晚”、《创作计划》、《第一卷：坠楼》的摘要“父亲还活着”、设定“旧案”')

  await choosePanel(page, '角色图鉴')
  await openRecord(page, '林晚')
  await field(page, '角色名称').fill('沈昭')
  await saveAs(true, '保存')
  const { prompt } = await cloud.waitForRequest(({ taskType }) => taskType === 'plan-update', 3)
  expect(prompt).toContain('沈昭的曾用名：林晚')
  expect(studio.pageErrors).toEqual([])
})
