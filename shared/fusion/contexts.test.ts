import { normalizeCharacter, normalizeRelationship } from '@shared/adaptation/characters'
import type { AdaptationSourceEvidence } from '@shared/adaptation/source-evidence'
import { normalizeStageCandidate } from '@shared/adaptation/stages'
import { normalizeToneProfile } from '@shared/adaptation/tone'
import { expect, test } from 'vitest'
import { changeEpisode, changeGroup, ensureGroupAllocation, findEpisode, resolveFusionGroup } from './board'
import { boardBefore, buildFusionContinuitySnapshot, withLedger } from './continuity'
import { editOutline } from './edits'
import { buildFusionOutlineBatchContext, buildFusionOutlinePromptContext } from './outline-context'
import { addSingleSource, placeAdaptationCard } from './placement'
import { compactFusionEvidenceForPrompt, compactFusionOutlineStages, playedStages } from './prompt-material'
import { buildCompactFusionScriptContext } from './script-context'
import {
  currentInputFingerprint,
  episodeEvidenceOf,
  isInputFingerprintCurrent,
  withSourceHash,
} from './source-material'
import { aBlock, aBoard, aCard, aDraft, aScript } from './testing'
import type { FusionWorkspaceState } from './types'

const ASKED = { instruction: '', textRoom: 4000 }

const stages = [
  [1, 10],
  [11, 20],
  [21, 30],
].map(([targetEpisodeStart, targetEpisodeEnd], at) =>
  normalizeStageCandidate({ id: `s${at + 1}`, title: '阶段', targetEpisodeStart, targetEpisodeEnd }, at),
)

const person = (id: string, fields: object = {}) => normalizeCharacter({ id, name: id, ...fields }, 0)

const bond = (from: string, to: string, fields: object = {}) =>
  normalizeRelationship({ id: `${from}${to}`, fromCharacterId: from, toCharacterId: to, type: '敌', ...fields }, 0)

const merge = (from: string, to: string, ...affectedEpisodeNumbers: number[]) => ({
  sourceCharacterId: from,
  sourceCharacterName: from,
  targetCharacterId: to,
  targetCharacterName: to,
  transferredFunctions: [],
  affectedCardIds: [],
  affectedEpisodeNumbers,
  appliedAt: '',
})

const chapter = (chapterNumber: number, excerpt: string, ...quotes: string[]): AdaptationSourceEvidence => ({
  chapterId: `c${chapterNumber}`,
  chapterNumber,
  chapterTitle: '',
  excerpt,
  dialogueQuotes: quotes.map((text) => ({ speaker: '甲', text, sourceOffset: 0 })),
  purpose: 'event',
})

test('stages go with their cards once these are played in other episodes', () => {
  const told = (...cards: [stageId: string, start: number, end: number][]) => {
    const place = (board: FusionWorkspaceState, [stageId, start, end]: (typeof cards)[number]) =>
      placeAdaptationCard(board, { ...aCard(`${stageId}${start}`, start, end), stageId })
    const board = cards.reduce(place, { ...aBoard(), adaptationStageContract: stages })
    return playedStages(board).map((stage) => `${stage.targetEpisodeStart}-${stage.targetEpisodeEnd}`)
  }
  expect(told(['s1', 1, 4], ['s2', 12, 15])).toEqual(['1-10', '11-20', '21-30'])
  expect(told(['s1', 1, 2], ['s1', 3, 3], ['s2', 4, 6])).toEqual(['1-3', '4-6', '21-30'])
})

test.each([
  [11, ['s1', 's2']],
  [15, ['s2']],
  [20, ['s2', 's3']],
  [1, ['s1']],
  [31, []],
])('episode %i gets the stages %j', (episode, expected) => {
  expect(compactFusionOutlineStages([...stages].reverse(), episode).map(({ id }) => id)).toEqual(expected)
})

test('what the author has written of a stage and of the tone is told whole', () => {
  const wish = '灯船不能沉，'.repeat(60)
  const mustKeepRules = [...'一二三四五六七八九', wish]
  const board: FusionWorkspaceState = {
    ...aBoard(),
    adaptationStageContract: stages.map((stage) => ({ ...stage, goal: wish, protagonistEvents: mustKeepRules })),
    adaptationToneProfile: normalizeToneProfile({ mustKeepRules }),
  }
  const evidence = episodeEvidenceOf(board, [])
  const request = { board, episode: board.episodes[1]!, evidence, ...ASKED }
  expect(buildFusionOutlinePromptContext(request)).toMatchObject({
    adaptationStageContract: [{ goal: wish, protagonistEvents: mustKeepRules }],
    adaptationToneProfile: { mustKeepRules },
  })
  expect(buildCompactFusionScriptContext({ ...request, current: board, episodeNumber: 2 })).toMatchObject({
    adaptationStageContract: [{ goal: wish }],
    adaptationToneProfile: { mustKeepRules },
  })
})

test('another outline of a written chapter is told what happens in its middle, and those of many have one room', () => {
  const screenplay = `${'雨'.repeat(1400)}\n沈舟掉进江里淹死了。\n${'风'.repeat(1400)}`
  const written = { draft: aDraft(), scriptDraft: aScript({ screenplay, status: 'confirmed' }) }
  const board = [4, 5, 6].reduce((held, at) => changeEpisode(held, at, (slot) => ({ ...slot, ...written })), aBoard())
  const request = { board, ...ASKED }
  const [episode, ...episodes] = board.episodes.slice(3, 7)
  const one = buildFusionOutlinePromptContext({ ...request, episode: episode!, evidence: episodeEvidenceOf(board, []) })
  expect(JSON.stringify(one.currentDraft)).toContain('沈舟掉进江里淹死了。')
  const many = buildFusionOutlineBatchContext({ ...request, episodes, evidence: [] })
  const told = JSON.stringify(many.episodes).match(/[雨风]/g)?.length
  expect(told).toBeGreaterThan(2800)
  expect(told).toBeLessThan(ASKED.textRoom)
})

test('what was asked of an outline yields to what its author has made of it', () => {
  const draft = aDraft({ title: '第2集：渡口', summary: '她留在渡口。', instruction: '她留下' })
  const planned = changeEpisode(aBoard(), 2, (slot) => ({ ...slot, draft }))
  const edited = editOutline(planned, 2, { ...draft, summary: '她上船走了。' })
  const told = (current: FusionWorkspaceState) =>
    buildCompactFusionScriptContext({ current, episodeNumber: 2, evidence: episodeEvidenceOf(current, []) })
  expect([told(planned), told(edited)]).toMatchObject([
    { episodeOutline: { instruction: '她留下' } },
    { episodeOutline: { instruction: '（作者后来改过这份大纲，不一致处以它为准）她留下' } },
  ])
})

test('the last outlines of a group know what is played in the next one', () => {
  const board = placeAdaptationCard(aBoard(), { ...aCard('沉船', 11, 11), content: '船沉了。' })
  const request = { board, episode: board.episodes[9]!, ...ASKED }
  const { neighborEpisodes } = buildFusionOutlinePromptContext({ ...request, evidence: episodeEvidenceOf(board, []) })
  expect(neighborEpisodes).toMatchObject([{ futureSources: [{ content: '船沉了。' }] }, { episodeNumber: 12 }])
})

test('a script knows how its outline ends, and how the chapters and the card behind it do', () => {
  const end = '她推开门，灯灭了。'
  const summary = `${'雨'.repeat(3000)}\n${end}`
  const board = changeEpisode(aBoard(), 2, (slot) => ({
    ...slot,
    draft: aDraft({ summary }),
    sourceBlocks: [aBlock('卡', { content: summary })],
  }))
  const evidence = episodeEvidenceOf(board, [], [chapter(3, `${'雨'.repeat(9000)}\n${end}`)])
  const context = buildCompactFusionScriptContext({ current: board, episodeNumber: 2, evidence })
  expect(context).toMatchObject({
    episodeOutline: { summary },
    episodeSources: [{ content: expect.stringMatching(`${end}$`) }],
    sourceEvidence: [{ excerpt: expect.stringMatching(`${end}$`) }],
  })
})

test('the chapters that are told reach from the first to the last, and a line is quoted once', () => {
  const evidence = [1, 2, 3, 4].map((number) => chapter(number, '字'.repeat(2000), '你敢？'))
  const { sourceEvidence, sourceDialogueQuotes } = compactFusionEvidenceForPrompt(
    [chapter(9, ' ', '走'), ...evidence],
    2000,
  )
  expect(sourceEvidence.map(({ chapterId }) => chapterId)).toEqual(['c1', 'c4'])
  expect(sourceEvidence.every(({ excerpt }) => excerpt.length > 900 && excerpt.length <= 1000)).toBe(true)
  expect(sourceDialogueQuotes.map(({ chapterId, text }) => chapterId + text)).toEqual(['c9走', 'c1你敢？'])
})

/** Episode 9 is in the project; 甲 was merged into 林晚 there. */
function writtenBoard(): FusionWorkspaceState {
  const board = {
    ...aBoard(),
    adaptationStageContract: stages,
    adaptationCharacterLedger: [
      person('同段', { stageIds: ['s2'] }),
      person('旧人', { aliases: ['老周'] }),
      person('林晚'),
      person('路人'),
    ],
    adaptationRelationshipLedger: [
      bond('林晚', '旧人'),
      bond('林晚', '同段', { status: 'confirmed' }),
      bond('旧人', '同段', { userDecision: 'omit' }),
      bond('林晚', '路人'),
    ],
    adaptationCharacterMergeLedger: [merge('甲', '林晚', 12), merge('丙', '丁', 40)],
    adaptationOmittedCharacters: ['戊'],
  }
  const draft = aDraft({ title: '第9集：夜渡', summary: '渡口。', endingHook: '灯亮了。' })
  const scriptDraft = aScript({ title: '夜渡', screenplay: '老周：走。\n△ 船离岸', status: 'confirmed' })
  const written = changeEpisode(board, 9, (slot) => ({ ...slot, appliedAt: 'x', draft, scriptDraft }))
  return { ...written, activeContinuitySnapshot: buildFusionContinuitySnapshot(written, 9) }
}

test('the snapshot knows who was seen, also by another name, and where the last script ended', () => {
  const board = writtenBoard()
  expect(board.activeContinuitySnapshot).toMatchObject({
    authoritativeEpisodeNumbers: [9],
    activeCharacters: [{ id: '旧人', firstSeenEpisode: 9, lastSeenEpisode: 9 }],
    relationshipProgress: [],
    openThreads: ['灯亮了。'],
    resolvedBeats: ['第9集：渡口。'],
    continuityLedger: '老周：走。\n△ 船离岸',
    inputFingerprint: 'continuity-local-9-1',
  })
  const reopened = changeEpisode(board, 9, (slot) => ({ ...slot, appliedAt: '' }))
  expect(buildFusionContinuitySnapshot(reopened, 9)).toMatchObject({ episodeProgress: [], continuityLedger: '' })
})

test('a script gets who takes part, the most concerned first, and is warned of who was merged away', () => {
  const board = changeEpisode(writtenBoard(), 12, (slot) => ({
    ...slot,
    draft: aDraft({ summary: '林晚上门。' }),
    scriptDraft: aScript({ screenplay: '旧稿\n第二行' }),
  }))
  const evidence = episodeEvidenceOf(board, [{ start: 3, end: 3 }], [chapter(3, '第三章\n江上起雾。')])
  const request = { current: board, episodeNumber: 12, evidence }
  const context = buildCompactFusionScriptContext(request)
  expect(context).toMatchObject({
    adaptationCharacterLedger: [{ id: '林晚' }, { id: '旧人' }, { id: '同段' }],
    adaptationRelationshipLedger: [{ id: '林晚同段' }, { id: '林晚旧人' }],
    forbiddenCharacters: ['戊（改编中不使用）', '甲（已合并至林晚）'],
    characterMergeLedger: [{ affectsCurrentEpisode: true }],
    sourceEvidence: [{ excerpt: '第三章\n江上起雾。' }],
    previousCandidate: null,
  })
  expect(buildCompactFusionScriptContext({ ...request, includeCurrentCandidate: true })).toMatchObject({
    previousCandidate: { screenplay: '旧稿\n第二行' },
  })

  const gone = ['赵四', '钱五', '孙六', '李七', '周八', '吴九', '郑十'].map((name) => merge(name, '丁', 40))
  const current = { ...board, adaptationCharacterMergeLedger: gone }
  const rewritten = { ...request, current, rewriteInstruction: gone.map((one) => one.sourceCharacterName).join('、') }
  const { forbiddenCharacters } = buildCompactFusionScriptContext(rewritten)
  expect(forbiddenCharacters).toContain('郑十（已合并至丁）')
})

test('a request knows what came before its episode, and nothing that comes later', () => {
  const scripted = [2, 3, 5].reduce(
    (held, number) =>
      changeEpisode(held, number, (slot) => ({
        ...slot,
        appliedAt: 'x',
        draft: aDraft(),
        scriptDraft: aScript({ continuityLedger: `到第${number}集`, status: number === 3 ? 'candidate' : 'confirmed' }),
      })),
    { ...aBoard(20), continuityLedger: '集纲写到第20集' },
  )
  const before = (number: number, board = scripted) => {
    const { activeContinuitySnapshot: snapshot, continuityLedger } = boardBefore(board, number)
    return [continuityLedger, snapshot?.authoritativeEpisodeNumbers]
  }
  const outlined = changeEpisode(scripted, 9, (slot) => ({ ...slot, draft: aDraft() }))
  expect(before(2)).toEqual(['', undefined])
  expect(before(4)).toEqual(['到第3集', [2]])
  expect(before(5)).toEqual(['到第3集', [2]])
  expect(before(9)).toEqual(['集纲写到第20集', [2, 5]])
  expect(before(9, outlined)).toEqual(['到第5集', [2, 5]])
  const plan = { ...aBoard(), continuityLedger: '集纲' }
  expect(before(1, plan)).toEqual(['集纲', undefined])
  expect(
    before(
      1,
      changeEpisode(plan, 2, (slot) => ({ ...slot, draft: aDraft() })),
    ),
  ).toEqual(['', undefined])

  const ledgerAfter = (through: number) => withLedger(scripted, '新', { through, written: 'script' }).continuityLedger
  expect([ledgerAfter(3), ledgerAfter(5)]).toEqual(['集纲写到第20集', '新'])
})

test('what its author has retold is told in his words alone', () => {
  const draft = aDraft({ title: '第1集：门响', conflict: '追兵', summary: '他开门被捕。', endingHook: '镣铐落下' })
  const planned = changeEpisode({ ...aBoard(), continuityLedger: '第1集完成：他开门被捕。' }, 1, (slot) => ({
    ...slot,
    draft,
  }))
  const told = (edit: object) => {
    const board = editOutline(planned, 1, { ...draft, ...edit })
    return [findEpisode(board, 1)?.draft?.endingHook, boardBefore(board, 2).continuityLedger]
  }
  expect(told({ title: '敲门' })).toEqual(['镣铐落下', '第1集完成：他开门被捕。'])
  expect(told({ summary: '他翻窗逃走。' })).toEqual(['', ''])
})

test('an outline gets the merges nearby, and the names of all who are gone', () => {
  const board = writtenBoard()
  const contextOf = (number: number) =>
    buildFusionOutlinePromptContext({
      board,
      episode: board.episodes[number - 1]!,
      evidence: episodeEvidenceOf(board, []),
      ...ASKED,
    })
  expect(contextOf(10)).toMatchObject({
    characterMergeLedger: [{ sourceCharacterName: '甲', affectedEpisodeNumbers: [12] }],
    forbiddenCharacters: ['戊（改编中不使用）', '甲（已合并至林晚）', '丙（已合并至丁）'],
    neighborEpisodes: [
      { episodeNumber: 9, screenplayTail: '老周：走。 △ 船离岸' },
      { episodeNumber: 11 },
      { episodeNumber: 12 },
    ],
  })
  expect(contextOf(15).characterMergeLedger).toEqual([])
})

test('a batch gets each block and each chapter once', () => {
  const card = { ...aCard('card', 11, 12), content: '甲过江。' }
  const ofBook = aBlock('ten', { granularity: 'ten', startUnit: 1, endUnit: 10 })
  const held = changeGroup(writtenBoard(), 'fusion-group-11-20', (group) => ({
    ...group,
    macroSources: [ofBook, card],
  }))
  const planned = ensureGroupAllocation('fusion-group-11-20', addSingleSource(held, 12, aBlock('own')))
  const board = changeEpisode(planned, 14, (slot) => ({ ...slot, draft: aDraft({ summary: '写好的' }) }))
  const episodes = board.episodes.slice(10, 13)
  const evidence = episodes.map(() => episodeEvidenceOf(board, [{ start: 3, end: 3 }], [chapter(3, '江上起雾。')]))
  const group = resolveFusionGroup(board, 11)
  const request = { board, group, episodes, evidence, ...ASKED }
  expect(buildFusionOutlineBatchContext(request)).toMatchObject({
    episodes: [
      { episodeNumber: 11, sources: [] },
      { episodeNumber: 12, sources: [{ id: 'own' }] },
      { episodeNumber: 13, sources: [] },
    ],
    groupSources: [{ id: 'ten' }, { id: 'card' }],
    groupAllocations: episodes.map(() => ({ sourceChapterRanges: [{ start: 3, end: 3 }] })),
    sourceChapterRanges: [{ start: 3, end: 3 }],
    sourceEvidence: [{ chapterNumber: 3 }],
    previousEpisodes: [{ episodeNumber: 9 }],
    finishedEpisodes: [{ episodeNumber: 14 }],
    futureSources: [{ episodeNumber: 14 }, { episodeNumber: 15 }],
    adaptationStageContract: [{ id: 's1' }, { id: 's2' }],
  })
})

test('a stretch is planned from all blocks that lie on its group', () => {
  const ids = ['甲1', '甲2', '林晚1', '林晚2']
  const macroSources = ids.map((id) => aBlock(id, { granularity: 'ten' }))
  const board = changeGroup(aBoard(), 'fusion-group-1-10', (group) => ({ ...group, macroSources }))
  const request = { board, group: board.groups[0], episodes: [], evidence: [], ...ASKED }
  expect(buildFusionOutlineBatchContext(request).groupSources.map(({ id }) => id)).toEqual(ids)
})

test('confirming an outline does not put its script out of date, editing it does', () => {
  const withDraft = (fields: object) => changeEpisode(aBoard(), 1, (slot) => ({ ...slot, draft: aDraft(fields) }))
  const candidate = withDraft({ summary: '甲' })
  const evidence = episodeEvidenceOf(candidate, [])
  const fingerprint = currentInputFingerprint(candidate, 1, evidence)
  const fits = (board: FusionWorkspaceState) => isInputFingerprintCurrent(fingerprint, board, 1, evidence)
  expect(fits(withDraft({ summary: '甲', status: 'confirmed' }))).toBe(true)
  expect(fits(withDraft({ summary: '林晚' }))).toBe(false)
  expect(fits(changeEpisode(candidate, 1, (slot) => ({ ...slot, sourceBlocks: [aBlock('new')] })))).toBe(false)
})

test('another text of the book puts one group out of date, but not what is in the project', () => {
  const board = [9, 10, 11].reduce(
    (held, number) =>
      changeEpisode(held, number, (slot) => ({
        ...slot,
        draft: aDraft(),
        scriptDraft: aScript({ status: number === 9 ? 'confirmed' : 'candidate' }),
      })),
    aBoard(20),
  )
  const states = ({ episodes }: FusionWorkspaceState) =>
    episodes.slice(8, 11).map(({ dirty, scriptDraft }) => `${dirty} ${scriptDraft?.status}`)
  const read = withSourceHash(board, 9, 'a')
  expect(states(read)).toEqual(['false confirmed', 'false candidate', 'false candidate'])
  const changed = withSourceHash(read, 9, 'b')
  expect(states(changed)).toEqual(['true confirmed', 'true stale', 'false candidate'])
  expect(changed.groups.map(({ reviewStatus }) => reviewStatus)).toEqual(['stale', 'idle'])
})

test('the script context of episode 200 is hardly longer than that of episode 20', () => {
  const cast = Array.from({ length: 60 }, (_, at) => person(`人物${at}号`, { goal: '讨回账本'.repeat(30) }))
  const text = cast
    .map(({ name }) => `${name}在渡口等船。`)
    .join('')
    .repeat(20)
  let board: FusionWorkspaceState = {
    ...aBoard(200),
    adaptationStageContract: Array.from({ length: 20 }, (_, at) =>
      normalizeStageCandidate({ id: `s${at}`, targetEpisodeStart: at * 10 + 1, targetEpisodeEnd: at * 10 + 10 }, at),
    ),
    adaptationCharacterLedger: cast,
    adaptationRelationshipLedger: cast.slice(1).map(({ id }) => bond(cast[0]!.id, id, { description: text })),
    adaptationCharacterMergeLedger: cast.map(({ name }, at) => merge(`配角${at}`, name, at * 3)),
  }
  board = {
    ...board,
    continuityLedger: text,
    episodes: board.episodes.map((slot) => ({
      ...slot,
      appliedAt: 'x',
      sourceBlocks: Array.from({ length: 6 }, (_, at) => aBlock(`b${at}`, { content: text })),
      draft: aDraft({ summary: text, conflict: text, endingHook: text }),
      scriptDraft: aScript({ screenplay: text, continuityLedger: text, status: 'confirmed' }),
    })),
  }
  const lengthOf = (episodeNumber: number) => {
    const current = { ...board, activeContinuitySnapshot: buildFusionContinuitySnapshot(board, episodeNumber - 1) }
    const evidence = episodeEvidenceOf(
      board,
      [],
      [1, 2, 3].map((number) => chapter(number, text, text)),
    )
    return JSON.stringify(buildCompactFusionScriptContext({ current, episodeNumber, evidence })).length
  }
  expect(lengthOf(200)).toBeLessThan(lengthOf(20) * 1.2)
  expect(lengthOf(20)).toBeLessThan(50_000)
})
