// Knowledge and story state with the real runner, handlers, skills, store and model client, against the local cloud.

import { createMemoryChannels } from '@main/channels/memory-channels'
import { withBillingProject } from '@main/cloud/headers'
import { deleteProjectLocalRecords } from '@main/projects/purge-records'
import { createSkillRegistry } from '@main/skills/registry'
import { createSkills } from '@main/skills/skills'
import { resourcePath } from '@main/support/installation'
import { temporaryDirectory } from '@main/support/testing'
import { openSeededWorkspace } from '@main/workspace/testing'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import { TASK_STOPPED } from '@shared/ai/task-stopped'
import type { AiTaskContext } from '@shared/ai/types'
import { PAYER_CHANGED } from '@shared/cloud/scope'
import { stateBackfillTaskId } from '@shared/story-state/types'
import { aChapter, aCharacter, aKnowledgeDocument, aPayload, aProject } from '@shared/testing/builders'
import { manuscriptToHtml } from '@shared/text/editor-html'
import { asRecord, type UnknownRecord } from '@shared/values'
import { waitUntil } from '@tests/waits'
import { describe, expect, it } from 'vitest'
import { startModelClient, WRITING_PATH } from '../model/testing'
import { getTaskHandler } from '../tasks/registry'
import { aTaskRequest, startTestAi } from '../testing'
import { createKnowledge } from './service'

const DRAFT = '雪停的时候，沈砚在桥洞下捡到一把剑。'.repeat(12)
const EXTRACTOR = '你是状态变更提取器。'
const settings = { model: '' }

const reporting = (changes: UnknownRecord) => ({ json: { characters_updated: [{ character_id: '沈砚', changes }] } })
const FOUND_SWORD = reporting({ location: { from: '', to: '桥洞' }, inventory_delta: { added: ['青霜剑'] } })

const chapters = [1, 2, 3].map((place) => aChapter({ id: `c${place}`, content: '' }))

async function start(payload = aPayload({ chapters })) {
  const { cloud, client, model, readLog } = await startModelClient()
  const { store: workspace } = await openSeededWorkspace(payload)
  const reports = createMemoryChannels()
  const registry = createSkillRegistry({ builtinDir: resourcePath('skills'), projectSkillsDir: temporaryDirectory() })
  const ai = startTestAi([], [], {
    model,
    getTaskHandler,
    withBillingProject,
    skills: createSkills(registry, workspace.ensureWorkspaceDb),
    knowledge: createKnowledge({ workspace, model, channels: reports }),
  })
  const requests = () => cloud.requestsTo(WRITING_PATH)

  /** As the page does with what it has received. */
  const write = (chapterId: string, text = DRAFT) =>
    workspace.writeChapter('p1', chapterId, { content: manuscriptToHtml(text) })

  /** Ends when the work after the draft has ended. Without a second reply, the cloud gives its sample. */
  async function draft(
    chapterIndex: number,
    extraction?: string | { json: unknown },
    more: AiTaskContext = {},
    task: AiTaskKind = 'chapter-first-draft',
  ) {
    const sent = requests().length
    const reported = reports.events('onChapterPostGenerationIssues').length
    cloud.queueReply('*', DRAFT)
    if (extraction) cloud.queueReply('*', extraction)
    const characters = [{ id: 'character-1', name: '沈砚' }]
    const context = { chapterId: `c${chapterIndex}`, chapterIndex, chapterTitle: '雪夜', characters, ...more }
    const endsOfStreams = () => ai.streamEvents().filter((event) => 'meta' in event)
    const ended = endsOfStreams().length
    await ai.startStream(aTaskRequest(task, { settings, context }))
    const end = await waitUntil(() => endsOfStreams()[ended])
    await write(`c${chapterIndex}`)
    const report = await waitUntil(() => reports.events('onChapterPostGenerationIssues')[reported])
    const [prompt = '', extractionPrompt = ''] = requests()
      .slice(sent)
      .map(({ prompt }) => prompt)
    return { prompt, extractionPrompt, report, issues: report.issues, end }
  }

  const readState = async () => asRecord(await ai.channels.invoke('readStoryState', 'p1')).result
  return { ...ai, cloud, client, workspace, reports, requests, draft, write, readState, readLog }
}

it("shows a task its project's memory and reference works, and nothing of another project", async () => {
  const fact = { title: '医院的规矩', summary: '医院夜里从不开灯', keywords: ['医院'] }
  const knowledgeDocuments = [
    aKnowledgeDocument(fact),
    aKnowledgeDocument({ ...fact, id: 'k2', projectId: 'p2', summary: '别家的医院彻夜通明' }),
    aKnowledgeDocument({
      id: 'k3',
      sourceType: 'reference-style-profile',
      content: '多用短句',
      metadata: { referenceWorkId: 'w1' },
    }),
    aKnowledgeDocument({
      id: 'k4',
      sourceType: 'reference-beat-unit',
      content: '当众退婚',
      metadata: { referenceWorkId: 'w2' },
    }),
  ]
  const selectedReferenceWorks = [
    { id: 'w1', title: '长夜行' },
    { id: 'w2', title: '风雪归' },
  ]
  const library = { referenceWorks: selectedReferenceWorks, knowledgeDocuments }
  const payload = aPayload({ chapters }, { projects: [aProject(), aProject({ id: 'p2' })], ...library })
  const { draft, channels } = await start(payload)
  const { prompt, end } = await draft(1, undefined, { chapterSummary: '沈砚夜探医院', selectedReferenceWorks })

  const shown = [
    '项目记忆（1 条）：',
    '医院夜里从不开灯',
    '参考资料（2 条）：',
    '来源：主文风参考',
    '多用短句',
    '来源：桥段池参考',
    '当众退婚',
  ]
  expect(shown.filter((text) => !prompt.includes(text))).toEqual([])
  expect(prompt + JSON.stringify(end)).not.toContain('别家')
  expect(end).toMatchObject({
    meta: { usedKnowledge: expect.arrayContaining([expect.objectContaining({ documentId: 'k1' })]) },
  })
  // One has no room for the plots of others, and the other none for skills. Their records name what was sent.
  const projectSkills = [{ id: 'story-long-write', enabled: true }]
  const context = { selectedReferenceWorks, projectSkills, chapterSummary: '沈砚夜探医院' }
  const answerOf = (task: AiTaskKind) => channels.invoke('generateAi', aTaskRequest(task, { settings, context }))
  expect(JSON.stringify(await answerOf('short-drama-audit'))).not.toContain('桥段池参考')
  expect(await answerOf('character-enhance')).toMatchObject({ success: true, meta: { usedSkills: [] } })
})

describe('after a draft', () => {
  it('the next one knows of the sword, once, even when its chapter was drafted twice', async () => {
    const { channels, draft, requests } = await start()
    const first = await draft(1, FOUND_SWORD)
    const usage = { totalTokens: expect.any(Number) }
    const reading = { task: 'state-backfill', chapterId: 'c1', usage }
    await waitUntil(() => channels.events('onAiRunEvent').length > 1)
    expect(channels.events('onAiRunEvent')).toMatchObject([{ meta: { usage } }, { meta: reading }])
    expect(first.report).toMatchObject({ projectId: 'p1', chapterId: 'c1', chapterIndex: 1, issues: [] })
    expect(first.prompt).not.toContain('### 角色当前状态')
    // Shown the sword of the discarded draft, a model would not report it as found.
    const second = await draft(1, FOUND_SWORD)
    expect(second.extractionPrompt).toContain('当前世界状态：\n（空）')
    expect(second.prompt).not.toContain('青霜剑')

    const { prompt } = await draft(2)
    expect(prompt).toContain('### 角色当前状态\n- 沈砚: 位置[桥洞], 持有[青霜剑]')
    expect(prompt.match(/青霜剑/g)).toHaveLength(1)
    expect(requests().map(({ body }) => body.projectId)).toEqual(Array(6).fill('p1'))
  })

  it('nothing is read while its chapter holds other words, until the author takes it after all', async () => {
    const { cloud, draft, write, requests, startStream, streamEnd, readState } = await start()
    await write('c1', '这一句是作者自己写的。')
    cloud.queueReply('*', DRAFT)
    await startStream(aTaskRequest('chapter-first-draft', { settings, context: { chapterId: 'c1', chapterIndex: 1 } }))
    await streamEnd()
    await write('c1', '这一句是作者自己写的，还有一句。')
    await draft(2)
    expect(requests().map(({ prompt }) => prompt.includes(EXTRACTOR))).toEqual([false, false, true])
    cloud.queueReply('*', FOUND_SWORD)
    await write('c1')
    await waitUntil(async () => JSON.stringify(await readState()).includes('青霜剑'))
  })

  it('a thread of the author is told once, open until a chapter has closed it, and who died though only his name is told', async () => {
    const thread = { title: '铜钟', description: '没有钟舌', status: 'open', openedInChapterId: '' } as const
    const characters = ['沈砚', '罗七'].map((name) => aCharacter({ id: name, name }))
    const { draft } = await start(aPayload({ chapters, characters, plotThreads: [{ ...thread, id: 't', tags: [] }] }))
    const told = { plotThreads: [thread], characterNames: ['沈砚', '罗七'] }
    const died = { characters_updated: [{ character_id: '罗七', changes: { physical_state: '死亡' } }] }
    const planted = [{ id: 'F1', description: '铜钟里没有钟舌' }]
    const advanced = { foreshadowing_delta: { planted, advanced: [{ id: '铜钟', clue: '敲不响' }] } }
    const { extractionPrompt } = await draft(1, { json: { ...died, ...advanced } }, told)
    expect(extractionPrompt).toContain('- 铜钟: 没有钟舌')
    const { prompt } = await draft(2, { json: { foreshadowing_delta: { resolved: [{ id: '铜钟' }] } } }, told)
    expect(prompt.match(/没有钟舌.*/g)).toEqual(['没有钟舌'])
    expect(prompt).toContain('罗七: 位置[未知], 身体[死亡]')
    expect((await draft(3, undefined, told)).prompt).toMatch(/没有钟舌（AI 从前文读出：已在《.+》收尾）/)
  })

  it('the panel lists no thread that its author has deleted', async () => {
    const deleted = { plotThreads: { 蓝布遗信: { name: '蓝布遗信', deletedAt: '2026-03-01' } } }
    const { draft, readState } = await start(aPayload({ chapters, assetExtractionState: { deleted } }))
    const planted = ['顾沉舟的蓝布遗信', '渡口捡到的铜钱'].map((description, id) => ({ id: `${id}`, description }))
    await draft(1, { json: { foreshadowing_delta: { planted } } })
    expect(await readState()).toMatchObject({ activeForeshadowing: [{ description: '渡口捡到的铜钱' }] })
  })

  it('an assistant that may not consult the characters is not told how they stand', async () => {
    const { draft, requests, startStream } = await start()
    await draft(1, { json: { ...FOUND_SWORD.json, timeline: { events: ['捡剑'] } } })
    const context = { chapterId: 'c2', chapterIndex: 2, userPrompt: '润色', enabledContextModules: ['plotThreads'] }
    await startStream(aTaskRequest('chapter-assistant', { settings, context }))
    const { prompt } = await waitUntil(() => requests().find(({ prompt }) => prompt.includes('作者的请求：润色')))
    expect(prompt).toMatch(/^- 《.+》: 捡剑/m)
    expect(prompt).not.toContain('青霜剑')
  })

  it.each([
    [
      'rubbish',
      '胡言乱语',
      'STATE_DELTA_EXTRACT',
      '本章正文已生成，但世界状态增量提取失败，角色状态和伏笔进度可能未同步。',
    ],
    [
      'a delta that cannot be stored',
      { json: { characters_updated: [{}] } },
      'POST_GENERATION_APPLY_STATE',
      '本章正文已生成，但世界状态写入失败，后续连续性检查可能暂时不准确。',
    ],
  ])('%s leaves the chapter and the state, and is reported', async (_case, reply, label, message) => {
    const { draft, readState, readLog } = await start()
    await draft(1, FOUND_SWORD)
    const before = await readState()
    const { end, issues } = await draft(2, reply)
    expect(end).toMatchObject({ type: 'done', content: DRAFT, meta: { status: 'success' } })
    expect(issues).toMatchObject([{ message, detail: expect.stringMatching(/./) }])
    expect(await readState()).toEqual({ ...asRecord(before), untoldChapters: [{ place: 2, reason: 'unread' }] })
    expect(await readLog()).toContain(label)
  })

  it('a project deleted while the model was reading gets no state', async () => {
    const { cloud, draft, readState, workspace } = await start()
    const db = await workspace.ensureWorkspaceDb()
    cloud.queueReply('chapter-first-draft', DRAFT)
    cloud.queueReply('', () => {
      deleteProjectLocalRecords(db, 'p1')
      return FOUND_SWORD
    })
    expect((await draft(1)).issues).toEqual([])
    expect(await readState()).toMatchObject({ characterStates: [], recentTimeline: [] })
  })

  it('what a replaced text has told is taken back, also while the model is still reading it', async () => {
    const { channels, cloud, draft, write, readState } = await start()
    const replaceText = () => channels.invoke('withdrawChapterState', { projectId: 'p1', chapterId: 'c2' })
    await draft(1, FOUND_SWORD)
    const before = await readState()
    await draft(2, reporting({ location: { to: '客栈' } }))
    expect(await readState()).toMatchObject({ characterStates: [{ location: '客栈' }] })
    await write('c2', '旧稿。')
    expect(await replaceText()).toEqual({ success: true })
    expect(await readState()).toEqual(before)

    cloud.queueReply('chapter-first-draft', DRAFT)
    cloud.queueReply('', () => {
      void replaceText()
      return reporting({ location: { to: '客栈' } })
    })
    expect((await draft(2)).issues).toEqual([])
    expect(await readState()).toMatchObject({ characterStates: [{ location: '桥洞' }] })
  })

  it.each([
    ['in another record', { state_delta: FOUND_SWORD.json }],
    ['in the entry itself', { characters_updated: { character_id: '沈砚', inventory_delta: ['青霜剑'] } }],
    ['in another spelling', { charactersUpdated: [{ characterId: '沈砚', changes: { inventoryDelta: ['青霜剑'] } }] }],
    ['under other names', { characters_updated: [{ name: '沈砚', inventory_delta: [{ name: '青霜剑', count: 1 }] }] }],
    ['by name', { characters_updated: { 沈砚: { changes: { inventory_delta: { added: '青霜剑' } } } } }],
  ])('a change that is told %s counts', async (_form, json) => {
    const { draft, readState } = await start()
    expect((await draft(1, { json })).issues).toEqual([])
    expect(await readState()).toMatchObject({ characterStates: [{ characterId: '沈砚', inventory: ['青霜剑'] }] })
  })

  it('what a cut reply still holds is kept, and the loss is reported', async () => {
    const { draft, readState } = await start()
    const { issues } = await draft(1, `${JSON.stringify(FOUND_SWORD.json).slice(0, -2)},{"character_id":"船`)
    expect(issues).toMatchObject([{ stage: 'state-delta', severity: 'warning' }])
    expect(await readState()).toMatchObject({ characterStates: [{ inventory: ['青霜剑'] }] })
  })

  it("the cloud's sample answer passes, and invents nobody", async () => {
    const { draft, readState } = await start()
    expect(await draft(1)).toMatchObject({ issues: [], extractionPrompt: expect.stringContaining(EXTRACTOR) })
    expect(await readState()).toMatchObject({
      characterStates: [],
      relationships: [],
      activeForeshadowing: [],
      recentTimeline: [{ storyDate: '示例日期' }],
    })
  })

  it('a contradiction is told, and the delta applied all the same', async () => {
    const { draft, reports, readState } = await start()
    await draft(1, reporting({ physical_state: '重伤昏迷' }))
    await draft(2, reporting({ power_level: '筑基' }))
    expect(reports.events('onChapterStateWarnings')).toMatchObject([
      { chapterId: 'c2', violations: [{ type: 'state_conflict' }] },
    ])
    expect(await readState()).toMatchObject({ characterStates: [{ powerLevel: '筑基' }] })
  })

  it('an episode neither reads nor changes the state', async () => {
    const { draft } = await start()
    await draft(1, FOUND_SWORD)
    const episode = await draft(2, undefined, { projectKind: 'short-drama' }, 'short-drama-episode-draft')
    expect(episode).toMatchObject({ prompt: expect.not.stringContaining('青霜剑'), extractionPrompt: '', issues: [] })
  })

  it('an episode hears beside the plots of earlier ones how their texts end', async () => {
    const { write, draft } = await start()
    const plans = ['王虎死了', '账本找到了'].map((summary, at) => ({
      id: `c${at + 1}`,
      title: `${at}`,
      summary,
      isPlan: true,
    }))
    for (const [at, text] of ['△ 王虎翻墙逃走。', '△ 账本烧成了灰。'].entries()) await write(`c${at + 1}`, text)
    const [novelOpenerSummary, ...earlierChapterSummaries] = plans
    const passagesAbout = { plan: '林晚去找烧成灰的账本', until: 'c2' }
    const context = { projectKind: 'short-drama', novelOpenerSummary, earlierChapterSummaries, passagesAbout }
    const { prompt } = await draft(3, undefined, context, 'short-drama-episode-draft')
    expect(prompt).toContain('王虎死了（正文结尾：△ 王虎翻墙逃走。）')
    expect(prompt).toContain('账本找到了（正文结尾：△ 账本烧成了灰。）')
    // Once is enough.
    expect(prompt.split('账本烧成了灰')).toHaveLength(2)
  })
})

describe('the back-fill', () => {
  const bodies = ['<p>太短</p>', `<p>${DRAFT}</p>`, `<p>${DRAFT}</p>`, `<p>${DRAFT}</p>`]
  const book = () =>
    aPayload({
      chapters: bodies.map((content, index) => aChapter({ id: `c${index + 1}`, title: `题${index + 1}`, content })),
    })

  it('walks the written chapters under the numbers of their drafts, and skips one that fails', async () => {
    const { channels, cloud, requests, readState } = await start(book())
    for (const reply of [FOUND_SWORD, '胡言乱语', reporting({ mental_state: '笃定' })]) cloud.queueReply('*', reply)
    const answer = await channels.invoke('backfillProjectState', { projectId: 'p1', settings }, 'asking')

    const reason = expect.stringMatching(/^《题3》：.*JSON/)
    expect(answer).toEqual({ success: true, result: { totalChapters: 3, processedChapters: 2, skipped: 1, reason } })
    expect(
      channels
        .events('onBackfillStateProgress')
        .map((step) => `${step.current}/${step.total} ${step.chapterTitle} ${step.phase}`),
    ).toEqual([
      '1/3 题2 extracting',
      '1/3 题2 applying',
      '2/3 题3 extracting',
      '3/3 题4 extracting',
      '3/3 题4 applying',
      '3/3  done',
    ])
    expect(channels.events('onAiRunEvent').at(-1)).toMatchObject({
      meta: { task: 'state-backfill', status: 'success', usage: { totalTokens: expect.any(Number) } },
    })
    expect(requests()[2]?.prompt).toMatch(/持有\[青霜剑\].*本章正文：\n雪停/s)
    expect(await readState()).toMatchObject({
      characterStates: [{ chapterIndex: 4, mentalState: '笃定', inventory: ['青霜剑'] }],
    })
  })

  it('counts the chapters whose answer was cut as skipped, and names each', async () => {
    const { channels, cloud } = await start(book())
    const cut = { text: JSON.stringify(FOUND_SWORD.json).slice(0, -6), cutOff: true }
    cloud.queueReply('*', cut, cut)
    expect(await channels.invoke('backfillProjectState', { projectId: 'p1', settings })).toMatchObject({
      result: { processedChapters: 1, skipped: 2, reason: expect.stringMatching(/^《题2》《题3》：/) },
    })
  })

  it('pays for no notice to the readers, and does not ask for it again', async () => {
    const content = `<p>${'感谢大家的订阅。'.repeat(9)}</p>`
    const chapters = ['第1章', '第2章', '求月票', '说两句心里话'].map((title, at) =>
      aChapter({ id: `c${at}`, title, content }),
    )
    const { channels, cloud, requests, readState } = await start(aPayload({ chapters, characters: [aCharacter()] }))
    cloud.queueReply('*', FOUND_SWORD, FOUND_SWORD)
    await channels.invoke('backfillProjectState', { projectId: 'p1', settings })
    expect(requests()).toHaveLength(2)
    expect(await readState()).toMatchObject({ untoldChapters: [] })
  })

  it('can be stopped by its project, and then pays for no further chapter', async () => {
    const { channels, cloud, requests } = await start(book())
    cloud.fault({ path: WRITING_PATH, stall: 'body' })
    const answer = channels.invoke('backfillProjectState', { projectId: 'p1', settings })
    await cloud.waitForRequest(WRITING_PATH)
    expect(await channels.invoke('cancelAiTask', stateBackfillTaskId('p1'))).toEqual({ success: true })
    expect(await answer).toEqual({ success: false, error: TASK_STOPPED })
    expect(requests()).toHaveLength(1)
  })

  it('ends in its own words when another team would pay for the rest, which a second one reads', async () => {
    const { channels, client, cloud, requests } = await start(book())
    const backfill = () => channels.invoke('backfillProjectState', { projectId: 'p1', settings })
    const slow = cloud.fault({ path: WRITING_PATH, stall: 'headers' })
    for (const _chapter of [2, 3, 4]) cloud.queueReply('*', FOUND_SWORD)
    const first = backfill()
    await cloud.waitForRequest(WRITING_PATH)
    await client.setDuskmereActiveScope({ activeOrganizationId: 'org-local', activeTeamId: 'team-drama' })
    slow.release()
    expect(await first).toEqual({ success: false, error: PAYER_CHANGED })
    expect(requests()).toHaveLength(1)
    expect(await backfill()).toMatchObject({ result: { totalChapters: 2, processedChapters: 2 } })
  })

  it('is shown to a page that was loaded again, until it has ended', async () => {
    const { channels, cloud, readState } = await start(book())
    cloud.fault({ path: WRITING_PATH, stall: 'body' })
    const answer = channels.invoke('backfillProjectState', { projectId: 'p1', settings })
    await cloud.waitForRequest(WRITING_PATH)
    expect(await readState()).toMatchObject({ backfill: { current: 1, total: 3, chapterTitle: '题2' } })
    await channels.invoke('cancelAiTask', stateBackfillTaskId('p1'))
    await answer
    expect(channels.events('onBackfillStateProgress').at(-1)).toMatchObject({ phase: 'done' })
    expect(await readState()).not.toHaveProperty('backfill')
  })

  it('reads only what has changed, and a stopped one that reads all anew goes on to the end', async () => {
    const { channels, cloud, requests, workspace } = await start(book())
    const backfill = (isAnew = false) => channels.invoke('backfillProjectState', { projectId: 'p1', settings, isAnew })
    for (const _chapter of [2, 3, 4]) cloud.queueReply('*', FOUND_SWORD)
    await backfill()
    const db = await workspace.ensureWorkspaceDb()
    db.exec("UPDATE chapters SET content = '<p>嗯。</p>' || content, word_count = word_count + 3 WHERE id = 'c2'")
    expect(await backfill()).toMatchObject({ result: { totalChapters: 1 } })
    expect(requests().at(-1)?.prompt).toMatch(/本章上次记录的变更.*"added":\["青霜剑"\].*本章正文：\n嗯。/s)

    cloud.queueReply('*', FOUND_SWORD)
    cloud.queueReply('*', { ...FOUND_SWORD, stall: 'headers' })
    const stopped = backfill(true)
    await cloud.waitForRequest(WRITING_PATH, 6)
    await channels.invoke('cancelAiTask', stateBackfillTaskId('p1'))
    await stopped
    expect(await backfill()).toMatchObject({ result: { totalChapters: 2 } })
  })

  it('is wanted from the first chapter that was rewritten, or written by hand, and drafts are told of it', async () => {
    const { channels, draft, readState, workspace } = await start(book())
    await draft(2, FOUND_SWORD)
    const untold = (...chapters: [place: number, reason: string][]) => ({
      untoldChapters: chapters.map(([place, reason]) => ({ place, reason })),
    })
    expect(await readState()).toMatchObject(untold([3, 'unread'], [4, 'unread']))
    expect((await draft(3, FOUND_SWORD)).prompt).not.toContain('改写过')

    const db = await workspace.ensureWorkspaceDb()
    db.exec("UPDATE chapters SET content = replace(content, '捡到', '丢下') WHERE id = 'c2'")
    expect(await readState()).toMatchObject(untold([2, 'rewritten'], [4, 'unread']))
    expect((await draft(4)).prompt).toContain('（《题2》的正文在记录之后改写过，与记录不一致时以正文为准。）')
    await channels.invoke('backfillProjectState', { projectId: 'p1', settings })
    expect(await readState()).toMatchObject({ untoldChapters: [] })
  })

  it('takes back what an emptied chapter has told, and pays nothing for it', async () => {
    const { channels, cloud, requests, readState, workspace } = await start(book())
    for (const _chapter of [2, 3, 4]) cloud.queueReply('*', FOUND_SWORD)
    const backfill = () => channels.invoke('backfillProjectState', { projectId: 'p1', settings })
    await backfill()
    const db = await workspace.ensureWorkspaceDb()
    db.exec("UPDATE chapters SET content = '', word_count = 0 WHERE id = 'c4'")
    expect(await readState()).toMatchObject({ untoldChapters: [{ place: 4, reason: 'rewritten' }] })
    expect(await backfill()).toMatchObject({ result: { totalChapters: 1, processedChapters: 1 } })
    expect(await readState()).toMatchObject({ untoldChapters: [], characterStates: [{ chapterIndex: 3 }] })
    expect(requests()).toHaveLength(3)
  })

  it('ends when the studio quits, and claims no success', async () => {
    const { channels, cloud, service, requests } = await start(book())
    cloud.fault({ path: WRITING_PATH, stall: 'body' })
    const answer = channels.invoke('backfillProjectState', { projectId: 'p1', settings })
    await cloud.waitForRequest(WRITING_PATH)
    await service.closeAiBackgroundForQuit()
    expect(await answer).toMatchObject({ success: false })
    expect(requests()).toHaveLength(1)
  })
})
