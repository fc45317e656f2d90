// The samples go through the checks of a model's answers. Spoilt in one place each, they show those checks too.
import type { ModelPrompt } from '@shared/long-text-decomposition/content-errors'
import { utf8Bytes } from '@shared/long-text-decomposition/encoding'
import { readParticipants } from '@shared/long-text-decomposition/integration/participants'
import { buildIntegrationPrompt } from '@shared/long-text-decomposition/integration/prompt'
import { materializeIntegrationResult } from '@shared/long-text-decomposition/integration/result'
import { getIntegrationWireSchema, type IntegrationTopic } from '@shared/long-text-decomposition/integration/topics'
import type { CardCharacter, ReadingCard } from '@shared/long-text-decomposition/reading/card'
import { buildReadingPrompt } from '@shared/long-text-decomposition/reading/prompt'
import { buildSimpleAssetReadingPrompt } from '@shared/long-text-decomposition/reading/simple'
import { materializeReadingCard } from '@shared/long-text-decomposition/reading/validate'
import { buildEntityRegistry } from '@shared/long-text-decomposition/registry/build'
import { judgeRegistry } from '@shared/long-text-decomposition/registry/rounds'
import { chunkOf, failureOf, MODEL, SCOPE } from '@shared/long-text-decomposition/testing'
import { expect, it } from 'vitest'
import { sampleLongTextAnswer } from './answers'
import { longTextTaskType } from './material'
import { sampleLongTextCalls } from './tool-calls'

function requestOf({ system, user }: ModelPrompt, tools: object[] = []) {
  const requestBody = { instructions: system, input: user, tools }
  return { taskType: longTextTaskType(requestBody) ?? '', body: { requestBody } }
}

const answerTo = (prompt: ModelPrompt) => sampleLongTextAnswer(requestOf(prompt)) ?? ''
const fits = ({ system, user }: ModelPrompt) => utf8Bytes(system + user) < 22_000

const cards = Array.from({ length: 60 }, (_, at) => chunkOf(at + 1)).map((chunk) =>
  materializeReadingCard(answerTo(buildReadingPrompt(chunk)), chunk, SCOPE),
)
const registry = await judgeRegistry({
  ...{ registry: buildEntityRegistry(cards, SCOPE), cards, hasAssetGoals: true, fits },
  ask: async (prompt) => answerTo(prompt),
  onProgress: () => {},
})
const confirmed = {
  leadSelection: { name: '林晚' },
  stages: [{ id: 'stage-7' }],
  cards: [{}],
  referenceWorkId: 'work-1',
  sourceTitle: '渡口',
}

function integrate(topic: IntegrationTopic, spoil = (reply: string) => reply, focus: object = {}) {
  const context = { ...confirmed, ...focus }
  const { prompt, ...shown } = buildIntegrationPrompt({ topic, cards, registry, context, model: MODEL, fits })
  expect(fits(prompt)).toBe(true)
  expect(JSON.parse(prompt.user)).toMatchObject({ title: '渡口' })
  getIntegrationWireSchema(topic).parse(JSON.parse(answerTo(prompt)))
  return materializeIntegrationResult(spoil(answerTo(prompt)), { topic, registry, context, ...shown })
}

it('tells the chapters of a long book in fewer words, but not those that are asked about', () => {
  const long = cards.map((card) => ({ ...card, summary: '她上了船。'.repeat(60) }))
  const book = { ...confirmed, toneProfile: { coreTone: '冷' }, bookUnderstanding: { wholeBookSummary: '她找父亲。' } }
  const readPrompt = (limit: number, topic: IntegrationTopic, focus: object) => {
    const hasRoom = ({ system, user }: ModelPrompt) => utf8Bytes(system + user) < limit
    const request = { topic, cards: long, registry, context: { ...book, ...focus }, model: MODEL, fits: hasRoom }
    const { prompt } = buildIntegrationPrompt(request)
    expect(hasRoom(prompt)).toBe(true)
    const { chapters, notes, ...told } = JSON.parse(prompt.user)
    expect([chapters.length, notes.length > 0]).toEqual([60, true])
    return { ...told, lengths: [49, 59].map((at) => chapters[at].summary?.length) }
  }
  expect(readPrompt(50_000, 'adaptation-stages', {}).lengths).toEqual([120, 120])
  expect(readPrompt(500_000, 'adaptation-stages', {}).lengths).toEqual([300, 300])
  const focusStage = { sourceChapterStart: 26, sourceChapterEnd: 55 }
  expect(readPrompt(45_000, 'adaptation-cards', { focusStage }).lengths).toEqual([300, undefined])
  const focusCard = { sourceChapterStart: 48, sourceChapterEnd: 52 }
  for (const focus of [{ focusCard }, { coverageGaps: [{ start: 50, end: 50 }] }]) {
    const { lengths, ...told } = readPrompt(40_000, 'adaptation-cards', focus)
    expect([lengths[0], Number(lengths[1]) < 200]).toEqual([300, true])
    expect(told).toMatchObject({
      toneProfile: { coreTone: '冷' },
      bookUnderstanding: { wholeBookSummary: '她找父亲。' },
    })
  }
})

const evidence = [{ chapterTitle: '第1章', snippet: '林晚上了船。\n' }]
const importable = { assetReviewWriteEligible: true, assetReviewSidecar: { unresolvedClusters: [] } }

it.each<[IntegrationTopic, object]>([
  ['characters', { ...importable, assetPayload: { characters: [{ name: '示例人物', evidence }] } }],
  ['scenes', { ...importable, assetPayload: { scenes: [{ name: '示例场景' }] }, entityCoverageComplete: true }],
  ['props', { ...importable, assetPayload: { props: [{ name: '示例道具' }] } }],
  [
    'reference',
    {
      documents: Array(9).fill({
        sourceLabel: '渡口',
        metadata: { referenceWorkId: 'work-1', longTextEvidence: [{}] },
      }),
    },
  ],
  ['adaptation-lead', { analysis: { candidates: [{ name: '示例人物' }] } }],
  [
    'adaptation-stages',
    {
      analysis: {
        stages: [{ sourceChapterEnd: 15 }, {}, {}, { sourceChapterEnd: 60, targetEpisodeEnd: 80 }],
        toneProfile: { humorLevel: 20 },
      },
    },
  ],
  ['adaptation-cards', { analysis: { cards: [{ id: 'stage-7-card-1', sourceChapterEnd: 30 }, {}] } }],
  [
    'adaptation-characters',
    {
      analysis: {
        characters: [{ name: '林晚', lastAppearanceChapter: 60 }, {}, { mergeCandidates: ['示例盟友'] }],
        relationships: [{ fromCharacterId: 'character-1', toCharacterId: 'character-2' }, {}],
      },
    },
  ],
])('integrates a book that is too long to be quoted whole: %s', (topic, result) => {
  expect(integrate(topic)).toMatchObject(result)
})

const fourth = { id: 'stage-7', title: '归来', sourceChapterStart: 46, sourceChapterEnd: 60 }
const stages = [{ id: 'stage-1', sourceChapterStart: 1, sourceChapterEnd: 45 }, fourth]

it.each<[IntegrationTopic, object, object]>([
  ['adaptation-stages', { focusStage: fourth }, { stages: [{ title: '归来', sourceChapterStart: 46 }] }],
  [
    'adaptation-cards',
    { stages, focusCard: { stageId: 'stage-7', title: '夜渡', sourceChapterStart: 50, sourceChapterEnd: 52 } },
    { cards: [{ stageId: 'stage-7', title: '夜渡', sourceChapterEnd: 52 }] },
  ],
  [
    'adaptation-cards',
    { stages, coverageGaps: [{ start: 44, end: 47 }] },
    { cards: [{ sourceChapterStart: 44 }, { stageId: 'stage-7', sourceChapterEnd: 47 }] },
  ],
])('answers only what is in focus: %s %#', (topic, focus, analysis) => {
  expect(integrate(topic, undefined, focus)).toMatchObject({ analysis })
})

it.each<[string, [string, { layer?: string; lifeStage?: string }][], string]>([
  [
    'grown up',
    [
      ['襁褓里的女婴', { layer: 'past' }],
      ['七岁的女孩', { lifeStage: 'child' }],
      ['船娘', {}],
    ],
    '船娘',
  ],
  [
    'as a child, if never older',
    [
      ['襁褓里的女婴', { layer: 'past' }],
      ['七岁的女孩', { lifeStage: 'child' }],
    ],
    '七岁的女孩',
  ],
  ['in a flashback, if nowhere else', [['死去的母亲', { layer: 'past' }]], '【回忆】死去的母亲'],
  [
    'never as in a flashback, if she lives',
    [
      ['襁褓里的女婴', { layer: 'past' }],
      ['', {}],
    ],
    '',
  ],
])('the readings describe whoever plays on a plot card %s', (_, sightings, background) => {
  const [card] = cards as [ReadingCard]
  const [person] = card.characters as [CardCharacter]
  const readings = sightings.map(([description, { layer = 'present', lifeStage = 'adult' }], at) => ({
    ...{ ...card, chunkId: `chunk-${at}` },
    characters: [{ ...person, description, layer, appearances: [], age: { ...person.age, lifeStage } }],
  }))
  const context = { cards: [{ participatingCharacterIds: ['林晚', person.name] }] }
  const told = readParticipants(
    context,
    readings as ReadingCard[],
    buildEntityRegistry(readings as ReadingCard[], SCOPE),
  )
  expect(told).toMatchObject([{ name: person.name, background }])
})

it.each<[string, IntegrationTopic, string | RegExp, string]>([
  ['INTEGRATION_INCOMPLETE', 'props', '"complete":true', '"complete":false'],
  ['UNKNOWN_EVIDENCE', 'props', '"evidenceId":"@e1"', '"evidenceId":"@e999"'],
  ['MIXED_EVIDENCE_FORMAT', 'props', '"evidenceId":"@e1"', '"evidenceId":"@e1","snippet":"船"'],
  ['UNBOUND_ASSET_EVIDENCE', 'props', '"evidenceId":"@e1"', '"evidenceId":"@e2"'],
  ['ASSET_IDENTITY_BINDING', 'props', '@a3', '@a1'],
  ['ASSET_NAME_MISMATCH', 'props', '"name":"示例道具"', '"name":"铜钥匙"'],
  ['UNKNOWN_CHAPTER_TITLE', 'props', '第1章', '尾声'],
  ['INVALID_BINDING_PATH', 'props', 'props.0', 'props.1'],
  ['MISSING_EVIDENCE_BINDING', 'props', /"evidenceBindings".*/, '"evidenceBindings":[]}'],
  ['UNREVIEWED_ENTITY', 'props', /"output".*/, '"output":{"props":[]},"evidenceBindings":[]}'],
  ['REFERENCE_BINDING_MISMATCH', 'reference', '"@e1"', '"@e1","@e2"'],
  ['EMPTY_DOCUMENTS', 'reference', /"content":"[^"]*"/g, '"content":"（同上，略）"'],
  ['CHAPTER_NUMBER_MISMATCH', 'adaptation-lead', '"chapterNumber":1', '"chapterNumber":2'],
  ['ADAPTATION_RANGE_OUTSIDE_SOURCE', 'adaptation-stages', ':60', ':61'],
  ['UNKNOWN_CONFIRMED_STAGE', 'adaptation-cards', 'stage-7', 'stage-8'],
])('refuses a topic with %s', (code, topic, right, wrong) => {
  expect(failureOf(() => integrate(topic, (reply) => reply.replace(right, wrong)))).toBe(code)
})

it('fills a gap only with its target, from the paragraph that names it', () => {
  const chunks = [chunkOf(1, '起雾了。\n船夫人称“老渡”。'), chunkOf(2, '无人。')]
  const { system, user } = buildSimpleAssetReadingPrompt(chunks, {
    targetedAsset: { name: '船夫' },
    assetType: 'characters',
  })
  const task = `${user}\n\n【工具提交协议】\n{"unitIds":["reading:chunk-1","reading:chunk-2"]}`
  const [call] = sampleLongTextCalls(requestOf({ system, user: task }, [{ name: 'submit_decomposition' }]))
  const target = expect.objectContaining({ name: '船夫', aliases: ['老渡'], sources: ['p0002'] })
  expect(call?.arguments).toEqual({
    items: [
      { unitId: 'reading:chunk-1', data: { cards: [{ chunkId: 'chunk-1', characters: [target] }] } },
      { unitId: 'reading:chunk-2', data: { cards: [{ chunkId: 'chunk-2' }] } },
    ],
  })
})
