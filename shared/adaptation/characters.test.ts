import { expect, it } from 'vitest'
import { buildAdaptationChapterIndex } from './chapter-index'
import { normalizeCharacterAssetsResult } from './character-assets'
import { buildCharacterAssetPacket } from './character-packet'
import { normalizeCharacter, normalizeRelationship } from './characters'
import { normalizePlotCardCandidate } from './plot-cards'
import { createAdaptationRun } from './run'
import type { AdaptationRun } from './run-types'

const SOURCE = Array.from({ length: 12 }, (_, at) => `第${at + 1}章\r\n第${at + 1}夜的雨`).join('\r\n')

function runOf(cards: object[], more: Partial<AdaptationRun> = {}): AdaptationRun {
  const run = createAdaptationRun({ id: 'r', referenceWorkId: 'w', sourceTitle: '灯船', sourceContentHash: 'h' })
  const leadSelection = { candidateId: 'l', name: '沈舟', role: 'custom', userNote: '', confirmedAt: '' } as const
  return { ...run, leadSelection, plotCards: cards.map((card, at) => normalizePlotCardCandidate(card, at)), ...more }
}

const CARDS = [
  {
    id: 'c1',
    stageId: 's1',
    function: 'escalation',
    participatingCharacterIds: ['沈舟', '阿 青'],
    sourceChapterStart: 3,
    sourceChapterEnd: 8,
  },
  {
    id: 'c2',
    stageId: 's1',
    function: 'escalation',
    participatingCharacterIds: ['老鬼', '阿青'],
    sourceChapterStart: 9,
    sourceChapterEnd: 9,
  },
  { id: 'c3', stageId: 's2', function: 'payoff', participatingCharacterIds: ['沈舟'], reuseMode: 'omit' },
]

it('reads people of older runs', () => {
  expect(normalizeCharacter({}, 3)).toMatchObject({ id: 'character-4', name: '角色 4' })
  expect(
    normalizeCharacter(
      { title: '阿青', identity: '由剧情卡脚本识别', firstAppearanceChapter: 12, lastAppearanceChapter: -1 },
      0,
    ),
  ).toMatchObject({ name: '阿青', identity: '', firstAppearanceChapter: 12, lastAppearanceChapter: 0 })
  expect(normalizeRelationship({ intensity: 130, evidenceRefs: ['x', { chapterId: 'a' }] }, 0)).toMatchObject({
    intensity: 100,
    evidenceRefs: [],
  })
})

it('finds a cast on the cards alone, and changes nothing in it again', () => {
  const run = runOf(CARDS)
  const cast = normalizeCharacterAssetsResult({}, run)
  expect(cast.characters).toMatchObject([
    { id: 'character-local-1', name: '沈舟', totalCardCount: 1, firstAppearanceChapter: 3, lastAppearanceChapter: 8 },
    {
      id: 'character-local-2',
      name: '阿 青',
      totalCardCount: 2,
      functionLabels: ['冲突升级'],
      keyPlotCardIds: ['c1', 'c2'],
    },
    { id: 'character-local-3', name: '老鬼', stageIds: ['s1'], userDecision: 'pending' },
  ])
  expect(cast.relationships).toMatchObject([
    { fromCharacterId: 'character-local-1', toCharacterId: 'character-local-2' },
  ])
  expect(normalizeCharacterAssetsResult(cast, { ...run, ...cast })).toEqual(cast)
})

it('fills only the gaps of whoever is left out by a new analysis with what the readings say', () => {
  const known = normalizeCharacter({ id: 'character-9', name: '阿青', identity: '船娘', goal: '守住渡口' }, 0)
  const run = runOf(CARDS, { characters: [known] })
  const read = { identity: '孩子', age: '七岁' }
  const participants = [
    { ...read, name: '阿青' },
    { ...read, name: '鬼叔', aliases: ['老鬼'] },
  ]
  const cast = normalizeCharacterAssetsResult({ participants }, run)
  expect(cast.characters.slice(1)).toMatchObject([
    { id: 'character-9', identity: '船娘', age: '七岁', goal: '守住渡口' },
    { name: '老鬼', identity: '孩子', totalCardCount: 1 },
  ])
  expect(normalizeCharacterAssetsResult(cast, { ...run, ...cast })).toEqual(cast)
  const again = normalizeCharacterAssetsResult({ characters: [{ name: '阿青', identity: '渡口主人' }] }, run)
  expect(again.characters).toContainEqual(expect.objectContaining({ identity: '渡口主人', goal: '守住渡口' }))
})

it('takes a name with a note on a card for the same person', () => {
  const names = ['阿青（船娘）', '沈舟', '老鬼（追兵）', '老鬼', '护卫（甲）', '护卫（乙）']
  const run = runOf([{ id: 'c1', participatingCharacterIds: names }])
  const { characters } = normalizeCharacterAssetsResult({ characters: [{ id: 'character-1', name: '阿青' }] }, run)
  expect(characters.map(({ name }) => name).sort()).toEqual(['沈舟', '老鬼', '阿青', '护卫（甲）', '护卫（乙）'].sort())
})

const ANSWER = {
  characters: [
    { id: 'character-1', name: '阿青', aliases: ['青儿'], mergeCandidates: ['老鬼', '查无此人'], mergeRisk: '' },
    { id: 'character-2', name: '老鬼', mergeCandidates: ['character-3'], mergeRisk: '风险较低' },
    { id: 'character-3', name: '沈舟' },
  ],
  relationships: [
    { fromCharacterId: '青儿', toCharacterId: 'character-3', type: '师徒' },
    { fromCharacterId: '沈舟', toCharacterId: '路人', type: '同乡' },
  ],
}

it('weighs the merges that a model proposes', () => {
  const run = runOf(CARDS)
  const cast = normalizeCharacterAssetsResult(ANSWER, run)
  const [lead, qing, ghost] = cast.characters
  expect(lead?.name).toBe('沈舟')
  expect(qing?.mergeSuggestions).toMatchObject([
    {
      targetCharacterId: 'character-2',
      sharedFunction: '冲突升级',
      risk: 'low',
      confidence: 0.72,
      affectedCardIds: ['c1', 'c2'],
    },
  ])
  expect(ghost?.mergeSuggestions).toMatchObject([{ targetCharacterId: 'character-3', risk: 'low', confidence: 0.28 }])
  expect(cast.relationships.map(({ type }) => type)).toEqual(['师徒'])
  expect(normalizeCharacterAssetsResult(cast, { ...run, ...cast })).toEqual(cast)
})

it('knows people again in a new analysis, though it numbers them anew', () => {
  const last = normalizeCharacterAssetsResult(ANSWER, runOf(CARDS))
  // 老鬼 was merged into 阿青 since, 沈舟 has a note, and a card names 沈舟 by the id.
  const [lead, qing, ghost] = last.characters
  if (!qing || !ghost || !lead) throw new Error('no cast')
  const run = runOf([...CARDS, { id: 'c4', participatingCharacterIds: [lead.id] }], {
    characters: [
      { ...qing, aliases: ['青儿', '老鬼'], userDecision: 'keep' },
      { ...lead, userNote: '戏份加重' },
    ],
    relationships: last.relationships.map((relationship) => ({ ...relationship, userDecision: 'transform' })),
    characterMergeLedger: [
      {
        sourceCharacterId: ghost.id,
        sourceCharacterName: '老鬼',
        targetCharacterId: qing.id,
        targetCharacterName: '阿青',
        transferredFunctions: [],
        affectedCardIds: [],
        affectedEpisodeNumbers: [],
        appliedAt: '',
      },
    ],
  })
  const again = normalizeCharacterAssetsResult(
    {
      characters: [
        { id: 'character-1', name: '沈舟', mergeCandidates: ['character-2'] },
        { id: 'character-2', name: '新人' },
        { id: 'character-3', name: '老鬼' },
        { id: 'character-4', name: '阿青' },
      ],
      relationships: [{ fromCharacterId: 'character-4', toCharacterId: 'character-1', type: '师徒' }],
    },
    run,
  )
  const [newcomer] = again.characters.filter(({ name }) => name === '新人')
  expect(again.characters).toMatchObject([
    { id: lead.id, name: '沈舟', userNote: '戏份加重', totalCardCount: 2, mergeCandidates: [newcomer?.id] },
    { name: '新人', userDecision: 'pending' },
    { id: ghost.id, name: '老鬼', userDecision: 'merge', mergeTargetId: qing.id },
    { id: qing.id, name: '阿青', userDecision: 'keep' },
  ])
  expect(new Set(again.characters.map(({ id }) => id)).size).toBe(4)
  expect(again.relationships[0]).toMatchObject({ fromCharacterId: qing.id, userDecision: 'transform' })
  expect(normalizeCharacterAssetsResult(again, { ...run, ...again })).toEqual(again)
})

it('gives the model the retained cards, by names, with excerpts of the right chapters', () => {
  const characters = [normalizeCharacter({ id: 'character-9', name: '老鬼' }, 0)]
  const cards = [
    ...CARDS,
    { id: 'c4', participatingCharacterIds: ['character-9'], sourceChapterStart: 12 },
    { id: 'c5' },
  ]
  const packet = buildCharacterAssetPacket(
    runOf(cards, { characters, sourceChapters: buildAdaptationChapterIndex(SOURCE) }),
    SOURCE,
  )
  expect(packet.match(/【c\d/g)).toEqual(['【c1', '【c2', '【c4', '【c5'])
  expect(packet.match(/参与角色：.*/g)?.slice(2)).toEqual(['参与角色：老鬼', '参与角色：待识别'])
  expect(packet.match(/核对）：.*/g)?.slice(0, 3)).toEqual([
    '核对）：第3章 第3夜的雨 …… 第5章 第5夜的雨',
    '核对）：第9章 第9夜的雨',
    '核对）：第12章 第12夜的雨',
  ])
  const many = Array.from({ length: 100 }, (_, at) => ({
    id: `m${at}`,
    synopsis: '雨'.repeat(1000),
    sourceChapterStart: 1,
  }))
  const [chapter] = buildAdaptationChapterIndex(SOURCE)
  const sourceChapters = chapter && [{ ...chapter, startOffset: 0, endOffset: 900 }]
  expect(buildCharacterAssetPacket(runOf(many, { sourceChapters }), '夜'.repeat(900))).toContain('【m99')
})
