import { readFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { JOB_DATABASE_NAME } from '@main/decomposition/start'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { closeDialog } from './harness/assets'
import { command, jobInput } from './harness/decomposition'
import { button, shown } from './harness/home'
import { waitUntilGone } from './harness/host-process'
import { APP_STORE } from './harness/interface'
import { card, openPanel, shows } from './harness/workbench'
import { waitUntil } from './waits'

const chapters = (count: number) =>
  Array.from({ length: count }, (_, index) =>
    aChapter({
      id: `c${index + 1}`,
      title: `第${index + 1}章：渡口`,
      content: `<p>第${index + 1}夜，林晚提着灯走上渡口。</p><p>船夫没有抬头。</p>`,
    }),
  )
const zhang = {
  id: 'zhang',
  name: '示例人物',
  description: '原稿',
  appearanceDescription: '左眉一道疤',
  tags: [{ label: '别名：老张' }],
}

const modelRequests = (studio: Studio) => studio.cloud.requestsTo('/api/desktop/writing/llm')
const readings = (studio: Studio, chapterId: string) =>
  modelRequests(studio).filter(({ prompt }) => prompt.includes(`"chapterId":"${chapterId}","title"`))
const listJobs = (studio: Studio) => command(studio, { operation: 'list', projectId: 'p1' })

async function openDialog(studio: Studio): Promise<void> {
  await openPanel(studio, '雾港来信', '道具图谱')
  await button(studio.page, '资产拆解').click()
}

async function startJob({ page }: Studio): Promise<void> {
  await button(page, '新建任务').click()
  await button(page, '开始拆解').click()
}

async function startFrom(studio: Studio, place: string): Promise<void> {
  const { page } = studio
  await button(page, '新建任务').click()
  await page.getByText('按范围', { exact: true }).click()
  await page.getByRole('textbox', { name: '起始章' }).fill(place)
  await page.getByRole('textbox', { name: '起始章' }).press('Tab')
  await button(page, '开始拆解').click()
}

/** What was read before is paid for again only when the author says so. */
async function repeatJob(studio: Studio): Promise<void> {
  await startJob(studio)
  await button(studio.page, '重新拆解').click()
}

function agentPid({ hostPid }: Studio): number {
  const children = readFileSync(`/proc/${hostPid}/task/${hostPid}/children`, 'utf8').trim().split(' ')
  const pid = children.find((child) => readFileSync(`/proc/${child}/cmdline`, 'utf8').startsWith('资产拆解'))
  if (!pid) throw new Error('The host has no agent process')
  return Number(pid)
}

test('a test job writes nothing, and a real one writes its cards beside what the author wrote', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters: chapters(3), characters: [zhang] }) })
  const { page } = studio
  await openDialog(studio)
  await page.getByRole('switch', { name: '试运行' }).click()
  await startJob(studio)
  await page.getByRole('listitem', { name: '测试人物' }).getByRole('button', { name: '拆分' }).click()
  // What was split stays so until the author comes back, be it another day.
  await studio.reload()
  await openDialog(studio)
  await shows(page, '名册确认 · 本阶段')
  await button(page, '确认名册并继续').click()
  await shown(page, '已完成交付')
  for (const number of [1, 2, 3]) await shown(page, `测试人物（候选${number}）`)
  expect(modelRequests(studio)).toEqual([])
  expect(studio.query('SELECT description FROM characters')).toEqual([{ description: '原稿' }])

  await button(page, '新建任务').click()
  await shows(page, '默认线路')
  await startJob(studio)
  await button(page, '确认名册并继续').click()
  await shown(page, '已完成交付')
  await shown(page, '《第1章：渡口》第1夜，林晚提着灯走上渡口。')
  await button(page, '新建任务').click()
  await page.getByText('新增或改动', { exact: true }).click()
  await shown(page, '没有新增或改动过的正文需要提取')
  await closeDialog(page, '资产拆解')
  await card(page, '示例道具').waitFor()
  await studio.quit()

  expect(new Set(modelRequests(studio).map(({ body }) => body.projectId))).toEqual(new Set(['p1']))
  const logged = studio.query("SELECT task, usage_json ->> 'totalTokens' > 0 AS costs FROM ai_runs")
  expect(logged).toEqual([{ task: 'asset-decomposition', costs: 1 }])
  expect(studio.query('SELECT description, appearance_description, tags_json FROM characters')).toEqual([
    {
      description: '原稿',
      appearance_description: '左眉一道疤',
      tags_json: expect.stringContaining('别名：老张'),
    },
  ])
  expect(studio.pageErrors).toEqual([])
})

test('a second job leaves what the author has written and deleted, and offers its text beside his', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters: chapters(1), characters: [zhang] }) })
  const { page } = studio
  const descriptions = () =>
    studio.query('SELECT description FROM characters').map(({ description }) => String(description))
  const props = () => studio.query('SELECT name FROM prop_items')
  await openDialog(studio)
  await startJob(studio)
  await button(page, '确认名册并继续').waitFor()
  await page.evaluate(`${APP_STORE}.updateCharacter('zhang', { description: '手改' })`)
  await button(page, '确认名册并继续').click()
  await shown(page, '已完成交付')
  expect([descriptions(), props()]).toEqual([['手改'], [{ name: '示例道具' }]])

  const offer = page.getByRole('listitem', { name: '示例人物' })
  await button(offer, '改用这次的简介').click()
  await waitUntil(() => descriptions()[0]?.includes('【身份】'))
  await offer.getByText('换下来的简介').click()
  await button(offer, '换回').click()
  await waitUntil(() => descriptions()[0] === '手改')

  await page.evaluate(`${APP_STORE}.propItems.forEach(({ id }) => ${APP_STORE}.deletePropItem(id))`)
  await repeatJob(studio)
  await shows(page, '其中 1 个在图鉴里删除过，已先忽略：示例道具')
  await button(page, '确认名册并继续').click()
  await shown(page, '已完成交付')
  expect([descriptions(), props()]).toEqual([['手改'], []])
  await repeatJob(studio)
  await button(page, '全部加回').click()
  await button(page, '确认名册并继续').click()
  await shown(page, '已完成交付')
  expect(props()).toEqual([{ name: '示例道具' }])
  expect(studio.pageErrors).toEqual([])
})

test('another team does not pay for the rest of a job before the author says so', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters: chapters(2) }) })
  const { page, cloud } = studio
  const reading = cloud.fault({ taskType: 'submit_unit', stall: 'answer' })
  await openDialog(studio)
  await startJob(studio)
  await cloud.waitForRequest(({ taskType }) => taskType === 'submit_unit')
  await closeDialog(page, '资产拆解')
  await page.getByRole('button', { name: /^团队/ }).click()
  await page.getByText(/短剧组$/).click()
  await shows(page, '“资产拆解”正在进行')
  await button(page, '仍要切换').click()
  await page.getByText('“资产拆解”：登录的账号或团队换了').waitFor()
  reading.release()
  await button(page, '资产拆解').click()
  await shows(page, '登录的账号或团队换了')
  const payers = () => new Set(modelRequests(studio).map(({ headers }) => headers['x-team-id']))
  expect(payers()).toEqual(new Set(['team-novel']))

  await button(page, '继续未完成项').click()
  await button(page, '确认名册并继续').click()
  await shown(page, '已完成交付')
  expect(payers()).toEqual(new Set(['team-novel', 'team-drama']))
})

test.runIf(process.platform === 'linux')(
  'a job outlives its process and its host, and goes with its project',
  async () => {
    const studio = await openStudio({ workspace: aPayload({ chapters: chapters(2) }) })
    const { cloud } = studio
    const readFirst = { kind: 'reading-batch', data: { chunkId: 'chunk:1', cards: [{ chapterId: 'c1' }] } }
    const unitRequests = () => modelRequests(studio).filter(({ taskType }) => taskType === 'submit_unit').length
    cloud.queueReply(
      'submit_unit',
      { toolCalls: [{ name: 'submit_unit', arguments: readFirst }] },
      { stall: 'body' },
      { stall: 'body' },
    )
    await openDialog(studio)
    await startJob(studio)
    await waitUntil(() => unitRequests() === 2)
    await shown(studio.page, '写入回执中…')
    process.kill(agentPid(studio), 'SIGKILL')
    await waitUntil(() => unitRequests() === 3)

    const [model] = await command(studio, { operation: 'models' })
    const create = (limits = {}) =>
      command(studio, { operation: 'create', input: jobInput(['正文'], { ...model!, ...limits }) })
    await expect(create()).rejects.toThrow('该项目已有未完成的资产拆解任务，请先继续或删除')
    const orphan = agentPid(studio)
    await studio.killHost()
    await waitUntilGone(orphan)

    await studio.start()
    await openDialog(studio)
    await shown(studio.page, '已中断，可以继续')
    await button(studio.page, '继续未完成项').click()
    await button(studio.page, '确认名册并继续').click()
    await shown(studio.page, '已完成交付')
    // Twice in the one conversation that saved it.
    expect([readings(studio, 'c1').length, readings(studio, 'c2').length]).toEqual([2, 4])
    expect(studio.query('SELECT name FROM characters')).toEqual([{ name: '示例人物' }])
    await expect(create({ contextWindow: 24_000, maxOutputTokens: 16_000 })).rejects.toThrow(
      '模型窗口不足以容纳拆解方案。',
    )

    cloud.fault({ taskType: 'spawn_subagent', status: 402, body: { error: '余额不足' } })
    await repeatJob(studio)
    await shows(studio.page, '请检查模型线路、登录状态和可用额度，处理后继续未完成项。')
    cloud.queueReply('submit_unit', { stall: 'body' }, { stall: 'body' })
    const asked = unitRequests()
    await button(studio.page, '继续未完成项').click()
    await waitUntil(() => unitRequests() === asked + 1)
    await button(studio.page, '暂停').click()
    await shows(studio.page, '已暂停')
    await button(studio.page, '继续未完成项').click()
    await waitUntil(() => unitRequests() === asked + 2)

    const working = agentPid(studio)
    const sent = modelRequests(studio).length
    await closeDialog(studio.page, '资产拆解')
    await button(studio.page, '返回我的作品').click()
    await card(studio.page, '雾港来信').hover()
    await button(studio.page, '项目菜单').click()
    await studio.page.getByText('删除项目', { exact: true }).click()
    await button(studio.page, '确认删除').click()
    await card(studio.page, '雾港来信').waitFor({ state: 'detached' })
    await waitUntilGone(working)
    await waitUntil(async () => (await listJobs(studio)).length === 0)
    await studio.quit()
    expect(modelRequests(studio)).toHaveLength(sent)
    expect((await readFile(join(studio.userDataDir, 'data', JOB_DATABASE_NAME))).includes('林晚')).toBe(false)
  },
)

test('later chapters keep their numbers, and once the earlier ones are read, an asset is first seen there', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters: chapters(12) }) })
  const { page } = studio
  await openDialog(studio)
  await startFrom(studio, '7')
  const item = page.getByRole('listitem', { name: '示例道具' })
  await item.getByText(/查看 \d+ 处来源/).click()
  await item.getByText('第 7 章').waitFor()
  await button(page, '确认名册并继续').click()
  await shown(page, '已完成交付')
  await startFrom(studio, '1')
  await button(page, '重新拆解').click()
  await button(page, '确认名册并继续').click()
  await shown(page, '已完成交付')
  expect(studio.query('SELECT first_seen_title AS first FROM prop_items')).toEqual([{ first: '第1章：渡口' }])
})
