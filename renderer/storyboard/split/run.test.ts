import { asDirectorScriptRun, directorScriptTaskKey } from '@renderer/store/director-script-runs'
import { activeScriptSplitRuns } from '@renderer/store/split-runs'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { ScriptSplitTaskContext } from '@shared/ai/tasks/storyboard'
import type { AiStreamEventBody, AiTaskPayload } from '@shared/ai/types'
import { isOfText, markIn, sourceFieldsOf } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { hashStoryboardCheckText } from '@shared/storyboard/check-text'
import { findFineStoryboardCheckpoint } from '@shared/storyboard/fine-checkpoint'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { findRenewal, reportOnScript } from '@shared/storyboard/script-changes'
import { STORYBOARD_CHECK_DIMENSIONS } from '@shared/storyboard/types'
import { isIncompleteScriptSplitDocument } from '@shared/storyboard/unfinished'
import { compileScriptSplitProductionDocument } from '@shared/storyboard/units/compile'
import { productionInput } from '@shared/storyboard/units/document-input'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { aCheckedStoryboard, aSegment } from '@tests/harness/storyboard'
import { waitFor } from '@tests/waits'
import { expect, test } from 'vitest'
import { runScriptSplitBatch, type ScriptSplitBatchChoices } from '../batch'
import { setChosenImages } from '../chosen-images'
import type { ScriptSplitRunOptions } from '../run-options'
import { activeSoftCheckRuns } from '../soft-check-runs'
import { isRetryableScriptSplitPhaseError } from './retry-rules'
import { runScriptSplit } from './run'

type Reply = string | (() => string | Promise<string>) | { broken: string; error?: string } | { waits: string }

const MODEL = 'gpt-5.4'
const AUTO = 'director-storyboard-short-drama'
const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => from + index)
const two = (number: number) => String(number).padStart(2, '0')

/** A short drama of two episodes, and a model that gives these replies in turn. */
async function startDrama(...replies: Reply[]) {
  const library = libraryOf(2)
  const [project] = library.projects
  const requests: (AiTaskPayload & { context: ScriptSplitTaskContext })[] = []
  const started = await startStore(
    { ...library, projects: [{ ...project!, projectKind: 'short-drama' }] },
    {
      async startAiAgentStream(payload) {
        const streamId = `s${requests.push(payload as (typeof requests)[number])}`
        const next = replies.shift() ?? { broken: '', error: '没有更多回答' }
        const reply = typeof next === 'function' ? await next() : next
        const meta = normalizeAiRun({ id: `run-${streamId}`, model: MODEL })
        const send = (event: AiStreamEventBody) => bridge.emit('onAiStreamEvent', { streamId, ...event })
        const chunk = (delta: string) => send({ type: 'chunk', delta, charCount: delta.length })
        if (typeof reply === 'string') send({ type: 'done', content: reply, meta })
        else if ('waits' in reply) chunk(reply.waits)
        else {
          chunk(reply.broken)
          send({ type: 'error', error: reply.error ?? '连接中断', content: reply.broken, meta })
        }
        return { success: true, result: { streamId } }
      },
      stopAiStream: async () => ({ success: true, result: { settled: true, alreadySettled: false } }),
    },
  )
  const { bridge, store } = started
  const messages: string[] = []
  const say = (text: unknown) => messages.push(String(text)) as never

  async function split(skillId: string, options: ScriptSplitRunOptions = {}, id = 'p1-c1', version = '1.16.0') {
    const skill = { id: skillId, name: '分镜', version, scope: 'cloud' } as const
    const message = { info: say, success: say, warning: say, error: say }
    const document = await runScriptSplit({ id }, skill, MODEL, { ...options, message } as never)
    return document && textOf(document)
  }

  const textOf = ({ content }: ChapterParallelDocument) => getScriptSplitTextFromEditorContent(content)
  const texts = () => store.chapterParallelDocuments.map(textOf)
  return { ...started, requests, messages, split, texts }
}

test('a refusal is no storyboard and replaces none, and what its author has made of it outlasts the next run', async () => {
  const storyboard = '## 视频编号 01｜雨夜\n\n总时长：30秒\n\n林晚上船。'
  const refusal = '抱歉，我只能写到这里。'
  const drama = await startDrama(refusal, storyboard, refusal)
  const options = { storyboardAutoSoftCheckEnabled: false }
  expect(await drama.split(AUTO, options)).toBeNull()
  expect(drama.messages.at(-1)).toMatch(/^AI 的回答里没有分镜；已收到的 11 字已保存到/)
  const [copy] = drama.store.chapterParallelDocuments
  drama.store.updateChapterParallelDocument(copy!.id, { content: copy!.content.replace(refusal, '我补写的镜头') })

  const text = await drama.split(AUTO, options)
  await drama.split(AUTO, options)
  expect(drama.messages.at(-1)).toMatch(/^AI 的回答里没有分镜，原来的拆分稿保持不变；/)
  const kept = [expect.stringContaining('我补写的镜头'), text, expect.stringContaining(refusal)]
  expect(drama.texts()).toEqual(kept)
})

test('no storyboard is ordered from a text that is just giving way to its director script', async () => {
  const drama = await startDrama()
  expect(await asDirectorScriptRun(directorScriptTaskKey('p1', 'p1-c1'), () => drama.split(AUTO))).toBeNull()
  expect([drama.messages, drama.requests]).toEqual([['本集正在转化为导演剧本，请等它完成后再拆分。'], []])
})

test('storyboards that are finished while another work is open are checked there and then, once', async () => {
  const storyboard = '## 视频编号 01｜雨夜\n\n总时长：30秒\n\n林晚上船。'
  const review = JSON.stringify({ checks: [], issues: [] })
  const drama = await startDrama(storyboard, review, storyboard, review, { waits: '' })
  const { store, requests } = drama
  const projectId = store.selectedProjectId
  const project = store.currentProject
  const states = () => store.getProjectWorkspace(projectId).chapterParallelDocuments.map((d) => d.storyboardSoftCheck)
  store.selectedProjectId = ''
  for (const [at, id] of ['p1-c1', 'p1-c2'].entries()) {
    await drama.split(AUTO, { project }, id)
    await waitFor(() => expect(states()[at]?.reviewerRunIds).toHaveLength(1))
  }
  store.selectedProjectId = projectId
  await waitFor(() => expect(store.runningAiTasks).toEqual([]))
  expect(requests).toHaveLength(4)

  await drama.split(AUTO, { softCheckDocument: store.chapterParallelDocuments[0]! })
  await waitFor(() => expect(requests).toHaveLength(5))
  for (const run of activeSoftCheckRuns.values()) run.cancel()
  await waitFor(() => expect(store.runningAiTasks).toEqual([]))
  expect(store.recentAiTasks[0]).toMatchObject({ label: '软校验 · 第1集：开篇', stage: 'canceled' })
})

test('what a check has found is kept beside a storyboard that was corrected meanwhile, as of the older text', async () => {
  const evidence = [{ shotId: '01-01', quote: '灯光从左侧照来' }]
  const checks = STORYBOARD_CHECK_DIMENSIONS.map((id) => ({ id, status: 'checked', summary: '已核对', evidence }))
  const drama = await startDrama(() => {
    const [held] = drama.store.chapterParallelDocuments
    drama.store.updateChapterParallelDocument(held!.id, { content: `${held!.content}<p>灯光再暗一点。</p>` })
    return JSON.stringify({ checks, issues: [] })
  })
  const { store, requests, messages } = drama
  const episode = await store.readChapterWithBody('p1-c1')
  store.upsertChapterParallelDocument('p1', aCheckedStoryboard(episode!.content, 2, { chapterId: 'p1-c1' }))
  await drama.split(AUTO, { softCheckDocument: store.chapterParallelDocuments[0]! })
  await waitFor(() => expect(messages).toHaveLength(1))
  const [held] = store.chapterParallelDocuments
  expect(drama.texts()).toEqual([expect.stringMatching(/灯光再暗一点。$/)])
  expect(held!.storyboardSoftCheck).toMatchObject({ status: 'completed', reviewerRunIds: ['run-s1'] })
  expect(held!.storyboardSoftCheck!.outputHash).not.toBe(hashStoryboardCheckText(drama.texts()[0]!))
  expect(requests).toHaveLength(1)
})

test('what the author corrects while a batch is still at other episodes lives on beside the new storyboard', async () => {
  const storyboard = '## 视频编号 01｜雨夜\n\n总时长：30秒\n\n林晚上船。'
  const drama = await startDrama(...Array(4).fill(storyboard))
  const { store } = drama
  const choices = { storyboardAutoSoftCheckEnabled: false }
  for (const id of ['p1-c1', 'p1-c2']) await drama.split(AUTO, choices, id)
  const message = { success() {}, warning() {}, error() {} } as never
  const skill = { id: AUTO, name: '分镜', version: '1.16.0', scope: 'cloud' } as const
  const batch = runScriptSplitBatch(store, message, { ...choices, chapters: store.chapters, skill, modelKey: MODEL })
  const second = store.chapterParallelDocuments.find(({ chapterId }) => chapterId === 'p1-c2')!
  store.updateChapterParallelDocument(second.id, { content: '<p>我改过的镜头</p>' })
  expect(await batch).toMatchObject({ success: 2 })
  expect(store.chapterParallelDocuments.map(({ chapterId, title }) => [chapterId, title])).toEqual([
    ['p1-c1', '拆分稿 · 分镜'],
    ['p1-c2', '拆分稿 · 分镜'],
    ['p1-c2', '拆分稿 · 分镜（冲突副本）'],
  ])
  expect(drama.texts()[2]).toBe('我改过的镜头')
})

test('a batch passes over an episode that was made by itself meanwhile, unless its script has changed since', async () => {
  const storyboard = '## 视频编号 01｜雨夜\n\n总时长：30秒\n\n林晚上船。'
  const choices = { storyboardAutoSoftCheckEnabled: false }
  const message = { success() {}, warning() {}, error() {} } as never
  const skill = { id: AUTO, name: '分镜', version: '1.16.0', scope: 'cloud' } as const
  const makeSecond = (newScript?: string) => async () => {
    await drama.split(AUTO, choices, 'p1-c2')
    if (newScript) drama.store.updateChapter('p1-c2', { content: newScript })
    return storyboard
  }
  const drama = await startDrama(makeSecond(), storyboard, makeSecond('<p>新剧本</p>'), storyboard, storyboard)
  const { store } = drama
  const runBatch = () =>
    runScriptSplitBatch(store, message, { ...choices, chapters: store.chapters, skill, modelKey: MODEL })
  expect(await runBatch()).toMatchObject({ success: 1, skipped: 1 })
  expect(await runBatch()).toMatchObject({ success: 2, skipped: 0 })
})

test('a second batch pays only for the episodes whose script, settings or wish are others now', async () => {
  const storyboard = '## 视频编号 01｜雨夜\n\n总时长：30秒\n\n林晚上船。'
  const drama = await startDrama(...Array(8).fill(storyboard), '抱歉，我只能写到这里。', storyboard)
  const { store } = drama
  const message = { success() {}, warning() {}, error() {} } as never
  const skill = { id: AUTO, name: '分镜', version: '1.16.0', scope: 'cloud' } as const
  const runBatch = async (choices: ScriptSplitBatchChoices = {}) => {
    const order = { storyboardAutoSoftCheckEnabled: false, skipsMade: true, ...choices }
    const batch = runScriptSplitBatch(store, message, { ...order, chapters: store.chapters, skill, modelKey: MODEL })
    return (await batch).success
  }
  expect([await runBatch(), await runBatch()]).toEqual([2, 0])
  store.updateChapter('p1-c2', { content: '<p>新剧本</p>' })
  expect(await runBatch()).toBe(1)
  expect(await runBatch({ userPrompt: '结尾停在电话上' })).toBe(2)
  const storyboardOptions = normalizeStoryboardOptions({ scriptSplitStoryboardSegmentCount: 6 })
  expect(await runBatch({ userPrompt: '结尾停在电话上', storyboardOptions })).toBe(2)
  // One of them is refused, and its old storyboard is not what the author wants.
  expect(await runBatch({ userPrompt: '结尾停在电话上', storyboardOptions, skipsMade: false })).toBe(1)
  expect(await runBatch({ userPrompt: '结尾停在电话上', storyboardOptions })).toBe(1)
  expect(await runBatch({ userPrompt: '结尾停在电话上', storyboardOptions })).toBe(0)
})

test('a batch that ends while another work is open says of which work it was', async () => {
  const drama = await startDrama(() => {
    drama.store.selectedProjectId = ''
    return '## 视频编号 01｜雨夜\n\n总时长：30秒\n\n林晚上船。'
  })
  const { store } = drama
  const told: string[] = []
  const message = { success: (text: string) => told.push(text), warning() {}, error() {} } as never
  const skill = { id: AUTO, name: '分镜', version: '1.16.0', scope: 'cloud' } as const
  const { title } = store.currentProject!
  await runScriptSplitBatch(store, message, { chapters: store.chapters.slice(0, 1), skill, modelKey: MODEL })
  expect(told).toEqual([`《${title}》批量拆分完成：成功 1 集。`])
})

test('what is corrected in another window while the storyboard is made anew lives on beside it', async () => {
  const storyboard = '## 视频编号 01｜雨夜\n\n总时长：30秒\n\n林晚上船。'
  const correct = () => {
    const [held] = drama.store.chapterParallelDocuments
    drama.store.updateChapterParallelDocument(held!.id, { content: '<p>我改过的镜头</p>' })
    return storyboard
  }
  const drama = await startDrama(storyboard, correct, storyboard)
  for (const _ of '123') await drama.split(AUTO, { storyboardAutoSoftCheckEnabled: false })
  expect(drama.texts()).toEqual([expect.stringContaining('林晚上船'), '我改过的镜头'])
})

test('the storyboard of a candidate screenplay is as new as the text that the candidate was written from', async () => {
  const drama = await startDrama('## 视频编号 01｜雨夜\n\n总时长：30秒\n\n林晚上船。')
  const { store } = drama
  await drama.split(AUTO, { sourceTextOverride: '候选剧本', storyboardAutoSoftCheckEnabled: false })
  expect(drama.requests[0]?.context.chapterContentSnapshot).toBe('候选剧本')
  const { content = '' } = (await store.readChapterWithBody('p1-c1')) ?? {}
  const isOf = (text: string) =>
    isOfText(markIn(store.chapterParallelDocuments[0]!), getPlainTextFromEditorContent(text))
  expect([content, `${content}改过`].map(isOf)).toEqual([true, false])
})

test('a storyboard that its author has corrected lives on beside the one for the new script, once', async () => {
  const storyboard = '## 视频编号 01｜雨夜\n\n总时长：30秒\n\n林晚上船。'
  const drama = await startDrama(storyboard, storyboard, storyboard)
  const remake = () => drama.split(AUTO, { storyboardAutoSoftCheckEnabled: false })
  await remake()
  drama.store.updateChapterParallelDocument(drama.store.chapterParallelDocuments[0]!.id, {
    content: '<p>我改过的镜头</p>',
  })
  for (const _ of '12') await remake()
  expect(drama.texts()).toEqual([expect.stringContaining('林晚上船'), '我改过的镜头'])
})

test('repairs take the picture of a segment along, and leave what the author wrote between them', async () => {
  const review = '{"checks":[],"issues":[]}'
  const drama = await startDrama(aSegment(2, '（慢）'), aSegment(2, '（更慢）'), review, aSegment(2, '（快）'))
  const { store, messages } = drama
  const episode = await store.readChapterWithBody('p1-c1')
  const place = { chapterId: 'p1-c1', sourceChapterContentHash: 'hash' }
  const made = aCheckedStoryboard(episode!.content, 2, place)
  const content = made.content.replace('人物：林晚', '人物：<u>林晚</u>')
  store.upsertChapterParallelDocument('p1', { ...made, content })
  const storyboard = () => store.chapterParallelDocuments[0]!
  const secondSegment = () => compileScriptSplitProductionDocument(productionInput(storyboard())).units[1]?.rawBlock
  const choice = { assetKey: 'character:lin', imagePath: 'night.png', documentId: storyboard().id }
  const imageOverrides = [{ ...choice, segmentText: secondSegment() }]
  const overrides = normalizeChapterAssetAssociationOverrides({ imageOverrides })
  store.updateChapterAssetAssociationOverrides('p1-c1', overrides)
  async function check(options: ScriptSplitRunOptions = {}) {
    messages.length = 0
    await drama.split(AUTO, { softCheckDocument: storyboard(), ...options })
    await waitFor(() => expect(messages).toHaveLength(1))
  }

  await check({ repairSegmentVideo: 2 })
  await check({ repairSegmentVideo: 2 })
  expect(drama.texts()).toEqual([expect.stringContaining('（更慢）')])
  const choices = () => store.chapters[0]!.assetAssociationOverrides.imageOverrides
  expect(choices()).toContainEqual({ ...choice, segmentText: secondSegment() })
  expect(storyboard().content).toContain('<u>林晚</u>')
  // The next split leaves a copy of what was paid for.
  expect(storyboard().isEdited).toBe(true)

  const edited = storyboard().content.replace('（更慢）', '（扶着门框）')
  store.updateChapterParallelDocument(storyboard().id, { content: edited })
  await check()
  await check({ repairSegmentVideo: 2 })
  expect(drama.texts()).toEqual([expect.stringContaining('（快）'), expect.stringContaining('（扶着门框）')])
  expect(choices()).toContainEqual({ ...choice, segmentText: secondSegment() })
  // What he wrote lives on with its picture.
  const copied = { ...choice, documentId: store.chapterParallelDocuments[1]!.id }
  expect(choices()).toContainEqual({ ...copied, segmentText: expect.stringContaining('（更慢）') })
})

test('of a script that has changed in one speech, one segment is made anew, and nobody buys the others again', async () => {
  const script = '1-1 仓库 夜 内\n林晚：谁在里面？\n1-2 码头 夜 外\n林晚：站住！'
  const [now, later] = ['把箱子还给我！', '算了。'].map((speech) => script.replace('站住！', speech)) as [
    string,
    string,
  ]
  const evidence = [{ shotId: '01-01', quote: '灯光从左侧照来' }]
  const checks = STORYBOARD_CHECK_DIMENSIONS.map((id) => ({ id, status: 'checked', summary: '已核对', evidence }))
  const review = JSON.stringify({ checks, issues: [] })
  const drama = await startDrama(aSegment(2, '，喊道：“把箱子还给我！”'), review)
  const { store, messages, requests } = drama
  const made = aCheckedStoryboard(script, 2, { chapterId: 'p1-c1', modelKey: MODEL, ...sourceFieldsOf(script) })
  const content = made.content
    .replace('推开第1扇铁门', '推开第1扇铁门，问道：“谁在里面？”')
    .replace('推开第2扇铁门', '推开第2扇铁门，喊道：“站住！”')
  store.upsertChapterParallelDocument('p1', { ...made, content })
  const storyboard = () => store.chapterParallelDocuments[0]!
  store.updateChapter('p1-c1', { content: now })
  const changed = { id: 'script-change-02', shotIds: ['02'], sourceQuote: expect.stringContaining('还给我') }
  expect(reportOnScript(storyboard(), now, [])?.issues).toMatchObject([changed])

  await drama.split(AUTO, { softCheckDocument: storyboard(), repairSegmentVideo: 2 })
  await waitFor(() => expect(messages).toHaveLength(1))
  expect(requests[0]?.context.scriptSplitSegmentRepairTarget?.segmentIssues).toMatchObject([changed])
  expect(drama.texts()).toEqual([expect.stringMatching(/谁在里面.*还给我/s)])
  const isOf = (text: string) => isOfText(markIn(storyboard()), text)
  expect([now, later].map(isOf)).toEqual([true, false])

  // What a check finds right against the script is of it, too.
  store.updateChapter('p1-c1', { content: later })
  await drama.split(AUTO, { softCheckDocument: storyboard() })
  await waitFor(() => expect(messages).toHaveLength(2))
  expect([now, later].map(isOf)).toEqual([false, true])
})

test('a batch pays for the changed segments alone; until the last one the storyboard is neither of the old script nor of the new', async () => {
  const speeches = ['谁在里面？', '站住！', '开灯！']
  const scriptOf = (spoken: string[]) =>
    spoken.map((text, at) => `1-${at + 1} 仓库${at} 夜 内\n林晚：${text}`).join('\n')
  const [script, now] = [scriptOf(speeches), scriptOf(['谁在里面？', '把箱子还给我！', '算了。'])]
  const states: unknown[] = []
  const noteState = () => {
    const [made] = drama.store.getProjectWorkspace('p1').chapterParallelDocuments
    states.push([script, now].map((text) => [isOfText(markIn(made!), text), findRenewal(made!, text, [])]))
  }
  const drama = await startDrama(aSegment(2, '，喊道：“把箱子还给我！”'), () => {
    noteState()
    // Its author looks at another work.
    drama.store.selectedProjectId = ''
    return aSegment(3, '，说：“算了。”')
  })
  const { store, requests } = drama
  const place = { chapterId: 'p1-c1', modelKey: MODEL, skillVersion: '1.16.0', ...sourceFieldsOf(script) }
  const made = aCheckedStoryboard(script, 3, place)
  const content = speeches.reduce(
    (text, speech, at) => text.replace(`推开第${at + 1}扇铁门`, `$&，说：“${speech}”`),
    made.content,
  )
  store.upsertChapterParallelDocument('p1', { ...made, content })
  store.updateChapter('p1-c1', { content: now })
  const message = { success() {}, warning() {}, error() {} } as never
  const skill = { id: AUTO, name: '分镜', version: '1.16.0', scope: 'cloud' } as const
  const { storyboardOptions } = made
  const order = { chapters: store.chapters.slice(0, 1), skill, modelKey: MODEL, storyboardOptions, skipsMade: true }
  expect(await runScriptSplitBatch(store, message, order)).toMatchObject({ success: 1, failed: 0 })
  noteState()
  expect(requests.map(({ context }) => context.scriptSplitSegmentRepairTarget?.videoNumber)).toEqual([2, 3])
  expect(states).toEqual([
    [
      [false, [2]],
      [false, [3]],
    ],
    [
      [false, [2, 3]],
      [true, []],
    ],
  ])
  store.selectedProjectId = 'p1'
  expect(await runScriptSplitBatch(store, message, order)).toMatchObject({ skipped: 1 })
})

const units = (from: number, to: number) =>
  range(from, to)
    .map((unit) => `## B${two(unit)}${unit % 2 ? ' — ' : '｜'}段落\n\n画面`)
    .join('\n\n')
const index = (count: number) =>
  `## B段索引\n\n${range(1, count)
    .map((unit) => `- B${two(unit)}：段落`)
    .join('\n')}`
const marker = (status: string) => `<!-- VQ_FINE_STORYBOARD status=${status} -->`
const firstOfTwelve = `${index(12)}\n\n${units(1, 4)}\n\n${marker('continue next=B05 total=12')}`

test('a fine storyboard is asked for batch by batch, and a fragment never replaces a finished one', async () => {
  const drama = await startDrama(
    firstOfTwelve,
    `${units(5, 8)}\n${marker('continue next=B09 total=12')}`,
    `${units(9, 12)}\n${marker('complete')}`,
    firstOfTwelve,
    units(6, 9),
    units(6, 9),
    `${units(5, 12)}\n${marker('complete')}`,
  )
  const text = await drama.split('fine-storyboard-v1')
  expect(drama.messages.at(-1)).toBe('精细分镜稿已生成（自动完成 3 批）')
  expect(text).toContain('状态：待人工连续验收')
  expect(text).not.toContain('生成中')
  expect(drama.requests[2]?.context).toMatchObject({
    scriptSplitPhase: 'fine-storyboard-continuation',
    scriptSplitFineStoryboardNextUnit: 9,
    scriptSplitCompletedUnitIds: range(1, 8).map((unit) => `B${two(unit)}`),
  })

  const [finished] = drama.store.chapterParallelDocuments
  await drama.split('fine-storyboard-v1', { userPrompt: '不写梦境'.padEnd(4000, '。') })
  const kept = '已收到的 62 字已保存到“拆分稿 · 分镜 · 未完成”，本次不自动重新计费生成。'
  expect(drama.messages.at(-1)).toBe(`精细分镜续批应从 B05 开始，实际从 B06 开始；${kept}`)
  const [held, checkpoint, copy] = drama.store.chapterParallelDocuments
  expect(held).toEqual(finished)
  expect([checkpoint, copy].map((document) => isIncompleteScriptSplitDocument(document!.content))).toEqual([true, true])

  const userContinuationPrompt = '继续精细分镜'
  await drama.split('fine-storyboard-v1', { resumeFineStoryboardDocument: checkpoint, userContinuationPrompt })
  expect(drama.requests.at(-1)?.context).toMatchObject({
    scriptSplitFineStoryboardNextUnit: 5,
    scriptSplitUserPrompt: expect.stringMatching(/^不写梦境。+\n\n继续精细分镜$/),
  })
  expect(drama.messages.at(-1)).toBe('精细分镜稿已更新（自动完成 2 批）')
  expect(drama.store.chapterParallelDocuments.map(({ id }) => id)).toEqual([finished?.id])
})

test('a fine storyboard that its model ends short of the index can be used, and the next split goes on from there', async () => {
  const nothing = '全部 B 段已完成，没有后续。'
  const last = `${units(5, 12)}\n${marker('complete')}`
  const drama = await startDrama(`${index(12)}\n\n${units(1, 4)}\n\n${marker('complete')}`, nothing, nothing, last)
  const checkpoint = () => findFineStoryboardCheckpoint(drama.store.chapterParallelDocuments, 'p1-c1')
  for (const _ of '12') {
    expect(await drama.split('fine-storyboard-v1', { askToContinue: async () => true })).toBeNull()
    expect(drama.messages.at(-1)).toMatch(/^模型写到 B04 就结束了/)
    expect([drama.texts().length, checkpoint()]).toEqual([1, undefined])
  }
  // The skill has been updated meanwhile.
  expect(await drama.split('fine-storyboard-v1', {}, 'p1-c1', '1.17.0')).toContain('## B12')
  expect([drama.texts().length, drama.requests.length]).toEqual([1, 4])
})

test('an index that lists only the first batch ends no storyboard of which more is announced', async () => {
  const first = `${index(4)}\n\n${units(1, 4)}\n\n${marker('continue next=B05 total=8')}`
  const drama = await startDrama(first, `${units(5, 8)}\n${marker('complete')}`)
  expect(await drama.split('fine-storyboard-v1')).toContain('## B08')
})

/** The author does not want to go on from what an earlier run has left. */
const ANEW = { askToContinue: async () => false }

test('a finished fine storyboard ends the checkpoints of earlier runs, and none is continued over later work', async () => {
  const whole = `${index(4)}\n\n${units(1, 4)}\n\n${marker('complete')}`
  const broken = [firstOfTwelve, units(6, 9), units(6, 9)]
  const drama = await startDrama(whole, ...broken, whole, ...broken, `${units(5, 12)}\n${marker('complete')}`)
  const { store } = drama
  const checkpoint = () => findFineStoryboardCheckpoint(store.chapterParallelDocuments, 'p1-c1')
  await drama.split('fine-storyboard-v1', ANEW)
  await drama.split('fine-storyboard-v1', ANEW)
  expect(checkpoint()).toBeDefined()
  // The author looks at another work when the next one is finished.
  const made = drama.split('fine-storyboard-v1', ANEW)
  store.selectedProjectId = 'p2'
  await made
  const [finished, ...others] = store.getProjectWorkspace('p1').chapterParallelDocuments
  expect(others).toEqual([])

  store.selectedProjectId = 'p1'
  await drama.split('fine-storyboard-v1', ANEW)
  store.updateChapterParallelDocument(finished!.id, {
    content: '<p>我的修改</p>',
    updatedAt: '2999-01-01T00:00:00.000Z',
  })
  const resumed = checkpoint()
  await drama.split('fine-storyboard-v1', { resumeFineStoryboardDocument: resumed })
  expect(drama.texts()[0]).toBe('我的修改')
  expect(store.chapterParallelDocuments.find(({ id }) => id === resumed?.id)?.content).toContain('B12')
})

test('a second run that fails earlier than the first leaves what the first had brought, and the next goes on from there', async () => {
  const more = `${units(5, 8)}\n${marker('continue next=B09 total=12')}`
  const last = `${units(9, 12)}\n${marker('complete')}`
  const other = firstOfTwelve.replaceAll('画面', '雨景')
  const drama = await startDrama(firstOfTwelve, more, '', '', other, '', '', last)
  const unitCounts = () => drama.texts().map((text) => text.match(/^## B\d+/gm)?.length)
  for (const _ of '12') await drama.split('fine-storyboard-v1', ANEW)
  expect(unitCounts()).toEqual([8, 4])
  const resumeFineStoryboardDocument = findFineStoryboardCheckpoint(drama.store.chapterParallelDocuments, 'p1-c1')
  await drama.split('fine-storyboard-v1', { resumeFineStoryboardDocument })
  expect(unitCounts()).toEqual([12])
})

test('half a fine storyboard goes on after its script has changed, and is no older or newer than its first half', async () => {
  const drama = await startDrama(firstOfTwelve, '', '', `${units(5, 12)}\n${marker('complete')}`)
  const { store } = drama
  await drama.split('fine-storyboard-v1')
  const resumeFineStoryboardDocument = findFineStoryboardCheckpoint(store.chapterParallelDocuments, 'p1-c1')
  const isOfToday = () =>
    isOfText(markIn(store.chapterParallelDocuments[0]!), getPlainTextFromEditorContent(store.chapters[0]!.content))
  const before = store.chapters[0]!.content
  store.updateChapter('p1-c1', { content: '<p>船没有来。</p>' })
  expect(await drama.split('fine-storyboard-v1', { resumeFineStoryboardDocument })).toContain('## B12')
  expect(isOfToday()).toBe(false)
  store.updateChapter('p1-c1', { content: before })
  expect(isOfToday()).toBe(true)
})

test('what several failed runs have brought alike is kept once', async () => {
  const brokenAt = (length: number) => ({ broken: '画'.repeat(length) })
  const drama = await startDrama(firstOfTwelve, ...Array(3).fill(brokenAt(1200)), brokenAt(1300))
  const kept = () => drama.texts().map((text) => text.match(/^## B\d+/gm)?.length ?? text.match(/画/g)?.length)
  for (const _ of '123') await drama.split('fine-storyboard-v1')
  expect(kept()).toEqual([4, 1200])
  await drama.split('fine-storyboard-v1')
  expect(kept()).toEqual([4, 1300])

  const single = await startDrama(...Array(6).fill(brokenAt(1200)))
  for (const skillId of ['other-skill', AUTO]) for (const _ of '123') await single.split(skillId)
  expect(single.store.chapterParallelDocuments.map(({ skillId }) => skillId)).toEqual(['other-skill', AUTO])
})

test('a leftover into which its author is just typing is not removed', async () => {
  const drama = await startDrama(...[1200, 1300].map((length) => ({ broken: '画'.repeat(length) })))
  await drama.split('other-skill')
  const [leftover] = drama.store.chapterParallelDocuments
  let isTyping = true
  // What has been typed while the next one was saved is reported late.
  drama.store.registerEditorFlush(() => {
    if (!isTyping || drama.store.chapterParallelDocuments.length < 2) return
    isTyping = false
    drama.store.updateChapterParallelDocument(leftover!.id, { content: `${leftover!.content}<p>我写的</p>` })
  })
  await drama.split('other-skill')
  expect(drama.texts().filter((text) => text.includes('我写的'))).toHaveLength(1)
})

test('text that was paid for is kept and not asked for again; an empty answer is, once', async () => {
  const broken = '画'.repeat(1200)
  const drama = await startDrama({ broken }, '', '', { broken: '', error: '服务返回 503' }, '## 全文')
  await drama.split('other-skill')
  expect(drama.requests).toHaveLength(1)
  expect(drama.messages).toEqual([
    'Skill 执行失败（未触发自动重试）：连接中断；已收到的 1200 字已保存到“拆分稿 · 分镜 · 未完成”，本次不自动重新计费生成。',
  ])
  const [copy] = drama.store.chapterParallelDocuments
  expect(drama.host.storage.payload.workspaces.p1?.chapterParallelDocuments).toEqual([copy])
  expect(copy).toMatchObject({ title: '拆分稿 · 分镜 · 未完成', content: expect.stringContaining(broken) })
  const titleWith = (content: string) => {
    drama.store.updateChapterParallelDocument(copy!.id, { content })
    return drama.store.chapterParallelDocuments[0]?.title
  }
  expect(titleWith(`${copy!.content}<p>补一句</p>`)).toBe('拆分稿 · 分镜 · 未完成')
  // The author has repaired it, and taken the notice away.
  expect(titleWith('<p>改好了</p>')).toBe('拆分稿 · 分镜')
  drama.store.deleteChapterParallelDocument(copy!.id)

  await drama.split('other-skill')
  expect(drama.messages.slice(1)).toEqual([
    'Skill 执行首次请求失败，正在使用同一线路重试一次。',
    'Skill 执行失败（同一线路已重试一次）：Skill 执行返回正文为空',
  ])
  expect(await drama.split('other-skill')).toBe('## 全文')
  expect(drama.texts()).toEqual(['## 全文'])
  expect(activeScriptSplitRuns.size).toBe(0)
})

const row = (shot: number) => `| ${shot} | 3秒 | 近景 | 推门 | 无 |`
const segment = (video: number) => `## 视频编号 ${two(video)}\n\n场景：客厅\n${range(1, 3).map(row).join('\n')}`
const plan = `## 导演规划\n\n<!-- VQ_STORYBOARD_PLAN_JSON ${JSON.stringify({
  segments: [{ video: 1, modules: ['action-montage'] }, { video: 2 }, { video: 3 }],
})} -->`

test('a focused storyboard is planned, made batch by batch, and survives a cancel while it is made anew', async () => {
  const waits = segment(2)
  const whole = [segment(2), segment(3), '## 自检\n\n- [x] 无误'].join('\n\n')
  const drama = await startDrama('只有规划', plan, segment(1), segment(2), whole, plan, segment(1), { waits })
  const storyboardOptions = normalizeStoryboardOptions({
    scriptSplitStoryboardFocusedRoutingEnabled: true,
    scriptSplitStoryboardSegmentCount: 'unlimited',
    scriptSplitStoryboardCreative: { modules: ['action-montage'] },
  })
  const options = { storyboardOptions, storyboardAutoSoftCheckEnabled: false }
  const text = await drama.split(AUTO, options)
  expect(drama.messages).toEqual([
    '聚焦规划完成，将按模块相似度自动生成 2 批。',
    '分镜已生成，规则检查已保存（可直接查看或编辑）',
  ])
  const contexts = drama.requests.map(({ context }) => context)
  expect(contexts[1]?.scriptSplitPlanValidationFeedback).toContain('缺少逐段模块路由清单')
  expect(contexts.map(({ scriptSplitFocusedBatchScope: scope }) => scope?.videoNumbers.join())).toEqual([
    undefined,
    undefined,
    '1',
    '2,3',
    '2,3',
  ])
  expect(contexts[4]?.scriptSplitFocusedPreviousTail).toContain('场景：客厅')
  expect(text?.match(/^## .*/gm)).toEqual([
    '## 导演规划',
    ...range(1, 3).map((video) => `## 视频编号 ${two(video)}`),
    '## 自检',
  ])

  const [storyboard] = drama.store.chapterParallelDocuments
  drama.store.updateChapterParallelDocument(storyboard!.id, { content: '<p>亲手改过</p>' })
  const remade = drama.split(AUTO, options)
  const refused = drama.split(AUTO, options)
  await waitFor(() => expect(drama.requests).toHaveLength(8))
  expect(await refused).toBeNull()
  const [[taskKey, run] = []] = activeScriptSplitRuns
  expect(run?.documentId).toBe(storyboard?.id)
  drama.store.cancelAiTask(taskKey!)
  expect(await remade).toBeNull()
  expect(drama.messages.at(-1)).toContain(`剧本拆分已取消；已收到的 ${waits.length} 字已保存`)
  const [held, checkpoint] = drama.texts()
  expect(held).toBe('亲手改过')
  expect(checkpoint).toContain('已完成 1/3 段')
})

const PROMPTS = '## 视频提示词基础列表\n| 镜头1 | 5秒 | 推门 |'
const SCENES = '## 阶段B按场次出稿\n第1镜\n她推门。'

test.each([
  ['storyboard-shots', ['## 分镜图生成列表', PROMPTS], `## 分镜图生成列表\n\n${PROMPTS}`],
  ['storyboard-shots', [`## 分镜图生成列表\n\n${PROMPTS}`], `## 分镜图生成列表\n\n${PROMPTS}`],
  ['tarvik-director', ['## 阶段A总控', `好的\n\n${SCENES}`], SCENES],
])('%s delivers in two stages when it stops after the first (%#)', async (skillId, replies, text) => {
  const drama = await startDrama(...replies)
  expect(await drama.split(skillId)).toBe(text)
  expect(drama.requests).toHaveLength(replies.length)
  expect(drama.texts()).toEqual([text])
})

test('a split tells of its episode, of the one before, and of the pictures that were chosen', async () => {
  const drama = await startDrama('## 自检')
  const { store } = drama
  const temporaryImages = [{ id: 'a', path: 'a.png' }]
  store.updateChapter('p1-c2', {
    content: '<p>林晚：你来了。</p>',
    assetAssociationOverrides: normalizeChapterAssetAssociationOverrides({ temporaryImages }),
  })
  store.createCharacter({ name: '周屿', characterImages: ['3.png'] })
  const tags = [{ label: '别名：鬼医' }]
  store.createCharacter({ name: '林晚', characterImages: ['1.png', '2.png'], tags })
  const [lin, zhou] = store.characters
  setChosenImages('p1', 'p1-c2', {
    [`character:${lin?.id}`]: ['2.png', 'gone.png'],
    'temporary:a': ['a.png'],
    // Chosen while he was still in the episode.
    [`character:${zhou?.id}`]: ['3.png'],
  })

  await drama.split(AUTO, { storyboardAutoSoftCheckEnabled: false, userPrompt: ' 多给反应镜头 ' }, 'p1-c2')
  expect(drama.requests[0]?.context).toMatchObject({
    chapterContentSnapshot: '林晚：你来了。',
    scriptSplitUserPrompt: '多给反应镜头',
    scriptSplitStoryboardContinuity: { kind: 'formal-source', chapterId: 'p1-c1', sourceText: '正文1' },
    scriptSplitCharacterContext: { characters: [{ name: '林晚' }] },
    scriptSplitEpisodeAssets: [{ kind: 'character', name: '林晚', aliases: ['鬼医'] }],
    scriptSplitProjectNames: { characters: ['林晚', '周屿'], scenes: [] },
    scriptSplitAssetKeys: [`character:${lin?.id}`, 'temporary:a'],
    scriptSplitAssetImageIndexes: { [`character:${lin?.id}`]: [1], 'temporary:a': [0] },
  })
})

const fenwei = (...numbers: number[]) => numbers.map((number) => `- **片段编号**：片段 ${number}`).join('\n')
const shot = (from: number, to: number) =>
  range(from, to)
    .map((unit) => `## SL${two(unit)}：单元`)
    .join('\n')
const nextShot = (next: number, total: number) =>
  `\n<!-- VQ_SHOTLIST status=continue next=SL${two(next)} total=${total} -->`

test.each<[string, string[], string]>([
  [
    'fenwei-fenjing',
    [
      `${fenwei(1, 2)}\n下一批从片段003开始\n<!-- VQ_FENWEI_BATCH status=continue next=3 total=3 -->`,
      `${fenwei(3)}\n未覆盖声音：0条\n<!-- VQ_FENWEI_BATCH status=complete -->`,
    ],
    '拆分稿已生成（自动完成 2 批）',
  ],
  [
    'fenwei-fenjing',
    [`${fenwei(1)}\n下一批从片段002开始`, fenwei(2)],
    '拆分稿已生成（自动完成 2 批），但模型没有说明是否写完，请核对结尾',
  ],
  ['fenwei-fenjing', [`${fenwei(1, 2, 3)}\n\n未覆盖声音为0`], '拆分稿已生成（自动完成 1 批）'],
  // The last batches say nothing, say it in their own words, or begin with what is there.
  ['fine-storyboard-v1', [firstOfTwelve, units(5, 8), units(9, 12)], '精细分镜稿已生成（自动完成 3 批）'],
  [
    'fine-storyboard-v1',
    [firstOfTwelve, `${units(4, 12)}\n\n以上为全部分镜，共12段。`],
    '精细分镜稿已生成（自动完成 2 批）',
  ],
  ['fine-storyboard-v1', [units(1, 2)], '精细分镜稿已生成（自动完成 1 批），但模型没有说明是否写完，请核对结尾'],
  [
    'fine-storyboard-v1',
    [`${index(12)}\n${units(1, 4)}\n${marker('complete')}`, units(6, 12), units(6, 12)],
    '精细分镜续批应从 B05 开始，实际从 B06 开始',
  ],
  [
    'fine-storyboard-v1',
    [firstOfTwelve, ...Array(2).fill(`${units(5, 5)}\n${units(5, 7)}`)],
    '精细分镜本批 B 段编号重复',
  ],
  // What is missing, or there twice, is asked for anew.
  [
    'fine-storyboard-v1',
    [`${index(9)}\n${units(1, 3)}\n${units(5, 9)}`, units(5, 9), `${units(4, 6)}\n${units(6, 9)}`, units(6, 9)],
    '精细分镜稿已生成（自动完成 3 批）',
  ],
  [
    'fenwei-fenjing',
    [`${fenwei(1, 3)}\n未覆盖声音：0条`, `${fenwei(2, 3)}\n未覆盖声音：0条`],
    '拆分稿已生成（自动完成 2 批）',
  ],
  ['industrial-shotlist-seedance-v1', [shot(1, 2) + nextShot(4, 6), shot(3, 6)], '工业镜头表已生成（自动完成 2 批）'],
  ['industrial-shotlist-seedance-v1', [shot(1, 2) + nextShot(3, 4), shot(3, 5)], '工业镜头表已生成（自动完成 2 批）'],
  ['industrial-shotlist-seedance-v1', [shot(1, 2) + nextShot(3, 2)], '工业镜头表已生成（自动完成 1 批）'],
])('%s in batches (%#) ends with its own words', async (skillId, replies, message) => {
  const drama = await startDrama(...replies)
  await drama.split(skillId)
  expect(drama.messages.at(-1)?.split('；', 1)[0]).toBe(message)
  const isWhole = drama.store.chapterParallelDocuments.map(({ content }) => !isIncompleteScriptSplitDocument(content))
  expect(isWhole.includes(true)).toBe(message.includes('已生成'))
  const given = isWhole.includes(true) ? (drama.texts()[0]?.match(/^## (?:B|SL)\d+/gm) ?? []) : []
  expect(given).toEqual([...new Set(given)].toSorted())
})

test('a run whose last batch fails is continued where it stood, unless the author wants something else', async () => {
  const failure = { broken: '', error: '余额不足' }
  const last = `${shot(3, 4)}\n<!-- VQ_SHOTLIST status=complete -->`
  const first = shot(1, 2) + nextShot(3, 4)
  const drama = await startDrama(first, failure, last, first, failure, first, last)
  const shotlist = (options?: ScriptSplitRunOptions) => drama.split('industrial-shotlist-seedance-v1', options)
  const asked: number[] = []
  const askToContinue = async (answers: number) => asked.push(answers) > 0
  await shotlist()
  expect((await shotlist({ askToContinue }))?.match(/^## SL\d+/gm)).toHaveLength(4)
  expect([drama.requests.length, asked]).toEqual([3, [1]])
  await shotlist({ askToContinue })
  await shotlist({ askToContinue, userPrompt: '多给反应镜头' })
  expect([drama.requests.length, asked, drama.texts().length]).toEqual([7, [1], 1])

  const options = {
    storyboardAutoSoftCheckEnabled: false,
    storyboardOptions: normalizeStoryboardOptions({
      scriptSplitStoryboardFocusedRoutingEnabled: true,
      scriptSplitStoryboardSegmentCount: 'unlimited',
      scriptSplitStoryboardCreative: { modules: ['action-montage'] },
    }),
  }
  const rest = [segment(2), segment(3)].join('\n\n')
  const focused = await startDrama(plan, segment(1), failure, rest)
  expect(await focused.split(AUTO, options)).toBeNull()
  expect((await focused.split(AUTO, options))?.match(/^## 视频编号/gm)).toHaveLength(3)
  expect(focused.requests).toHaveLength(4)
})

test('parts that never fit together are not kept for ever', async () => {
  const first = shot(1, 2) + nextShot(3, 5)
  const last = (start: number) => `${shot(start, 5)}\n<!-- VQ_SHOTLIST status=complete -->`
  // The third unit is nowhere.
  const drama = await startDrama(first, ...Array(4).fill(last(4)), first, last(3))
  for (const _ of '12') expect(await drama.split('industrial-shotlist-seedance-v1')).toBeNull()
  expect((await drama.split('industrial-shotlist-seedance-v1'))?.match(/^## SL\d+/gm)).toHaveLength(5)
})

test.each([
  ['HTTP 503', true],
  ['共 5030 字', false],
  ['模型请求超过 180 秒', true],
  ['请求超时，任务已取消', false],
  ['finish_reason: length', true],
  ['余额不足', false],
])('whether "%s" is worth a second request: %s', (error, isWorthIt) => {
  expect(isRetryableScriptSplitPhaseError(error)).toBe(isWorthIt)
})
