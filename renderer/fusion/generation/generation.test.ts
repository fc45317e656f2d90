import type { AppStore } from '@renderer/store'
import { payerChanges } from '@renderer/store/account-resets'
import { startStore } from '@renderer/testing/store-fixture'
import { normalizeCharacter } from '@shared/adaptation/characters'
import type { AiTaskPayload } from '@shared/ai/types'
import { bookOf } from '@shared/chapters/book'
import { changeEpisode, changeGroup, findEpisode, groupEpisodes } from '@shared/fusion/board'
import { editOutline } from '@shared/fusion/edits'
import { addSingleSource, moveBetweenEpisodes, placeAdaptationCard } from '@shared/fusion/placement'
import { aBlock, aCard, aDraft, aScript } from '@shared/fusion/testing'
import type { FusionEpisodeSlot } from '@shared/fusion/types'
import { fusionWords } from '@shared/fusion/words'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { conflictCopyTitle } from '@shared/text/title-marks'
import { recordList } from '@shared/values'
import { expect, onTestFinished, test, vi } from 'vitest'
import { asInProject } from '../formal-texts'
import { reviewStatusLabel, reviewStatusOf, scriptProgress } from '../labels'
import { applyEpisodes, contestedItems, findNewItems, ownBeside } from '../project/outlines'
import { hasAllOutlines } from '../project/reverse-stages'
import { applyScriptToFormal, WRITING } from '../project/script'
import { useFusionBoard } from '../use-fusion-board'
import { createOutlineGeneration } from './outlines'
import { createScriptGeneration } from './scripts'

const outline = (episodeNumber: number) => ({
  ...{ episodeNumber, title: `第${episodeNumber}集：渡口`, wordTarget: '约900字', conflict: '拦路', summary: '过江。' },
  ...{ endingHook: '', sourceEvidenceRefs: [], dialogueAnchors: [] },
})

/** A board of twenty episodes, and a model that answers what `answer` makes of each request. */
async function openBoard(answer: (payload: AiTaskPayload) => object | Promise<object> = () => ({})) {
  const asked: [task: string, episodes: unknown][] = []
  const { store, host } = await startStore(undefined, {
    deleteLocalProject: async () => ({ success: true, pendingSessionCleanup: false }),
    async generateAi(payload) {
      const { episodes, episodeNumber } = payload.context
      const numbers = recordList(episodes).map((each) => Number(each.episodeNumber))
      asked.push([payload.task, numbers.length > 0 ? numbers : episodeNumber])
      const result = {
        episodes: numbers.map(outline),
        episode: outline(Number(episodeNumber)),
        continuityLedger: '账本',
        script: {
          screenplay: `第${episodeNumber}集正文`,
          episodeNumber: 1,
          continuityLedger: `第${episodeNumber}集之后`,
        },
      }
      return { success: true, result, meta: normalizeAiRun({ id: 'run' }), ...(await answer(payload)) }
    },
  })
  store.createFusionProject({
    projectKind: 'short-drama',
    targetEpisodeCount: 20,
    targetPlatform: '',
    dramaMode: 'domestic',
  })
  store.updateProject(store.selectedProjectId, { writingStylePrompt: '轻快' })
  const studio = useFusionBoard()
  const told: string[] = []
  const tell = (text: string) => told.push(text)
  const messages = { success: tell, info: tell, warning: tell, error: tell }
  const outlines = createOutlineGeneration(messages)
  const slot = (number: number) => findEpisode(studio.board!, number)
  const put = (number: number, fields: Partial<FusionEpisodeSlot>) =>
    studio.updateState((board) => changeEpisode(board, number, (held) => ({ ...held, ...fields })))
  const write = (number: number) => applyScriptToFormal(store, studio, number, messages, async () => 'replace')
  function sync(numbers: number[], keeps = false): void {
    const episodes = studio.board!.episodes.filter(({ episodeNumber }) => numbers.includes(episodeNumber))
    const applied = applyEpisodes(store, studio.board!, episodes, { warn: tell, keeps })
    if (applied) studio.updateState(() => applied)
  }
  return {
    store,
    host,
    studio,
    write,
    sync,
    told,
    asked,
    slot,
    put,
    outlines,
    scripts: createScriptGeneration(messages, outlines),
  }
}

test('what comes back of a group is kept, and what is missing is named', async () => {
  const { studio, outlines, slot, told } = await openBoard(() => ({
    result: { episodes: [outline(1), outline(3), outline(12)], continuityLedger: '' },
  }))
  await outlines.generateGroup('fusion-group-1-10', '快一点', { start: 1, end: 4 })
  expect(slot(3)).toMatchObject({
    draft: { wordTarget: '900', instruction: '快一点', status: 'candidate' },
    dirty: false,
  })
  expect(slot(12)?.draft).toBeNull()
  expect(studio.board?.groups[0]).toMatchObject({ error: '第2、4集未返回集纲' })
  expect(told).toEqual([])
})

test('what was asked of one group holds for its episodes that come with those of all groups', async () => {
  const wishes: unknown[] = []
  const { studio, outlines, slot } = await openBoard(({ context }) => {
    const { userPrompt, globalInstruction } = context
    const isFirst = wishes.push([userPrompt, globalInstruction]) === 1
    return isFirst ? { result: { episodes: [outline(1)], continuityLedger: '' } } : {}
  })
  await outlines.generateGroup('fusion-group-1-10', '女主先赢一次', { start: 1, end: 2 })
  await outlines.generateOutlineRange({ start: 1, end: 20 }, '不写梦境')
  expect(wishes.slice(1)).toEqual([
    ['女主先赢一次', '不写梦境'],
    ['不写梦境', ''],
  ])
  expect([studio.board?.globalInstruction, slot(2)?.draft?.instruction]).toEqual(['不写梦境', '女主先赢一次'])
})

test('an outline that the model refuses stays blank and is named, and the next group is written', async () => {
  const refusal = '抱歉，我无法创作这一集，病房里的呼吸机超时报警了。'
  const board = await openBoard(({ context }) => {
    const episodes = recordList(context.episodes).map(({ episodeNumber }) => outline(Number(episodeNumber)))
    const refused = episodes.map((one) => (one.episodeNumber === 4 ? { ...one, summary: '' } : one))
    return {
      result: { episodes: refused, continuityLedger: '', ...(refused.some((one) => !one.summary) && { refusal }) },
    }
  })
  await board.outlines.generateOutlineRange({ start: 1, end: 20 })
  expect([board.asked.length, board.slot(4)?.draft, board.slot(20)?.draft?.summary]).toEqual([2, null, '过江。'])
  expect(board.told).toEqual([`第1-10集集纲没有全部生成：第4集未返回集纲。模型拒绝了这次请求：${refusal}`])
})

test('a first script that is a question back, or says that it is but a part, is none', async () => {
  const answers = ['请提供第1集的集纲，我再开始写正文。', '△ 林晚踏上跳板。\n（以下略）']
  const board = await openBoard(() => ({ result: { script: { screenplay: answers.shift() } } }))
  board.put(1, { draft: aDraft() })
  for (const reason of ['AI 在反问', 'AI 略去了一部分']) {
    await board.scripts.generateEpisodeScript(1)
    expect(board.slot(1)?.scriptDraft ?? null).toBeNull()
    expect(board.told.at(-1)).toContain(reason)
  }
})

test('a new script that is far too short leaves the old one, unless it was to be short', async () => {
  const old = Array.from({ length: 40 }, (_, at) => `△ 林晚踏上第${at}块跳板。`).join('\n')
  let screenplay = old
  const board = await openBoard(() => ({ result: { script: { screenplay } } }))
  board.put(1, { draft: aDraft() })
  await board.scripts.generateEpisodeScript(1)
  screenplay = '我很乐意帮你写，但这一集我不能按这个要求来写。'
  await board.scripts.generateEpisodeScript(1, '更狠一点')
  expect(board.slot(1)?.scriptDraft?.screenplay).toBe(old)
  expect(board.told.at(-1)).toContain('已保留原来的正文')
  screenplay = old.slice(0, 100)
  await board.scripts.generateEpisodeScript(1, '压到一百二十字')
  expect(board.slot(1)?.scriptDraft?.screenplay).toBe(screenplay)
})

test('an outline that the author wrote comes back when a group has replaced it', async () => {
  const { studio, scripts, slot, put } = await openBoard()
  put(2, { draft: aDraft() })
  studio.updateState((board) => editOutline(board, 2, { title: '渡口', conflict: '拦路', summary: '作者写的' }))
  studio.updateState((board) => addSingleSource(board, 2, aBlock('new')))
  await scripts.generateSelectedEpisodeRange(1, 2)
  expect(slot(2)?.draft?.summary).toBe('过江。')
  studio.undo()
  expect(slot(2)?.draft?.summary).toBe('作者写的')
})

test('what is new stays when the author takes back what has been replaced, and can be written in', async () => {
  const { studio, scripts, slot, put, write, told } = await openBoard()
  put(2, { draft: aDraft({ summary: '旧' }), dirty: true })
  let time = 0
  const clock = vi.spyOn(Date.prototype, 'toISOString').mockImplementation(() => `${time++}`)
  onTestFinished(() => clock.mockRestore())
  await scripts.generateSelectedEpisodeRange(1, 2)
  studio.undo()
  expect([slot(1)?.draft?.summary, slot(2)?.draft?.summary]).toEqual(['过江。', '旧'])
  await write(2)
  expect([told.at(-1), slot(2)?.scriptDraft?.status]).toEqual([expect.stringContaining('请重新生成'), 'stale'])
  studio.redo()
  expect(slot(2)?.scriptDraft?.status).toBe('candidate')
  while (studio.canUndo) studio.undo()
  await write(1)
  expect(told.at(-1)).toBe('第1集剧本已确认并写入正式正文。')
})

test('a script comes back with the outline and the blocks that it was written from', async () => {
  const { studio, scripts, slot, put } = await openBoard()
  put(1, { draft: aDraft(), scriptDraft: aScript({ screenplay: '旧' }) })
  studio.updateState((board) => addSingleSource(board, 1, aBlock('new')))
  await scripts.generateSelectedEpisodeRange(1, 1)
  const scriptAfter = (step: 'undo' | 'redo') => {
    studio[step]()
    return slot(1)?.scriptDraft
  }
  expect(scriptAfter('undo')).toMatchObject({ screenplay: '旧', status: 'stale' })
  expect(scriptAfter('undo')).toMatchObject({ screenplay: '旧', status: 'candidate' })
  scriptAfter('redo')
  expect(scriptAfter('redo')).toMatchObject({ screenplay: '第1集正文', status: 'candidate' })
})

test('whoever takes new outlines back while their scripts are written keeps the old scripts', async () => {
  const board = await openBoard(({ task, context }) => {
    if (task === 'short-drama-fusion-script' && context.episodeNumber === 2) board.studio.undo()
    return {}
  })
  const { studio, outlines, scripts, slot, put, asked, told } = board
  for (const number of [1, 2, 3]) put(number, { draft: aDraft(), scriptDraft: aScript({ screenplay: '旧' }) })
  await outlines.generateGroup('fusion-group-1-10', '', { start: 1, end: 3, isRewrite: true })
  await scripts.generateSelectedEpisodeRange(1, 3)
  const texts = () => [1, 2, 3].map((number) => slot(number)?.scriptDraft?.screenplay)
  expect([asked.length, texts()]).toEqual([3, ['旧', '旧', '旧']])
  expect(told.slice(1)).toEqual([expect.stringMatching(/第2集仍是原来的正文.*“AI 调用记录”/)])
  studio.redo()
  expect(texts()).toEqual(['第1集正文', '第2集正文', '旧'])
  await scripts.generateEpisodeScript(2, '快一点')
  expect(texts()).toEqual(['旧', '旧', '旧'])
  studio.redo()
  expect(texts()).toEqual(['第1集正文', '第2集正文', '旧'])
})

test('an outline whose material changed while it was written is out of date', async () => {
  const { studio, outlines, slot } = await openBoard(() => {
    studio.updateState((board) => addSingleSource(board, 2, aBlock('new')))
    return {}
  })
  await outlines.generateSingleEpisode(2, '')
  await outlines.generateSingleEpisode(3, '')
  expect([slot(2), slot(3)]).toMatchObject([{ draft: { summary: '过江。' }, dirty: true }, { dirty: false }])
})

test('the text in the drama does not hide a new script whose material changed while it was written', async () => {
  const { store, studio, scripts, slot, put, write } = await openBoard(() => {
    studio.updateState((board) => addSingleSource(board, 1, aBlock('new')))
    return {}
  })
  put(1, { draft: aDraft(), scriptDraft: aScript({ screenplay: '旧' }) })
  await write(1)
  await scripts.generateEpisodeScript(1, '短一点')
  expect(asInProject(store, slot(1)!).scriptDraft).toMatchObject({ screenplay: '第1集正文', status: 'candidate' })
})

test('whoever deletes the project while it is written to is told, and the rest is not asked for', async () => {
  const board = await openBoard(async () => {
    await board.store.deleteProject(board.store.selectedProjectId)
    return {}
  })
  await board.outlines.generateOutlineRange({ start: 1, end: 20 })
  expect([board.told, board.asked.length]).toEqual([['项目已不存在，本次结果未保存'], 1])
})

test('another account pays for nothing that is still to be written', async () => {
  const board = await openBoard(() => {
    payerChanges.call()
    return {}
  })
  await board.outlines.generateOutlineRange({ start: 1, end: 20 })
  expect([board.asked.length, board.slot(1)?.draft?.summary]).toEqual([1, '过江。'])
  expect([board.told, board.studio.board?.groups[1]?.error]).toEqual([['已停止，已完成的十集组会保留。'], ''])
})

test('a single script tells at once that the line is down', async () => {
  const diagnostic = { stage: 'model-or-response', source: 'provider', statusCode: 503 } as const
  const meta = normalizeAiRun({ id: 'run', diagnostic })
  const board = await openBoard(({ task }) =>
    task === 'short-drama-fusion-script' ? { success: false, result: undefined, error: '服务繁忙', meta } : {},
  )
  board.put(1, { draft: aDraft() })
  await board.scripts.generateEpisodeScript(1)
  expect(board.told).toEqual(['第1集正文生成失败：服务繁忙'])
})

test('a single script is one task with one way to stop it', async () => {
  const running: string[] = []
  const board = await openBoard(() => {
    running.push(...board.store.runningAiTasks.map(({ label }) => label))
    return {}
  })
  board.put(1, { draft: aDraft() })
  await board.scripts.generateEpisodeScript(1)
  expect(running).toEqual(['第1集正文'])
})

test('whoever stops the outlines that a range of scripts needs pays for nothing more', async () => {
  const board = await openBoard(() => {
    const [outlines] = board.store.runningAiTasks.filter(({ label }) => label === '融合第1-10集')
    board.store.cancelAiTask(outlines!.key)
    return {}
  })
  await board.scripts.generateSelectedEpisodeRange(1, 20)
  expect([board.asked.length, board.told]).toEqual([1, ['已停止，已完成的正文会保留。']])
})

test.each(['outlines', 'scripts'] as const)(
  '%s that were to be written anew are taken up after a stop',
  async (list) => {
    const numbers = list === 'scripts' ? [1, 2] : [1, 11]
    const board = await openBoard(() => {
      const series = board.store.runningAiTasks.find(({ isBatch }) => isBatch)
      if (board.asked.length === 1) board.store.cancelAiTask(series!.key)
      return {}
    })
    for (let number = 1; number <= 20; number++)
      board.put(number, { draft: aDraft({ generatedAt: '旧' }), scriptDraft: aScript({ generatedAt: '旧' }) })
    const write = (isRewrite: boolean) =>
      list === 'scripts'
        ? board.scripts.generateSelectedEpisodeRange(1, 2, { isRewrite })
        : board.outlines.generateOutlineRange({ start: 1, end: 20, isRewrite })
    await write(true)
    await write(false)
    await write(false)
    // Whoever takes the new ones back has not asked for yet others.
    board.studio.undo()
    await write(false)
    expect(board.asked.map(([, asked]) => [asked].flat()[0])).toEqual(numbers)
  },
)

test('two projects may write the same episode at the same time', async () => {
  const { store, studio, outlines, told } = await openBoard()
  const first = outlines.generateSingleEpisode(1, '')
  store.createFusionProject({
    ...{ projectKind: 'short-drama', targetEpisodeCount: 10, targetPlatform: '', dramaMode: 'domestic' },
  })
  expect(await Promise.all([first, outlines.generateSingleEpisode(1, '过江')])).toEqual([true, true])
  expect(told.filter((text) => !text.startsWith('第1集已生成'))).toEqual([])
  expect(studio.board?.episodes).toHaveLength(10)
})

test('before scripts, only missing outlines are written; an adapted board asks for them', async () => {
  const { studio, scripts, slot, put, asked, told } = await openBoard()
  put(1, { draft: aDraft({ summary: '作者改过' }) })
  put(3, { draft: aDraft({ summary: '旧' }), dirty: true })
  put(4, { draft: aDraft({ summary: '有稿' }), scriptDraft: aScript({ screenplay: '留着' }) })
  await scripts.generateSelectedEpisodeRange(1, 4)
  expect(asked).toEqual([
    ['short-drama-fusion-outline-batch', [2, 3]],
    ...[1, 2, 3].map((number) => ['short-drama-fusion-script', number]),
  ])
  expect([slot(1)?.draft?.summary, slot(4)?.scriptDraft?.screenplay]).toEqual(['作者改过', '留着'])
  expect(slot(2)?.scriptDraft).toMatchObject({ episodeNumber: 2, screenplay: '第2集正文' })

  studio.updateState((board) => ({ ...board, adaptationRunId: 'run' }))
  await scripts.generateSelectedEpisodeRange(4, 6)
  expect(told.at(-1)).toBe('请先生成第5、6集集纲，再生成这些集的正文。')
  expect(asked).toHaveLength(4)
})

test('where an outline fails again, the other episodes get their scripts', async () => {
  const { scripts, slot, told } = await openBoard(({ task }) =>
    task === 'short-drama-fusion-script' ? {} : { result: { episodes: [outline(1), outline(3)] } },
  )
  await scripts.generateSelectedEpisodeRange(1, 3)
  expect([1, 2, 3].map((number) => slot(number)?.scriptDraft?.screenplay)).toEqual([
    '第1集正文',
    undefined,
    '第3集正文',
  ])
  expect(told).toEqual(['第2集正文生成失败：第2集未返回集纲'])
})

test('a line that is down for a minute costs a few scripts and outlines of a night, not all', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let upAt = Date.now() + 60_000
  const board = await openBoard(() =>
    Date.now() < upAt ? { success: false, error: '写作模型请求失败（503）', result: undefined } : {},
  )
  for (let number = 1; number <= 20; number++) board.put(number, { draft: aDraft({ summary: '过江。' }) })
  const scripts = board.scripts.generateSelectedEpisodeRange(1, 20)
  await vi.advanceTimersByTimeAsync(120_000)
  await scripts
  expect(board.studio.board?.episodes.filter(({ scriptDraft }) => !scriptDraft)).toHaveLength(2)

  upAt = Date.now() + 10_000
  const outlines = board.outlines.generateOutlineRange({ start: 1, end: 20, isRewrite: true })
  await vi.advanceTimersByTimeAsync(20_000)
  await outlines
  expect(board.studio.board?.groups.map(({ error }) => error)).toEqual([expect.stringContaining('503'), ''])
  expect(board.asked.at(-1)).toEqual(['short-drama-fusion-outline-batch', expect.arrayContaining([11, 20])])
})

test('a script that fails is marked while the others go on, and one that came with a failure is kept', async () => {
  const failures = [
    { success: false, error: '余额不足', result: undefined },
    { success: false, error: '' },
  ]
  const { studio, scripts, slot, put } = await openBoard(() => failures.shift() ?? {})
  for (const number of [1, 2, 3]) put(number, { draft: aDraft({ summary: '过江。' }) })
  await scripts.generateSelectedEpisodeRange(1, 3)
  expect(studio.board?.scriptGenerationState).toMatchObject({
    status: 'failed',
    completedEpisodes: [2, 3],
    failedEpisodes: [1],
    error: '余额不足',
  })
  expect(slot(2)?.scriptDraft?.validationWarnings).toContain('AI 返回了正文，但网关附带格式提醒')
  await scripts.generateSelectedEpisodeRange(1, 3)
  expect(studio.board?.scriptGenerationState).toMatchObject({ status: 'idle', failedEpisodes: [] })
})

test('episodes stand in the project in their order, beside what the author wrote', async () => {
  const { store, studio, sync, told, put, slot } = await openBoard()
  const own = store.createOutlineItem({ title: '第2集：我写的', summary: '我写的剧情' })
  for (const number of [1, 2, 3]) put(number, { draft: aDraft({ title: `第${number}集：甲`, summary: '过江。' }) })
  for (const number of [3, 2, 1]) sync([number])
  expect(told).toEqual([expect.stringContaining('第2集已有未关联的大纲节点，已跳过以避免覆盖。')])
  const titles = (list: readonly { title: string }[]) => list.map(({ title }) => title)
  expect(titles(store.outlineItems)).toEqual(['第1集：甲', '第2集：我写的', '第3集：甲'])
  expect(titles(store.chapters)).toEqual(titles(store.outlineItems))
  expect(store.outlineItems.some(({ id }) => id === own)).toBe(true)
  expect(store.outlineVolumes[0]?.summary).toContain('已收录 2/10 集')

  // The whole group is applied again after one outline has changed.
  const summaryOf = (number: number) => store.outlineItems.find(({ id }) => id === slot(number)?.outlineItemId)?.summary
  store.updateOutlineItem(slot(1)?.outlineItemId ?? '', { summary: '项目里改过' })
  studio.updateState((board) => editOutline(board, 3, { title: '甲', conflict: '', summary: '画布上改过' }))
  sync([1, 3])
  expect([summaryOf(1), summaryOf(3)]).toEqual(['项目里改过', '画布上改过'])
  expect(store.outlineVolumes[0]?.summary).toContain('项目里改过')
})

test('episodes find their place when the author has inserted and deleted others', async () => {
  const { studio, store, sync, told, put, slot, scripts, write } = await openBoard()
  const titles = (list: readonly { title: string }[]) => list.map(({ title }) => title)
  const itemOf = (number: number) => slot(number)!.outlineItemId
  for (const number of [1, 2, 3, 4, 5])
    put(number, { draft: aDraft({ title: `第${number}集：甲${number}`, summary: '过江。' }) })
  sync([1, 2, 3])
  const own = store.createOutlineItem({ title: '管家' })
  store.moveOutlineItem(own, itemOf(2))
  sync([4])
  expect(told).toEqual([expect.stringContaining('第4集已有未关联的大纲节点')])

  store.updateOutlineItem(itemOf(3), { title: '第4集：甲3' })
  store.updateOutlineItem(itemOf(2), { title: '第3集：甲2' })
  store.updateOutlineItem(own, { title: '第2集：管家' })
  await scripts.generateEpisodeScript(5)
  await write(5)
  sync([4])
  const all = ['第1集：甲1', '第2集：管家', '第3集：甲2', '第4集：甲3', '第5集：甲4', '第6集：甲5']
  expect([titles(store.outlineItems), titles(store.chapters)]).toEqual([all, all])
  expect(store.outlineVolumes[0]?.summary).toContain('已收录 5/11 集\n\n第1集：甲1')

  // Another outline for it keeps the number that it has there.
  put(3, { draft: aDraft({ title: '第3集：乙', summary: '改道。' }) })
  expect(contestedItems(store, studio.board!, [slot(2)!, slot(3)!])).toEqual([])
  sync([3])
  expect(titles(store.chapters)[3]).toBe('第4集：乙')

  await store.deleteOutlineItem(itemOf(2))
  sync([2])
  expect(titles(store.outlineItems).slice(1, 4)).toEqual(['第2集：管家', '第3集：甲2', '第4集：乙'])

  put(5, { scriptDraft: aScript({ screenplay: '5-1 渡口 夜 外\n林晚：到了。' }) })
  await write(5)
  expect(store.chapters.find(({ id }) => id === slot(5)?.chapterId)?.content).toContain('6-1 渡口')
  // What stood behind it has moved up, and makes room when it returns.
  await store.deleteOutlineItem(itemOf(4))
  expect(titles(store.outlineItems).slice(4)).toEqual(['第5集：甲5'])
  sync([4])
  expect(titles(store.outlineItems).slice(4)).toEqual(['第5集：甲4', '第6集：甲5'])
})

test('the next episodes go behind all that its author has put in order', async () => {
  const { store, sync, put, slot } = await openBoard()
  const titles = (list: readonly { title: string }[]) => list.map(({ title }) => title)
  for (const number of [1, 2, 3, 4, 5, 6])
    put(number, { draft: aDraft({ title: `第${number}集：甲${number}`, summary: '过江。' }) })
  sync([1, 2, 3])
  store.moveOutlineItem(slot(3)!.outlineItemId, slot(1)!.outlineItemId)
  for (const [at, name] of [3, 1, 2].entries())
    store.updateOutlineItem(slot(name)!.outlineItemId, { title: `第${at + 1}集：甲${name}` })
  sync([4, 5])
  const expected = ['第1集：甲3', '第2集：甲1', '第3集：甲2', '第4集：甲4', '第5集：甲5']
  expect([store.outlineItems, store.chapters].map(titles)).toEqual([expected, expected])

  // What was deleted has no place any more, but what stands there has.
  for (const number of [5, 4]) await store.deleteOutlineItem(slot(number)!.outlineItemId)
  const own = store.createChapter()
  store.updateChapter(own, { title: '第4集：夜宴' })
  store.updateChapterContent('仇人都在席上。', own)
  sync([6])
  expect(titles(store.chapters).slice(3)).toEqual(['第4集：夜宴', '第5集：甲6'])
  sync([4])
  expect(titles(store.chapters).slice(3)).toEqual(['第4集：夜宴', '第5集：甲4', '第6集：甲6'])
})

test('what its author has written behind a group joins the next one when that is confirmed', async () => {
  const { store, studio, sync, put, slot } = await openBoard()
  const [first, second] = store.outlineVolumes
  const own = store.createChapter(first!.id)
  store.updateChapter(own, { title: '第11集：夜宴' })
  store.updateChapterContent('仇人都在席上。', own)
  store.createOutlineItem({ volumeId: first!.id, title: '第12集：早市', summary: '她去典当。' })
  put(13, { draft: aDraft({ title: '第13集：甲13' }) })
  studio.takeOver(store.selectedProjectId)
  expect(findNewItems(store, studio.board!, [slot(11)!, slot(13)!])).toEqual([{ title: '第13集' }])
  sync([11, 12, 13])
  const places = (list: readonly { title: string; volumeId: string }[]) =>
    list.map(({ title, volumeId }) => [title, volumeId])
  const expected = ['第11集：夜宴', '第12集：早市', '第13集：甲13'].map((title) => [title, second!.id])
  expect([store.chapters, store.outlineItems].map(places)).toEqual([expected, expected])
})

test('a text that its author has moved to the front or named as a later episode takes nothing from the next group', async () => {
  const { store, studio, sync, put } = await openBoard()
  const [first, second] = store.outlineVolumes
  for (const number of [1, 2, 11, 12, 13]) put(number, { draft: aDraft({ title: `第${number}集：甲${number}` }) })
  sync([1, 2])
  for (const title of ['第11集：甲13', '第12集：尾声']) {
    const own = store.createChapter(first!.id)
    store.updateChapter(own, { title })
    store.updateChapterContent('仇人都在席上。', own)
    store.repositionChapter(own, 'first')
  }
  studio.takeOver(store.selectedProjectId)
  sync([11, 12, 13])
  const titlesIn = (id: string) => store.chapters.filter(({ volumeId }) => volumeId === id).map(({ title }) => title)
  expect(titlesIn(first!.id)).toEqual(expect.arrayContaining(['第1集：甲1', '第2集：甲2']))
  expect(titlesIn(second!.id).slice(0, 3)).toEqual(['第11集：甲11', '第12集：甲12', '第13集：甲13'])
})

test('an episode whose group was deleted goes behind the group before it', async () => {
  const { store, sync, put } = await openBoard()
  const [first, second] = store.outlineVolumes
  for (const number of [1, 11]) put(number, { draft: aDraft({ title: `第${number}集：甲` }) })
  store.createOutlineVolume({ title: '番外' })
  store.deleteOutlineVolume(second!.id)
  sync([1])
  sync([11])
  expect(store.outlineItems.map(({ volumeId }) => volumeId)).toEqual([first!.id, first!.id])
})

test('what the author has rewritten in the project is replaced only when he says so', async () => {
  const { store, studio, sync, told, put, slot, outlines } = await openBoard()
  const itemOf = (number: number) => store.outlineItems.find(({ id }) => id === slot(number)?.outlineItemId)
  const titlesOf = (number: number) =>
    [itemOf(number), store.chapters.find(({ id }) => id === slot(number)?.chapterId)].map((one) => one?.title)
  for (const number of [1, 2, 3]) put(number, { draft: aDraft({ title: `第${number}集：甲`, summary: '旧' }) })
  sync([1, 2, 3])
  store.updateChapterContent('<p>写好的正文</p>', slot(3)!.chapterId)
  store.updateChapter(slot(3)!.chapterId, { title: '第3集：章里改的' })
  store.updateOutlineItem(itemOf(1)!.id, { summary: '作者重写的' })
  store.updateOutlineItem(itemOf(2)!.id, { title: '第2集：火漆' })
  await outlines.generateGroup('fusion-group-1-10', '', { start: 1, end: 3, isRewrite: true })
  const contested = () => contestedItems(store, studio.board!, studio.board!.episodes).map(({ id }) => id)
  expect(contested()).toEqual([itemOf(1)?.id, itemOf(2)?.id])

  sync([1, 2, 3], true)
  expect([1, 2, 3].map((number) => [itemOf(number)?.summary, ...titlesOf(number)])).toEqual([
    ['作者重写的', '第1集：甲', '第1集：甲'],
    ['过江。', '第2集：火漆', '第2集：火漆'],
    ['过江。', '第3集：渡口', '第3集：章里改的'],
  ])
  // What was kept is still the author's when the next outline comes.
  await outlines.generateSingleEpisode(1, '')
  expect(contested()).toEqual([itemOf(1)?.id])
  sync([1])
  expect([itemOf(1)?.summary, ...titlesOf(1)]).toEqual(['过江。', '第1集：渡口', '第1集：渡口'])

  // Whoever goes on writing on the board has seen what the project says.
  store.updateOutlineItem(itemOf(3)!.id, { summary: '作者又改' })
  const { title, conflict, summary } = itemOf(3)!
  const text = { title, conflict, summary: '画布上接着改' }
  studio.updateState((board) => editOutline(board, 3, text, { title, conflict, summary }))
  expect(contested()).toEqual([])

  const [volume] = store.outlineVolumes
  store.updateOutlineVolume(volume!.id, { summary: `${volume?.summary}\n作者的总述` })
  sync([3])
  expect(store.outlineVolumes[0]?.summary).toContain('作者的总述')
  expect(told.at(-1)).toContain('剧情合集里有改过的内容')
})

test('an older board does not take its own outlines for the words of others', async () => {
  const { store, studio, sync, put, slot, outlines, told } = await openBoard()
  for (const number of [1, 2, 3]) put(number, { draft: aDraft({ title: `第${number}集：甲`, summary: '旧' }) })
  sync([1, 2, 3])
  for (const number of [1, 2, 3]) put(number, { written: undefined })
  studio.updateState((board) => changeGroup(board, 'fusion-group-1-10', ({ writtenCollection: _, ...group }) => group))
  store.updateOutlineItem(slot(2)!.outlineItemId, { summary: '作者重写的' })
  await outlines.generateGroup('fusion-group-1-10', '', { start: 1, end: 3, isRewrite: true })
  expect(contestedItems(store, studio.board!, studio.board!.episodes).map(({ id }) => id)).toEqual([
    slot(2)?.outlineItemId,
  ])
  studio.undo()
  expect(slot(1)).toMatchObject({
    appliedAt: expect.stringMatching(/./),
    draft: { summary: '旧', status: 'confirmed' },
  })
  studio.redo()
  sync([1, 2, 3], true)
  expect(store.outlineVolumes[0]?.summary).toMatch(/过江。.*作者重写的.*过江。/s)
  expect(told.join()).not.toContain('剧情合集里有改过的内容')
})

test('an episode that its author has taken out of the plan is written only when he asks for it alone', async () => {
  const { store, studio, sync, put, slot, outlines, scripts, asked } = await openBoard()
  for (const number of [1, 2, 3]) put(number, { draft: aDraft({ title: `第${number}集：甲${number}` }) })
  sync([1, 2, 3])
  await store.deleteOutlineItem(slot(2)!.outlineItemId)
  const { episodes } = studio.board!
  const isWhole = (count: number) => hasAllOutlines({ ...studio.board!, episodes: episodes.slice(0, count) }, store)
  expect([3, 4].map(isWhole)).toEqual([true, false])
  await outlines.generateOutlineRange({ start: 1, end: 3, isRewrite: true })
  expect(asked.splice(0)).toEqual([['short-drama-fusion-outline-batch', [1, 3]]])
  await outlines.generateOutlineRange({ start: 1, end: 3 })
  await scripts.generateSelectedEpisodeRange(1, 3)
  expect(asked.map(([, number]) => number)).toEqual([1, 3])
  await scripts.generateEpisodeScript(2)
  expect(asked).toHaveLength(3)
})

test('only what is missing is ordered; a rewrite can be taken back', async () => {
  const { studio, outlines, scripts, slot, put, asked, told } = await openBoard()
  for (let number = 1; number <= 20; number++) {
    if (number !== 7)
      put(number, { draft: aDraft({ summary: '写好的' }), scriptDraft: aScript({ screenplay: '写好的' }) })
  }
  await outlines.generateOutlineRange({ start: 1, end: 20 })
  await outlines.generateGroup('fusion-group-1-10', '', { start: 1, end: 10 })
  expect(asked).toEqual([['short-drama-fusion-outline-batch', [7]]])
  expect(told.at(-1)).toBe('第1-10集没有需要生成的集纲。')

  await outlines.generateOutlineRange({ start: 1, end: 2, isRewrite: true })
  await scripts.generateSelectedEpisodeRange(11, 11, { isRewrite: true })
  const texts = () => [slot(1)?.draft?.summary, slot(11)?.scriptDraft?.screenplay, slot(7)?.draft?.summary]
  expect(texts()).toEqual(['过江。', '第11集正文', '过江。'])
  studio.undo()
  studio.undo()
  expect(texts()).toEqual(['写好的', '写好的', '过江。'])
})

test('a step back leaves scripts in their chapters, and brings back what they have replaced there', async () => {
  const told: string[] = []
  const { store, studio, scripts, write, put, slot } = await openBoard(({ context }) => {
    told.push(JSON.stringify(context.neighborEpisodes))
    return {}
  })
  for (const number of [1, 2]) {
    put(number, {
      draft: aDraft({ title: `第${number}集：甲` }),
      scriptDraft: aScript({ screenplay: `初稿${number}` }),
    })
    await write(number)
  }
  const chapterId = slot(2)!.chapterId
  store.updateChapterContent('<p>作者改过的</p>', chapterId)
  await scripts.generateSelectedEpisodeRange(1, 2, { isRewrite: true })
  await write(1)
  await write(2)
  const state = () => [1, 2].map((number) => [slot(number)?.scriptDraft?.status, slot(number)?.scriptDraft?.screenplay])
  const present = ['第1集正文', '第2集正文'].map((text) => ['confirmed', text])
  const former = ['初稿1', '作者改过的'].map((text) => ['candidate', text])
  const after = (step: 'undo' | 'redo') => {
    studio[step]()
    return state()
  }
  expect([after('undo'), after('undo'), after('redo'), after('undo')]).toEqual([present, former, present, former])
  while (studio.canUndo) expect(after('undo')).toEqual(former)
  put(3, { draft: aDraft() })
  await scripts.generateEpisodeScript(3)
  expect(told.at(-1)).toContain('第2集正文')
  await write(2)
  expect([slot(2)?.scriptDraft?.status, store.chapters.find(({ id }) => id === chapterId)?.content]).toEqual([
    'confirmed',
    '<p>作者改过的</p>',
  ])
  expect(studio.undo()).toBe(WRITING)
})

test.each([
  ['a script that was never there', false],
  ['its former text', true],
])('where steps back bring %s, orders go on from what the drama has', async (_, wasThere) => {
  const told: string[] = []
  const { studio, outlines, scripts, put, write } = await openBoard(({ task, context }) => {
    const number = told.push(JSON.stringify(context))
    const script = { screenplay: `稿${number}。`, continuityLedger: `稿${number}。之后` }
    return task === 'short-drama-fusion-script' ? { result: { script } } : {}
  })
  put(1, { draft: aDraft({ title: '第1集：甲', summary: '过江。', endingHook: '灯灭了。' }) })
  await scripts.generateEpisodeScript(1)
  if (wasThere) await write(1)
  await outlines.generateSingleEpisode(1, '')
  await scripts.generateEpisodeScript(1)
  await write(1)
  studio.undo()
  studio.undo()
  await outlines.generateSingleEpisode(2, '')
  await scripts.generateEpisodeScript(2)
  await scripts.generateEpisodeScript(1, '短一点')
  studio.undo()
  await outlines.generateSingleEpisode(1, '')
  await outlines.generateGroup('fusion-group-1-10', '', { start: 1, end: 1, isRewrite: true })
  const textsIn = (context: string) => [...new Set(context.match(/稿[13]。/g))]
  expect(told.slice(3).map(textsIn)).toEqual([['稿3。'], ['稿3。'], ['稿1。'], ['稿3。'], ['稿3。']])
})

test('a rewrite is taken back as a whole, also by an author who was in another work meanwhile', async () => {
  const { store, studio, scripts, put, slot } = await openBoard(() => {
    void store.openProject('p1')
    return {}
  })
  const projectId = store.selectedProjectId
  for (const number of [1, 2]) put(number, { draft: aDraft(), scriptDraft: aScript({ screenplay: '作者改过的' }) })
  await scripts.generateSelectedEpisodeRange(1, 2, { isRewrite: true })
  expect([store.selectedProjectId, studio.canUndo]).toEqual(['p1', false])
  await store.openProject(projectId)
  const texts = () => [1, 2].map((number) => slot(number)?.scriptDraft?.screenplay)
  expect(texts()).toEqual(['第1集正文', '第2集正文'])
  studio.undo()
  expect(texts()).toEqual(['作者改过的', '作者改过的'])
})

test.each<[string, (store: AppStore, chapterId: string) => unknown]>([
  ['deleted', (store, chapterId) => store.createChapter() && store.deleteChapters([chapterId])],
  [
    'deleted by the team and kept as a copy',
    (store, id) => store.updateChapter(id, { title: conflictCopyTitle('甲') }),
  ],
])('a script whose chapter was %s is written again, and told to nobody', async (_, remove) => {
  const told: string[] = []
  const { store, write, put, slot, scripts } = await openBoard(({ context }) => {
    told.push(JSON.stringify(context))
    return {}
  })
  for (const number of [1, 2]) put(number, { draft: aDraft({ title: `第${number}集：甲`, summary: '过江。' }) })
  await scripts.generateEpisodeScript(1)
  await write(1)
  const former = slot(1)!.chapterId
  remove(store, former)
  await scripts.generateEpisodeScript(2)
  expect(told[1]).not.toContain('第1集正文')
  await scripts.generateSelectedEpisodeRange(1, 2)
  expect(told).toHaveLength(3)
  await write(1)
  expect(slot(1)!.chapterId).not.toBe(former)
})

test('an episode that was written in its chapter is not ordered again, and the next one goes on from it', async () => {
  const told: string[] = []
  const { store, sync, put, slot, scripts, asked } = await openBoard(({ context }) => {
    told.push(JSON.stringify(context))
    return {}
  })
  for (const number of [1, 2]) put(number, { draft: aDraft({ title: `第${number}集：甲`, summary: '过江。' }) })
  sync([1])
  store.createChapterFromOutlineItem(store.outlineItems.find(({ id }) => id === slot(1)!.outlineItemId)!)
  expect(scriptProgress(asInProject(store, slot(1)!)).fill).toBe('open')
  const { id } = store.chapters.find(({ outlineItemId }) => outlineItemId === slot(1)!.outlineItemId)!
  store.updateChapterContent('<p>她自己写的一集</p>', id)
  expect(scriptProgress(asInProject(store, slot(1)!)).fill).toBe('full')
  // Nor is its outline, of which a plot was taken away.
  put(1, { dirty: true })
  await scripts.generateSelectedEpisodeRange(1, 2)
  expect(asked.map(([, number]) => number)).toEqual([2])
  await scripts.generateEpisodeScript(1, '短一点')
  for (const context of told) expect(context).toContain('她自己写的一集')
})

test.each(['on the board', 'in its chapter'])('what is written %s keeps its outline', async (where) => {
  const told: AiTaskPayload['context'][] = []
  const { store, studio, sync, write, put, slot, outlines, scripts, asked } = await openBoard(({ context }) => {
    told.push(context)
    return {}
  })
  for (const number of [1, 2, 3]) put(number, { draft: aDraft({ title: `第${number}集：甲`, summary: '沉船。' }) })
  put(2, { sourceBlocks: [aBlock('当票')] })
  sync([1, 2, 3])
  await scripts.generateEpisodeScript(2)
  if (where === 'on the board') await write(2)
  else store.updateChapterContent('<p>第2集正文</p>', slot(2)!.chapterId)
  studio.updateState((board) => moveBetweenEpisodes(board, { episodeNumber: 2, blockId: '当票' }, 3))
  expect([slot(2)?.dirty, slot(3)?.dirty]).toEqual([true, true])

  await outlines.generateGroup('fusion-group-1-10', '', { start: 1, end: 10 })
  expect(asked.at(-1)?.[1]).toEqual([3, 4, 5, 6, 7, 8, 9, 10])
  expect(JSON.stringify(told.at(-1)?.previousEpisodes)).toContain('第2集正文')
  expect([slot(2)?.draft?.summary, slot(3)?.draft?.summary]).toEqual(['沉船。', '过江。'])
  const [group] = studio.board!.groups
  const episodes = groupEpisodes(group!, studio.board!).map((episode) => asInProject(store, episode))
  expect(reviewStatusOf(group!, episodes)).toBe('ready')
  studio.undo()
  expect(slot(3)?.draft?.summary).toBe('沉船。')
  studio.redo()

  // Nothing else is out of date, so whoever agrees to a rewriting has just this one made, of its text.
  await outlines.generateGroup('fusion-group-1-10', '', { start: 1, end: 10, isRewrite: true })
  expect(asked.at(-1)?.[1]).toEqual([2])
  const written = { screenplay: expect.stringMatching(/第2集正文$/) }
  expect(told.at(-1)).toMatchObject({ episodes: [{ currentDraft: written }] })
  sync([2])
  studio.undo()
  studio.undo()
  sync([2])
  expect(bookOf(store).itemOf(slot(2))?.summary).toBe('沉船。')
})

test.each([
  ['第1集：银线', '第1集：银线'],
  ['第1集', '第1集：渡口'],
])('the outline of a text that is called %s is called %s', async (title, planned) => {
  const { store, sync, outlines } = await openBoard()
  const written = store.createChapter()
  store.updateChapter(written, { title, outlineItemId: '' })
  store.updateChapterContent('<p>队友写好的正文</p>', written)
  await outlines.generateSingleEpisode(1, '')
  sync([1])
  expect(store.outlineItems.map((item) => item.title)).toEqual([planned])
  expect(bookOf(store).chapterOf(store.outlineItems[0]!.id)?.id).toBe(written)
})

test('what stands in the project in the place of an episode is told, counted and not ordered again', async () => {
  const told: string[] = []
  const { store, studio, sync, slot, outlines, scripts, asked } = await openBoard(({ context }) => {
    told.push(JSON.stringify(context))
    return {}
  })
  const [volume] = store.outlineVolumes
  const own = store.createOutlineItem({ volumeId: volume!.id, title: '第1集：空船', summary: '作者写的集纲' })
  const named = store.createOutlineItem({ volumeId: volume!.id, title: '第2集：沉船夜' })
  // As it comes from a teammate, whose plan stays with him.
  const written = store.createChapter()
  store.updateChapter(written, { title: '第3集：银线', summary: '队友的剧情', outlineItemId: '' })
  store.updateChapterContent('<p>队友写好的正文</p>', written)
  await outlines.generateOutlineRange({ start: 1, end: 4 })
  expect(asked).toEqual([['short-drama-fusion-outline-batch', [2, 4]]])
  for (const text of ['作者写的集纲', '沉船夜', '队友的剧情', '队友写好的正文']) expect(told[0]).toContain(text)
  await scripts.generateSelectedEpisodeRange(3, 4)
  expect(asked.slice(1)).toEqual([['short-drama-fusion-script', 4]])

  expect(contestedItems(store, studio.board!, studio.board!.episodes).map(({ id }) => id)).toEqual([named])
  sync([1, 2], true)
  const items = () => store.outlineItems.map(({ id, title, summary }) => [id, title, summary])
  expect(items()).toEqual([
    [own, '第1集：空船', '作者写的集纲'],
    [named, '第2集：沉船夜', '过江。'],
  ])
  // A text has its new outline, whatever that is called.
  await outlines.generateSingleEpisode(3, '')
  sync([3])
  expect(bookOf(store).chapterOf(slot(3)!.outlineItemId)?.id).toBe(written)
  // Another outline replaces the author's own only when he says so.
  await outlines.generateSingleEpisode(1, '')
  expect(contestedItems(store, studio.board!, [slot(1)!])).toHaveLength(1)
})

test.each([
  ['第3集：雨夜', '她自己写的一集', true],
  ['第3集：雨夜', '', true],
  ['第3集：新分集', '她自己写的一集', true],
  // By its name or by the number alone, as in a file, it is the planned one.
  ['第3集：甲3', '她自己写的一集', false],
  ['第3集：剧情节点', '她自己写的一集', false],
])('an own “%s” with the text “%s” stays between the planned ones: %s', async (title, text, isOwn) => {
  const told: string[] = []
  const { store, studio, write, put, slot, scripts, asked, ...board } = await openBoard(({ context }) => {
    told.push(JSON.stringify(context))
    return {}
  })
  for (const number of [1, 2, 3, 4])
    put(number, { draft: aDraft({ title: `第${number}集：甲${number}`, summary: '过江。' }) })
  for (const number of [1, 2]) put(number, { scriptDraft: aScript({ screenplay: `第${number}集正文` }) })
  await write(1)
  await write(2)
  const own = store.createChapter()
  store.updateChapter(own, { title })
  store.updateChapterContent(text, own)
  studio.takeOver()
  await scripts.generateSelectedEpisodeRange(3, 4)
  expect(asked.map(([, number]) => number)).toEqual(isOwn ? [3, 4] : [4])
  expect(told[0]).toContain(text)
  for (const number of isOwn ? [3, 4] : [4]) await write(number)
  expect(board.told.at(-1)).toBe(`第${isOwn ? 5 : 4}集剧本已确认并写入正式正文。`)
  expect(store.chapters.slice(2).map((chapter) => chapter.title)).toEqual(
    isOwn ? [title, '第4集：甲3', '第5集：甲4'] : [title, '第4集：甲4'],
  )
  expect([store.chapters[2]?.content, slot(3)?.chapterId === own]).toEqual([text, !isOwn])
})

test("an author's own epilogue stays behind the episodes that are still to be planned", async () => {
  const { store, studio, put, sync, outlines, asked } = await openBoard()
  for (const number of [1, 2])
    put(number, { draft: aDraft({ title: `第${number}集：甲${number}`, summary: '过江。' }) })
  sync([1, 2])
  store.createOutlineItem({ title: '尾声', summary: '多年以后。' })
  await outlines.generateOutlineRange({ start: 1, end: 20 })
  expect(asked.flatMap(([, numbers]) => numbers)).toEqual(Array.from({ length: 17 }, (_, at) => at + 3))
  sync([3])
  expect(store.outlineItems.map(({ title }) => title).slice(2)).toEqual(['第3集：渡口', '第4集：尾声'])
  expect(studio.board?.episodes.at(-1)?.draft?.summary).toBe('多年以后。')
})

test.each([
  ['a text and no plot', '', '她自己写的一集'],
  ['a text and a plot', '仇人都在席上。', '她自己写的一集'],
  ['a plot and no text', '仇人都在席上。', ''],
])('an own node with %s keeps no script that was ordered from its place', async (_, summary, text) => {
  const { store, studio, write, put, scripts, asked, told } = await openBoard()
  for (const number of [1, 2, 3])
    put(number, { draft: aDraft({ title: `第${number}集：甲${number}`, summary: '过江。' }) })
  const own = store.createOutlineItem({ title: '第1集：夜宴', summary })
  store.updateChapterContent(text, bookOf(store).chapterOf(own)!.id)
  await scripts.generateSelectedEpisodeRange(1, 3)
  expect(asked.map(([, number]) => number)).toEqual([1, 2, 3])
  for (const number of [2, 1, 3]) await write(number)
  const titles = ['第1集：夜宴', '第2集：甲1', '第3集：甲2', '第4集：甲3']
  expect([store.outlineItems, store.chapters].map((units) => units.map(({ title }) => title))).toEqual([titles, titles])
  expect(bookOf(store).chapterOf(own)?.content).toBe(text)
  expect([told.at(-1), studio.board?.episodes.filter(({ appliedAt }) => appliedAt).length]).toEqual([
    '第4集剧本已确认并写入正式正文。',
    3,
  ])
})

test('a group is ready to be confirmed once it has all its outlines', async () => {
  const { studio, outlines } = await openBoard()
  const group = () => studio.board!.groups[0]!
  const status = () => reviewStatusOf(group(), groupEpisodes(group(), studio.board!))
  await outlines.generateSingleEpisode(1, '')
  expect(status()).toBe('stale')
  const label = reviewStatusLabel(group(), groupEpisodes(group(), studio.board!), fusionWords('short-drama'))
  expect(label).toBe('集纲 1/10')
  await outlines.generateGroup('fusion-group-1-10', '', { start: 1, end: 10 })
  expect(status()).toBe('ready')
})

test('a request follows what its project has settled, and calls people as they are called now', async () => {
  const told: AiTaskPayload['context'][] = []
  const { store, studio, outlines, scripts } = await openBoard(({ context }) => {
    told.push(context)
    return {}
  })
  const wish = '要'.repeat(3000)
  const characterId = store.createCharacter({ name: '沈舟' })
  store.updateProject(store.selectedProjectId, { writingStylePrompt: '不写梦境' })
  const person = { ...normalizeCharacter({ id: 'a', name: '沈砚' }, 0), characterId }
  const boatman = normalizeCharacter({ id: 'b', name: '船夫' }, 1)
  studio.updateState((board) => ({ ...board, adaptationCharacterLedger: [person, boatman], globalInstruction: wish }))
  // An older board does not know his card.
  store.saveCharacterForm(store.createCharacter({ name: '船夫' }), { name: '老周', tags: [] })
  await outlines.generateSingleEpisode(1, '')
  await scripts.generateEpisodeScript(1)
  expect(told).toMatchObject([
    { writingWishes: '不写梦境', renamedCharacters: ['沈砚现名沈舟', '船夫现名老周'], globalInstruction: wish },
    { writingWishes: '不写梦境', renamedCharacters: ['沈砚现名沈舟', '船夫现名老周'], userPrompt: wish },
  ])
})

test('a request is told the cards and settings of its project, and nothing that lies behind its episode', async () => {
  const told: object[] = []
  const { store, sync, put, slot, outlines, scripts } = await openBoard(({ context }) => {
    told.push(context)
    return {}
  })
  for (const number of [4, 20]) put(number, { draft: aDraft({ title: `第${number}集：甲`, summary: '过江。' }) })
  sync([20])
  store.createCharacter({ name: '沈砚', description: '哑巴' })
  store.createWorldviewEntry({ type: '法则', title: '官秤', content: '一斤十八两' })
  store.createPlotThread({ title: '凶手', description: '是船夫', openedInChapterId: slot(20)!.chapterId })
  await outlines.generateSingleEpisode(2, '')
  sync([4])
  store.createPlotThread({ title: '铜铃', description: '是谁的', openedInChapterId: slot(4)!.chapterId })
  await scripts.generateEpisodeScript(2)
  await outlines.generateGroup('fusion-group-1-10', '', { start: 5, end: 6 })
  const people = [expect.objectContaining({ name: '沈砚', description: '哑巴' })]
  const known = { characters: people, worldviewEntries: [{ title: '官秤', content: '一斤十八两' }] }
  const threads = [expect.objectContaining({ title: '铜铃' })]
  expect(told).toMatchObject([
    { ...known, plotThreads: [] },
    { ...known, plotThreads: [] },
    { ...known, plotThreads: threads },
  ])
})

test('a script of other material is refused; confirming an earlier one drops the later snapshots', async () => {
  const { store, studio, write, told, put, slot, scripts } = await openBoard()
  studio.updateState((board) => placeAdaptationCard(board, aCard('card', 1, 9), 1))
  for (const number of [1, 5, 7]) put(number, { draft: aDraft({ title: `第${number}集：甲`, summary: '过江。' }) })
  for (const number of [1, 5, 7]) await scripts.generateEpisodeScript(number)
  const through = () => studio.board?.continuitySnapshots.map(({ throughEpisode }) => throughEpisode)
  await write(7)
  await write(5)
  expect([through(), studio.board?.activeContinuitySnapshot?.authoritativeEpisodeNumbers]).toEqual([[5], [5]])
  expect(store.chapters.map(({ title, content }) => [title, content])).toEqual([
    ['第5集：甲', '<p>第5集正文</p>'],
    ['第7集：甲', '<p>第7集正文</p>'],
  ])

  put(1, { sourceBlocks: [aBlock('other')] })
  await write(1)
  expect(told.at(-1)).toBe('本集正文候选与当前剧情卡/分配计划不一致，请重新生成。')
  expect([slot(1)?.scriptDraft?.status, store.chapters.length]).toEqual(['stale', 2])
})

test('a script goes into the project with the names that its people have by then', async () => {
  const { store, put, write, slot } = await openBoard()
  const lead = store.createCharacter({ name: '沈青梧' })
  const other = store.createCharacter({ name: '陆长安' })
  store.createPropItem({ name: '素灯', aliases: ['旧灯'] })
  const screenplay = '沈青梧（停步）：谁？\n阿满：青梧姐，旧灯。\n陆长安：长安城到了。'
  put(1, { draft: aDraft(), scriptDraft: aScript({ screenplay }) })
  store.updateCharacter(lead, { name: '沈昭宁' })
  store.updateCharacter(other, { name: '陆远舟' })
  await write(1)
  const text = store.chapters.find(({ id }) => id === slot(1)?.chapterId)?.content
  expect(text).toBe('<p>沈昭宁（停步）：谁？</p><p>阿满：昭宁姐，旧灯。</p><p>陆远舟：长安城到了。</p>')
})

test('a text that arrives while the old one is put aside is not written over', async () => {
  const { store, write, told, put, scripts } = await openBoard()
  put(1, { draft: aDraft({ title: '第1集：甲', summary: '过江。' }) })
  await scripts.generateEpisodeScript(1)
  await write(1)
  const keepVersion = store.saveChapterVersion
  vi.spyOn(store, 'saveChapterVersion').mockImplementation(async (chapterId, projectId) => {
    const saved = await keepVersion(chapterId, projectId)
    store.updateChapterContent('<p>队友写的</p>', chapterId)
    return saved
  })
  await write(1)
  expect(store.chapters.map(({ content }) => content)).toEqual(['<p>队友写的</p>'])
  expect(told.at(-1)).toContain('没有写入')
})

test('on a full disk no script counts as written, whichever save fails', async () => {
  const { store, host, write, told, put, slot, scripts } = await openBoard()
  const isFull = { success: false, error: '磁盘可用空间不足' } as const
  put(1, { draft: aDraft({ title: '第1集：甲', summary: '过江。' }) })
  await scripts.generateEpisodeScript(1)
  for (const save of [host.api.saveWorkspace, host.api.mutateWorkspaceBatch]) {
    const whole = save.getMockImplementation() as never
    save.mockResolvedValue(isFull as never)
    await write(1)
    expect([told.at(-1), slot(1)?.scriptDraft?.status]).toEqual([expect.stringContaining(isFull.error), 'candidate'])
    save.mockImplementation(whole)
  }
  await write(1)
  expect(slot(1)?.scriptDraft?.status).toBe('confirmed')
  expect(host.chapter(store.selectedProjectId, slot(1)!.chapterId)?.content).toBe('<p>第1集正文</p>')
})

test('the next script goes on from what its author has made of the project', async () => {
  const told: string[] = []
  const { store, write, sync, put, slot, scripts, outlines } = await openBoard(({ task, context }) => {
    told.push(JSON.stringify(context))
    if (task !== 'short-drama-fusion-script') return {}
    const episode = `第${context.episodeNumber}集`
    return { result: { script: { screenplay: `${episode}正文`, continuityLedger: `${episode}账本` } } }
  })
  for (const number of [1, 2]) {
    put(number, { draft: aDraft({ title: `第${number}集：甲`, summary: '旧集纲', endingHook: '旧钩子' }) })
  }
  await scripts.generateEpisodeScript(1)
  await write(1)
  sync([2])
  store.updateChapterContent('<p>第1集：改了名</p><p>第1集正文</p>', slot(1)!.chapterId)
  await scripts.generateEpisodeScript(2)
  expect(told[1]).toMatch(/第1集账本.*旧钩子|旧钩子.*第1集账本/)

  store.updateOutlineItem(slot(2)!.outlineItemId, { summary: '改写的集纲' })
  store.updateChapterContent('<p>改写的结尾</p>', slot(1)!.chapterId)
  await scripts.generateEpisodeScript(2, '短一点')
  expect(told[2]).toContain('改写的集纲')
  expect(told[2]?.match(/改写的结尾/g)?.length).toBeGreaterThan(1)
  expect(told[2]).not.toMatch(/第1集正文|第1集账本|旧钩子/)
  expect(told[2]).toContain('（正文结尾：改写的结尾）（原计划，正文可能已改）旧集纲')
  await write(2)
  expect(slot(2)?.scriptDraft?.status).toBe('confirmed')

  put(2, { draft: aDraft({ summary: '新集纲' }) })
  store.updateChapterContent('<p>又改写了</p>', slot(2)!.chapterId)
  await outlines.generateSingleEpisode(3, '')
  expect(told.at(-1)).not.toContain('第2集账本')
})

/** Four planned episodes, and what the request for a script tells of those beside it. */
async function openPlan() {
  const told: AiTaskPayload['context'][] = []
  const board = await openBoard(({ context }) => {
    told.push(context)
    return {}
  })
  for (const number of [1, 2, 3, 4])
    board.put(number, { draft: aDraft({ title: `第${number}集：甲${number}`, summary: `甲${number}的剧情` }) })
  const around = async (number: number) => {
    await board.scripts.generateEpisodeScript(number, '短一点')
    const titles = recordList(told.at(-1)?.neighborEpisodes).map(({ direction, title }) => `${direction} ${title}`)
    return [...titles, (told.at(-1)?.episodeOutline as FusionEpisodeSlot['draft'])?.title]
  }
  return { ...board, told, around }
}

test('what the board has not handed over yet is written for its place behind an episode of the author', async () => {
  const { store, told, around } = await openPlan()
  // A blank one is nobody's yet.
  store.updateChapter(store.createChapter(), { title: '第1集：新分集' })
  store.createOutlineItem({ title: '第2集：夜宴', summary: '仇人都在席上。' })
  store.createOutlineItem({ title: '第9集：后来', summary: '船回来了。' })
  expect(await around(1)).toEqual(['next-boundary 作者另写的“第2集：夜宴”', '第1集：甲1'])
  expect(await around(2)).toEqual(['previous 作者另写的“第2集：夜宴”', 'next-boundary 第4集：甲3', '第3集：甲2'])
  expect(told.map(({ numberNote }) => numberNote)).toEqual(['', expect.stringContaining('第2集在项目里是第3集')])
  expect(JSON.stringify(told.at(-1))).toContain('仇人都在席上。')
})

test('the book says what stands before and behind an episode', async () => {
  const { store, sync, slot, outlines, told, around } = await openPlan()
  sync([1, 2, 3, 4])
  const own = store.createOutlineItem({ title: '第3集：夜宴', summary: '仇人都在席上。' })
  const between = { title: '作者另写的“第3集：夜宴”' }
  expect(await around(2)).toEqual(['previous 第1集：甲1', `next-boundary ${between.title}`, '第2集：甲2'])
  expect(await around(3)).toEqual([`previous ${between.title}`, 'next-boundary 第5集：甲4', '第4集：甲3'])
  await outlines.generateOutlineRange({ start: 5, end: 6 })
  const [third, fourth] = ['第4集：甲3', '第5集：甲4'].map((title) => ({ title }))
  expect(told.at(-1)).toMatchObject({ previousEpisodes: [between, third, fourth] })
  await outlines.generateOutlineRange({ start: 2, end: 3, isRewrite: true })
  expect(told.at(-1)).toMatchObject({ finishedEpisodes: [between, fourth] })

  store.updateChapterContent('<p>她先到了渡口。</p>', slot(4)!.chapterId)
  store.moveOutlineItem(slot(4)!.outlineItemId, own)
  expect(await around(3)).toEqual([`previous ${between.title}`, 'next-boundary 第6集：渡口', '第4集：渡口'])
  expect(await around(2)).toEqual(['previous 第1集：甲1', 'next-boundary 第5集：甲4', '第2集：渡口'])
  expect(told.at(-1)).toMatchObject({ textBehind: { openingText: '她先到了渡口。' } })

  // One that was deleted there stands beside no other, and comes back to its place.
  await store.deleteOutlineItem(slot(2)!.outlineItemId)
  expect(await around(2)).toEqual(['previous 作者另写的“第2集：夜宴”', 'next-boundary 第3集：渡口', '第3集：渡口'])
  expect((await around(1)).slice(0, 1)).toEqual(['next-boundary 第4集：甲4'])
})

test('the scripts of a range are written as the book has them, and outlines go on from its last one', async () => {
  const { store, sync, slot, write, outlines, scripts, asked, told } = await openPlan()
  sync([1, 2, 3, 4])
  store.moveOutlineItem(slot(4)!.outlineItemId, slot(2)!.outlineItemId)
  await scripts.generateSelectedEpisodeRange(1, 4)
  expect(asked.map(([, number]) => number)).toEqual([1, 4, 2, 3])
  await outlines.generateOutlineRange({ start: 5, end: 6 })
  expect(told.at(-1)).toMatchObject({ continuityLedger: '第3集之后' })

  // What an earlier one has left may not be so any more.
  await write(2)
  store.updateChapterContent('<p>她没有上船。</p>', slot(2)!.chapterId)
  await scripts.generateEpisodeScript(3, '短一点')
  expect(told.at(-1)).toMatchObject({ continuityLedger: '（写到《第4集：甲4》为止）第4集之后' })
})

test('in a novel, what is only planned stands between the outlines of the board, and a notice does not', async () => {
  const { store, put, outlines, told } = await openPlan()
  store.createFusionProject({ projectKind: 'novel', targetEpisodeCount: 20, targetPlatform: '', dramaMode: 'domestic' })
  store.updateProject(store.selectedProjectId, { writingStylePrompt: '轻快' })
  for (const number of [1, 2])
    put(number, { draft: aDraft({ title: `第${number}章：甲${number}`, summary: '过江。' }) })
  store.createOutlineItem({ title: '第2章：夜宴', summary: '仇人都在席上。' })
  const notice = store.createChapter()
  store.updateChapter(notice, { title: '请假条', outlineItemId: '' })
  store.updateChapterContent('<p>今天停更一天。</p>', notice)
  await outlines.generateSingleEpisode(3, '')
  expect(recordList(told.at(-1)?.neighborEpisodes).map(({ title }) => title)).toEqual([
    ...['第1章：甲1', '作者另写的“第2章：夜宴”', '第3章：甲2'],
    ...[undefined, undefined],
  ])
})

test('the plan of a novel goes on with its own numbers, whatever chapters its author has written', async () => {
  const { store, studio, put, slot, sync } = await openBoard()
  store.createFusionProject({ projectKind: 'novel', targetEpisodeCount: 20, targetPlatform: '', dramaMode: 'domestic' })
  for (const number of [1, 2, 3, 4]) put(number, { draft: aDraft({ title: `第${number}章：甲${number}` }) })
  sync([1])
  store.updateChapter(store.createChapter(), { title: '第4章：夜宴' })
  sync([2, 3])
  expect(store.outlineItems.map(({ title }) => title)).toEqual(['第1章：甲1', '第2章：甲2', '第3章：甲3'])
  // A deleted one leaves a gap, as everywhere in a novel.
  await store.deleteOutlineItem(slot(3)!.outlineItemId)
  sync([4])
  expect(store.outlineItems.at(-1)?.title).toBe('第4章：甲4')
  // Half of a chapter is no story of his own.
  store.updateChapter(store.createChapter(), { outlineItemId: store.outlineItems[0]!.id })
  expect(ownBeside(store, studio.board!)).toEqual([])
})

test('nothing goes on from an episode that its author has deleted', async () => {
  const { store, sync, put, slot, told, around } = await openPlan()
  sync([1, 2])
  const [first, second] = ['第1集账本', '第2集账本'].map((continuityLedger) => aScript({ continuityLedger }))
  put(1, { scriptDraft: first })
  put(2, { scriptDraft: second })
  useFusionBoard().updateState((board) => ({ ...board, continuityLedger: '第2集账本' }))
  for (const number of [3, 4]) put(number, { draft: null })
  await store.deleteOutlineItem(slot(2)!.outlineItemId)
  expect((await around(3))[0]).toBe('previous 第1集：甲1')
  expect(JSON.stringify(told.at(-1))).not.toContain('第2集账本')
})

test('behind the last episode of the board its author may go on', async () => {
  const { store, sync, put, told, around } = await openPlan()
  put(20, { draft: aDraft({ title: '第20集：甲20', summary: '过江。' }) })
  sync([20])
  await around(20)
  expect(told.at(-1)).toMatchObject({ targetEpisodeCount: 20, textBehind: null })
  const last = store.createOutlineItem({ title: '第21集：后来', summary: '船回来了。' })
  store.updateChapterContent('<p>船靠了岸。</p>', bookOf(store).chapterOf(last)!.id)
  await around(20)
  expect(told.at(-1)).not.toHaveProperty('targetEpisodeCount')
  expect(told.at(-1)).toMatchObject({ textBehind: { openingText: '船靠了岸。' } })
})

test('a board without plots and wishes asks for them before it buys anything, and the work is called by its name', async () => {
  const titles: unknown[] = []
  const { store, outlines, scripts, asked, told } = await openBoard(({ context: { projectTitle } }) => {
    titles.push(projectTitle)
    return {}
  })
  store.updateProject(store.selectedProjectId, { writingStylePrompt: '' })
  await outlines.generateOutlineRange({ start: 1, end: 20 })
  await scripts.generateSelectedEpisodeRange(1, 20)
  expect([asked, told.map((text) => text.slice(0, 10))]).toEqual([[], Array(2).fill('融合画布上还没有剧情')])
  await outlines.generateSingleEpisode(1, '渡口重逢')
  store.updateProject(store.selectedProjectId, { title: '灯船' })
  await outlines.generateOutlineRange({ start: 2, end: 3 })
  expect(titles).toEqual([undefined, '灯船'])
})

test('a wish for some of the episodes binds their scripts alone, and leaves what is asked of all', async () => {
  const wishes: unknown[] = []
  const { studio, outlines, scripts, slot } = await openBoard(({ context: { userPrompt, episodeOutline } }) => {
    wishes.push([userPrompt, (episodeOutline as FusionEpisodeSlot['draft'] | undefined)?.instruction])
    return {}
  })
  const ofAll = '全书理解：船夫是证人。\n不写梦境。'
  await outlines.generateOutlineRange({ start: 1, end: 20 }, ofAll)
  await outlines.generateOutlineRange({ start: 11, end: 12, isRewrite: true }, `${ofAll}\n女主当众揭开身份`)
  expect([studio.board?.globalInstruction, slot(11)?.draft?.instruction]).toEqual([ofAll, '女主当众揭开身份'])
  await scripts.generateEpisodeScript(3)
  await scripts.generateEpisodeScript(11)
  expect(wishes.slice(-3)).toEqual([
    ['女主当众揭开身份', undefined],
    [ofAll, ''],
    [ofAll, '女主当众揭开身份'],
  ])
})

test('a plot that its author has typed in a blank episode is replaced only when he says so', async () => {
  const { store, studio, sync, outlines } = await openBoard()
  store.updateChapter(store.createChapter(), { title: '第2集：新分集', summary: '她烧了账本。' })
  for (const keeps of [true, false]) {
    await outlines.generateOutlineRange({ start: 1, end: 3, isRewrite: !keeps })
    const contested = contestedItems(store, studio.board!, studio.board!.episodes)
    expect(contested).toMatchObject([{ title: '第2集：新分集', summary: '她烧了账本。' }])
    sync([1, 2, 3], keeps)
    const plots = ['过江。', keeps ? '她烧了账本。' : '过江。', '过江。']
    for (const list of [store.chapters, store.outlineItems]) expect(list.map(({ summary }) => summary)).toEqual(plots)
  }
})
