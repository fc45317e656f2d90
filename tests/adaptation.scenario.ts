import type { RecordedRequest } from '@local-cloud/recorder'
import type { FusionWorkspaceState } from '@shared/fusion/types'
import { recordList } from '@shared/values'
import { expect, test } from 'vitest'
import {
  answering,
  answeringCards,
  answeringStage,
  begin,
  chapters,
  INTEGRATION,
  openAdaptation,
  openWithNovels,
  press,
  step,
  stepIs,
  storedRun,
} from './harness/adaptation'
import { button, field, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { pressInTask } from './harness/long-text-pages'
import { discard } from './harness/workbench'
import { waitFor } from './waits'

const READING = 'long-text-reading'
const SCRIPT = 'short-drama-fusion-script'
const OUTLINE = 'short-drama-fusion-episode'

test('a novel is taken apart, its gaps are filled, and a project opens with what was kept', async () => {
  const studio = await openWithNovels({ 灯船: `《灯船》\r\n佚名\r\n\r\n${chapters(1, 24)}` })
  const { page, cloud } = studio
  const titles = async () => (await storedRun(studio)).plotCards.map(({ title }) => title)
  async function noteOnCard(note: string): Promise<void> {
    await step(page, '剧情卡').click()
    await page.getByRole('button', { name: /夺船/ }).click()
    await field(page, '我的备注').fill(note)
    await field(page, '我的备注').blur()
    await page.keyboard.press('Escape')
  }

  await openAdaptation(studio)
  await page.getByText('约计费 26 次 AI 调用').waitFor()
  await button(page, '开始改编拆书').click()
  await shown(page, '请先输入主角名字。')
  await page.evaluate(`${APP_STORE}.selectProject('')`)
  await field(page, '主角名字').fill('沈舟')
  await button(page, '开始改编拆书').click()
  await shown(page, '请先选择所属项目，再开始改编拆书。')
  await page.evaluate(`${APP_STORE}.selectProject('p1')`)
  cloud.queueReply(INTEGRATION, answeringStage(24))
  await begin(page)
  expect(cloud.requestsTo(({ taskType }) => taskType.startsWith('long-text'))).toHaveLength(26)
  expect((await storedRun(studio)).stages[0]?.sourceChapterStart).toBe(1)

  cloud.queueReply(INTEGRATION, answeringCards(['夺船', 1, 8, ['甲']], ['沉船', 9, 10], ['归港', 17, 24, ['丙', '乙']]))
  await press(page, '确认阶段，拆出剧情卡')
  await stepIs(page, '剧情卡', '待确认')

  await page.getByRole('button', { name: /夺船/ }).click()
  await field(page, '我的备注').fill('留着雨夜')
  await field(page, '我的备注').blur()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: /沉船/ }).click()
  await page.getByLabel('改编中怎么用').click()
  await page.locator('.n-select-menu:visible').getByText('不使用', { exact: true }).click()
  await page.keyboard.press('Escape')
  cloud.queueReply(
    INTEGRATION,
    answeringCards(['换了名字的夺船', 1, 8], ['暗流', 11, 12], ['上岸', 13, 16], ['余波', 20, 21]),
  )
  await press(page, '仅补拆缺口')
  await shown(page, '缺口补拆已增量接回卡池；原有卡片未清空。')
  await waitFor(async () => expect(await titles()).toEqual(['夺船', '沉船', '暗流', '上岸', '归港']))
  // What the author does not use is no gap.
  await button(page, '仅补拆缺口').click()
  await shown(page, '当前没有需要补拆的主角剧情卡缺口。')
  expect((await storedRun(studio)).plotCards[0]?.userNote).toBe('留着雨夜')

  const people = ['甲', '乙', '丙']
  cloud.queueReply(
    INTEGRATION,
    answering((sample) => ({
      characters: people.map((name, at) => ({
        ...recordList(sample.characters)[0],
        id: `c${at}`,
        name,
        mergeCandidates: [],
      })),
      relationships: [],
    })),
  )
  await button(page, '确认剧情卡').click()
  await shown(page, '剧情卡已确认；角色与人物关系正在后台自动整理，不会阻塞进入 Fusion。')
  await stepIs(page, '角色与关系', '待确认')

  await step(page, '角色与关系').click()
  const person = (name: string) => page.getByRole('article', { name, exact: true })
  await person('甲').getByRole('button', { name: '合并', exact: true }).click()
  await person('甲').locator('.n-select').click()
  await page.locator('.n-select-menu:visible').getByText('乙', { exact: true }).click()
  await person('丙').getByRole('button', { name: '不使用', exact: true }).click()
  await button(page, '确认角色与关系').click()
  await shown(page, '80 集改编拆书完成，所有未舍弃卡片都已进入最终选择池。')
  expect(cloud.requestsTo(({ taskType }) => taskType === READING)).toHaveLength(24)

  await button(page, '返回拆书知识库').click()
  await shown(page, '改编拆书：已完成')
  await page.getByText(/^5 张卡/).waitFor()
  await button(page, '改编拆书').click()
  await step(page, '进入融合开书').click()
  await button(page.locator('.completion'), '进入融合开书').click()
  await shown(page, '已创建 80 集融合开书项目。')
  const board = () => page.evaluate<FusionWorkspaceState>(`JSON.parse(JSON.stringify(${APP_STORE}.fusionWorkspace))`)
  const { stagedSources, adaptationCharacterMergeLedger } = await board()
  expect(stagedSources.map(({ label }) => label)).toEqual(['夺船', '暗流', '上岸', '归港'])
  expect(adaptationCharacterMergeLedger).toMatchObject([{ sourceCharacterName: '甲', targetCharacterName: '乙' }])
  await waitFor(() => expect(studio.query('SELECT name FROM characters')).toEqual([{ name: '乙' }]))
  const adapted = () => studio.query("SELECT id FROM projects WHERE title = '灯船｜80集改编'")
  await waitFor(() => expect(adapted()).toHaveLength(1))

  // The project is closed while its tone changes.
  await page.evaluate(`${APP_STORE}.selectProject('p1')`)
  await studio.reload()
  await page.evaluate(`${APP_STORE}.showView('projects')`)
  await openAdaptation(studio)
  await step(page, '阶段与基调').click()
  await press(page, '提取基调')
  await button(page, '修改').click()
  await field(page, '核心基调').fill('冷峻的智斗')
  await button(page, '确认基调').click()
  await noteOnCard('不要打斗')
  await step(page, '进入融合开书').click()
  await button(page.locator('.completion'), '进入融合开书').click()
  await button(page, '打开已有项目').click()
  await page.getByText('剧情卡：夺船').waitFor()
  await button(page, '带上').click()
  await page.getByRole('region', { name: '待选区' }).getByText('夺船', { exact: true }).waitFor()
  const noteOf = async () => /【用户备注】(.*)/.exec((await board()).stagedSources[0]!.content)?.[1]
  expect(await noteOf()).toBe('不要打斗')
  await button(page, '撤销').click()
  expect(await noteOf()).toBe('留着雨夜')
  await button(page, '重做').click()
  expect(adapted()).toHaveLength(1)

  const group = page.getByRole('region', { name: '第11-20集', exact: true })
  const episode = (number: number) => page.getByRole('article', { name: `第${number}集`, exact: true })
  const dialog = page.locator('.n-modal')
  const outline = async (number: number) => {
    await button(episode(number), '生成集纲').click()
    await button(dialog, '生成集纲').click()
    await dialog.waitFor({ state: 'hidden' })
  }
  await group.getByRole('button').first().click()
  await page.getByRole('region', { name: '待选区' }).getByText('夺船', { exact: true }).dragTo(episode(11))
  await outline(11)
  await outline(13)
  await button(group, '选择集数生成正文').click()
  await field(page, '到第几集').fill('13')
  await button(dialog, '生成正文').click()
  await shown(page, '请先生成第12集集纲，再生成这些集的正文。')
  expect(cloud.requestsTo(({ taskType }) => taskType === SCRIPT)).toEqual([])
  await button(episode(11), '生成正文').click()
  await shown(page, '第11集正文已生成，预览后可写入正式正文。')
  const [request] = cloud.requestsTo(({ taskType }) => taskType === SCRIPT)
  expect(request?.prompt).toContain('甲（已合并至乙）')
  expect(request?.prompt).toContain('冷峻的智斗')
  expect(request?.prompt).toContain('沈舟第3次上了灯船。')
  expect(request?.prompt).not.toContain('沈舟第8次上了灯船。')
  expect(cloud.requestsTo(({ taskType }) => taskType === OUTLINE)[0]?.prompt).toContain('不要打斗')

  // Whoever rewrites a card on the board reads what must be written anew.
  await page.getByRole('region', { name: '待选区' }).getByText('夺船', { exact: true }).click()
  await field(page, '开始集').fill('11')
  await field(page, '结束集').fill('11')
  await field(page, '剧情内容').fill('1. 沈舟游过去')
  await page.getByText('保存后，第11集还没写入的正文要重写').waitFor()
  await discard(page)

  // Nothing comes over by itself, so what was paid for meanwhile still fits.
  await button(page, '写入正文').first().waitFor()
  await openAdaptation(studio)
  await noteOnCard('雨要大')
  await step(page, '进入融合开书').click()
  await button(page.locator('.completion'), '进入融合开书').click()
  await button(page, '打开已有项目').click()
  await button(page, '先不带').click()
  await button(episode(11), '写入正文').click()
  await shown(page, '第11集剧本已确认并写入正式正文。')

  // A board of an earlier version does not know whose words its cards have.
  const held = await board()
  const older = { ...held, stagedSources: held.stagedSources.map(({ takenAs: _, ...card }) => card) }
  await page.evaluate(`${APP_STORE}.updateFusionWorkspace(${JSON.stringify(older)})`)
  async function comeBack(): Promise<void> {
    await step(page, '进入融合开书').click()
    await button(page.locator('.completion'), '进入融合开书').click()
    await button(page, '打开已有项目').click()
  }
  const question = page.getByText('也可能是你自己改写的：\n剧情卡：夺船')
  const staged = page.getByRole('region', { name: '待选区' }).getByText('夺船', { exact: true })
  await openAdaptation(studio)
  await comeBack()
  await question.waitFor()
  await button(page, '保留画布上的').click()
  await staged.waitFor()
  // One answer does until the card is changed again.
  await openAdaptation(studio)
  await comeBack()
  await staged.waitFor()
  expect(await noteOf()).toBe('不要打斗')
  await openAdaptation(studio)
  await noteOnCard('雨要小')
  await comeBack()
  await question.waitFor()
  await button(page, '换上').click()
  await staged.waitFor()
  expect(await noteOf()).toBe('雨要小')
  expect(studio.pageErrors).toEqual([])
})

test('each step can be done again, and what the author has worked on stays', async () => {
  const studio = await openWithNovels({ 灯船: chapters(1, 8) })
  const { cloud } = studio
  const titles = () => studio.page.getByRole('button', { name: /^第 \d+ 章至/ }).locator('b')
  await openAdaptation(studio)
  cloud.queueReply(INTEGRATION, answeringStage(8))
  await begin(studio.page)
  const lastChapter = field(studio.page, '原书章节至').first()
  await lastChapter.fill('9999')
  await lastChapter.blur()
  expect(await lastChapter.inputValue()).toBe('8')
  // What stands in a field is kept when the window closes.
  await field(studio.page, '阶段标题').first().fill('上船')
  await studio.restart()
  const { page } = studio
  await openAdaptation(studio)
  await waitFor(async () => expect(await field(page, '阶段标题').first().inputValue()).toBe('上船'))

  await press(page, '提取基调')
  await shown(page, '全书基调已提取，可在完成页确认或修改。')
  await button(page, '修改').click()
  await field(page, '核心基调').fill('冷峻的智斗')
  await button(page, '确认基调').click()
  await shown(page, '冷峻的智斗')

  cloud.queueReply(INTEGRATION, answeringCards(['夺船', 1, 4], ['归港', 5, 8]))
  await press(page, '确认阶段，拆出剧情卡')
  await stepIs(page, '剧情卡', '待确认')
  await page.getByRole('button', { name: /夺船/ }).click()
  await field(page, '我的备注').fill('留着雨夜')
  cloud.queueReply(INTEGRATION, answeringCards(['雨夜夺船', 1, 4]))
  await press(page, '重新拆这张卡', '重新拆这张卡')
  await waitFor(async () => expect(await field(page, '剧情卡标题').inputValue()).toBe('雨夜夺船'))
  expect(await field(page, '我的备注').inputValue()).toBe('留着雨夜')
  await page.keyboard.press('Escape')
  await button(page, '确认剧情卡').click()
  await stepIs(page, '角色与关系', '待确认')
  await step(page, '角色与关系').click()
  await press(page, '重新分析角色')
  await stepIs(page, '角色与关系', '待确认')

  await step(page, '主角').click()
  await button(page, '更换主角').click()
  await field(page, '主角名字').fill('许知意')
  cloud.queueReply(INTEGRATION, answeringStage(8))
  await press(page, '确认主角并分析阶段', '重新分析阶段')
  await stepIs(page, '阶段与基调', '待确认')
  cloud.queueReply(INTEGRATION, answeringCards(['追船', 1, 4], ['拦港', 5, 8]))
  await press(page, '确认阶段，拆出剧情卡')
  await stepIs(page, '剧情卡', '待确认')
  expect(await titles().allInnerTexts()).toEqual([
    '第 1 章至第 4 章：雨夜夺船',
    '第 1 章至第 4 章：追船',
    '第 5 章至第 8 章：拦港',
  ])

  // Whoever begins anew is told what it costs: nobody pays for the same reading twice.
  await button(page, '另起一次改编').click()
  await begin(page)
  expect(cloud.requestsTo(({ taskType }) => taskType === READING)).toHaveLength(8)
  expect(studio.pageErrors).toEqual([])
})

test('after a crash the run opens as it was edited, and its job is finished from its panel', async () => {
  const studio = await openWithNovels({ 灯船: chapters(1, 24) })
  const { cloud } = studio
  const asked = () => cloud.requestsTo(({ taskType }) => taskType === INTEGRATION).length
  await openAdaptation(studio)
  await begin(studio.page)
  await field(studio.page, '阶段标题').first().fill('上船')
  cloud.queueReply(INTEGRATION, { stall: 'headers' })
  await press(studio.page, '确认阶段，拆出剧情卡')
  await cloud.waitForRequest(({ taskType }) => taskType === INTEGRATION, 2)
  await studio.killHost()

  await studio.start()
  const { page } = studio
  await openAdaptation(studio)
  await stepIs(page, '剧情卡', '失败，可恢复')
  await step(page, '阶段与基调').click()
  expect(await field(page, '阶段标题').first().inputValue()).toBe('上船')
  await button(page, '查看后台任务').click()
  await pressInTask(page, '继续')
  await pressInTask(page, '查看失败项')
  await pressInTask(page, '重试')
  await page.locator('.n-dialog').getByRole('button', { name: '新建一次尝试' }).click()
  await stepIs(page, '剧情卡', '待确认')
  const { plotCards } = await storedRun(studio)
  expect(plotCards.length).toBeGreaterThan(0)
  expect(new Set(plotCards.map(({ id }) => id)).size).toBe(plotCards.length)
  expect(asked()).toBe(3)
  expect(studio.pageErrors).toEqual([])
})

test('texts without headings, and those that begin in the middle of a book, get as far', async () => {
  const studio = await openWithNovels({
    无题: '沈舟上了灯船。'.repeat(2000),
    续篇: chapters(101, 112),
    弃书: chapters(1, 30),
  })
  const { page, cloud } = studio
  for (const [title, workId, first, last] of [
    ['无题', 'reference-1', 1, 3],
    ['续篇', 'reference-2', 101, 112],
  ] as const) {
    await openAdaptation(studio, title)
    await begin(page)
    await press(page, '确认阶段，拆出剧情卡')
    await stepIs(page, '剧情卡', '待确认')
    const { stages, plotCards } = await storedRun(studio, workId)
    for (const list of [stages, plotCards]) {
      expect(list[0]?.sourceChapterStart).toBe(first)
      expect(list.at(-1)?.sourceChapterEnd).toBe(last)
    }
  }

  // A work that is deleted takes its job along.
  const isReading = ({ taskType }: RecordedRequest) => taskType === READING
  const asked = cloud.requestsTo(isReading).length
  await openAdaptation(studio, '弃书')
  cloud.queueReply(READING, { stall: 'headers' })
  await field(page, '主角名字').fill('沈舟')
  await press(page, '开始改编拆书')
  const reading = await cloud.waitForRequest(isReading, asked + 1)
  await button(page, '返回拆书知识库').click()
  await button(page, '删除这部作品').click()
  await button(page, '删除').click()
  expect(await reading.ended).toEqual({ closedByClient: true })
  expect(studio.pageErrors).toEqual([])
})
