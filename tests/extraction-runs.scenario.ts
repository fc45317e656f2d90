import type { AssetExtractionType } from '@shared/extraction/types'
import type { AssetExtractionCommand, AssetExtractionView, ExtractionChapter } from '@shared/extraction/view'
import { aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'

const PROPS = 'fulltext-prop-extract'
const SHORT = [
  { id: 'c1', title: '渡口', text: '雨停的时候，林晚上了船。' },
  { id: 'c2', title: '空宅', text: '她用铜钥匙开了门。' },
]
/** One chunk each. */
const LONG = ['青铜罗盘', '鎏金怀表', '羊皮海图'].map((name, at) => ({
  id: `c${at + 1}`,
  title: `第${at + 1}章`,
  text: `${name}还在。\n${'江水很急。'.repeat(800)}`,
}))

const asked = ({ cloud }: Studio) => cloud.requestsTo(({ taskType }) => taskType.startsWith('fulltext-'))

/** A run of the first project, driven through its channel. */
function runOf(studio: Studio, assetType: AssetExtractionType) {
  const key = { projectId: 'p1', assetType }
  async function send(command: AssetExtractionCommand) {
    const loaded = await studio.call('loadWorkspaceWithBodies', undefined)
    return studio.call('assetExtraction', { command, settings: loaded.success ? loaded.payload.appSettings : {} })
  }
  async function view() {
    const answer = await studio.call('assetExtraction', { command: { operation: 'get', ...key } })
    if (!answer.success) throw new Error(answer.error)
    return answer.result!
  }
  return {
    view,
    start: (chapters: ExtractionChapter[]) =>
      send({ operation: 'start', input: { ...key, mode: 'full', chapters, context: {} } }),
    resume: (chapters: ExtractionChapter[]) => send({ operation: 'resume', ...key, chapters }),
    pause: () => send({ operation: 'pause', ...key }),
    acknowledge: ({ id, revision }: AssetExtractionView) =>
      send({ operation: 'acknowledge', ...key, runId: id, revision }),
    async stopped() {
      await expect.poll(async () => (await view()).status).not.toBe('running')
      return view()
    },
  }
}

test('runs end in candidates with proof; failures are retried, or pause the run', async () => {
  const studio = await openStudio({ workspace: aPayload() })
  const { cloud, page } = studio
  await page.evaluate('void plotVane.onAssetExtractionProgress((view) => (window.told ??= []).push(view.description))')

  const characters = runOf(studio, 'characters')
  const evidence = [{ chapterTitle: '渡口', snippet: SHORT[0]!.text }]
  cloud.fault({ taskType: 'fulltext-character-extract', status: 503, headers: { 'retry-after': '0' } })
  await characters.start(SHORT)
  const found = await characters.stopped()
  expect(found).toMatchObject({
    status: 'completed',
    payload: { characters: [{ name: '示例人物', evidence }], appearances: [{ evidence }] },
  })
  expect(await page.evaluate('told')).toContain('扫描 1/1 · 人物/场景名册 · 第 1/2 次自动重试')
  expect(await characters.acknowledge({ ...found, revision: found.revision - 1 })).toMatchObject({
    error: '提取结果已变化，请刷新审核结果',
  })
  expect(await characters.acknowledge(found)).toMatchObject({ result: { reviewPending: false } })

  const scenes = runOf(studio, 'scenes')
  const before = asked(studio).length
  cloud.fault({ taskType: 'fulltext-scene-extract', status: 402, body: { error: '余额不足' } })
  await scenes.start(SHORT)
  expect(await scenes.stopped()).toMatchObject({ status: 'paused', error: expect.stringContaining('余额不足') })
  expect(asked(studio)).toHaveLength(before + 1)
  await scenes.start(SHORT)
  expect((await scenes.stopped()).payload).toMatchObject({
    scenes: [{ name: '示例场景', familyName: '示例地点', evidence }],
    sceneFamilies: [{ name: '示例地点' }],
  })

  const props = runOf(studio, 'props')
  cloud.queueReply(PROPS, '道具：铜钥匙\n描述：打开空宅\n道具：玉玺\n描述：传国', '道具：玉玺\n描述：传国')
  await props.start(SHORT)
  expect(await props.stopped()).toMatchObject({
    error:
      '1 个正文分片的道具校验未通过，已保留有效候选；可先审核，或继续任务重试。分片 1：道具“玉玺”未在当前正文找到原名',
    payload: { props: [{ name: '铜钥匙', evidence: [{ chapterTitle: '空宅', snippet: SHORT[1]!.text }] }] },
    processedChapters: [],
  })
  expect(await page.evaluate('told')).toContain('扫描 1/1 · 初次提取')
})

test('a run goes on after a crash, a quit and an edit that was undone, and ends with its project', async () => {
  const studio = await openStudio({ workspace: aPayload() })
  const { cloud } = studio
  const run = runOf(studio, 'props')
  const untilAsked = (count: number) => expect.poll(() => asked(studio)).toHaveLength(count)
  const silence = { stall: 'answer' } as const

  cloud.queueReply(PROPS, {}, silence, silence, silence, {}, silence)
  await run.start(LONG)
  await untilAsked(2)
  expect(await run.start(LONG)).toMatchObject({ error: '该项目的同类提取正在运行' })
  await studio.killHost()
  await studio.start()
  expect(await run.view()).toMatchObject({
    status: 'paused',
    description: '应用已重开，可继续未完成的提取',
    success: 1,
  })

  await run.resume(LONG)
  await untilAsked(3)
  await studio.restart()
  expect(await run.view()).toMatchObject({ status: 'paused', description: '提取已暂停' })

  await run.resume(LONG)
  await untilAsked(4)
  await run.pause()
  expect(await asked(studio)[3]!.ended).toEqual({ closedByClient: true })
  expect(await run.resume(LONG.with(2, { ...LONG[2]!, text: '改过了。' }))).toMatchObject({
    error: '正文版本或章节顺序已变化，请保留旧结果审核，并新建全文或增量提取',
  })
  await run.resume(LONG)
  await untilAsked(6)
  expect((await run.view()).payload.props).toMatchObject([{ name: '青铜罗盘' }, { name: '鎏金怀表' }])
  expect(asked(studio).filter(({ prompt }) => prompt.includes('【章节】第1章'))).toHaveLength(1)

  expect(await studio.call('deleteLocalProject', { projectId: 'p1' })).toMatchObject({ success: true })
  expect(await asked(studio)[5]!.ended).toEqual({ closedByClient: true })
  expect(await run.resume(LONG)).toMatchObject({ error: '未找到可恢复的提取任务' })
  expect(studio.query('SELECT id FROM asset_extraction_runs')).toEqual([])
  expect(asked(studio)).toHaveLength(6)
})
