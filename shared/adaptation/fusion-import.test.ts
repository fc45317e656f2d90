import { expect, it } from 'vitest'
import { analyzeAdaptationCardCoverage } from './card-coverage'
import { buildAdaptationChapterIndex } from './chapter-index'
import { mergeChapterRanges, missingChapterRanges } from './chapter-ranges'
import { normalizeCharacter, normalizeRelationship } from './characters'
import { buildAdaptationFusionImport, buildAdaptationFusionSnapshots } from './fusion-import'
import { normalizePlotCardCandidate } from './plot-cards'
import { createAdaptationRun } from './run'
import { validateAdaptationRun } from './run-reminders'
import { extractAdaptationSourceEvidence, validateOriginalDialogueAnchors } from './source-evidence'
import { normalizeStageCandidate } from './stages'

const range = (start: number, end: number) => ({ start, end })

it('merges ranges and finds what they leave out', () => {
  const ranges = [range(10, 12), range(3, 5), range(11, 11), range(6, 8), range(5, 3), { start: 20 }]
  expect(mergeChapterRanges(ranges)).toEqual([range(3, 8), range(10, 12)])
  expect(mergeChapterRanges([range(0.6, 2.9)])).toEqual([range(1, 2)])
  expect(missingChapterRanges(1, 10, [range(6, 12), range(3, 4)])).toEqual([range(1, 2), range(5, 5)])
  expect(missingChapterRanges(5, 9, [range(1, 3), range(12, 14)])).toEqual([range(5, 9)])
  expect(missingChapterRanges(9, 5, [])).toEqual([])
})

const run = {
  ...createAdaptationRun({ id: 'r', referenceWorkId: 'w', sourceTitle: '灯船', sourceContentHash: 'h' }),
  sourceChapterCount: 24,
  stages: [
    { id: 's1', title: '入局', sourceChapterStart: 101, sourceChapterEnd: 103 },
    { id: 's2', title: '归港', sourceChapterStart: 103, sourceChapterEnd: 106 },
  ].map(normalizeStageCandidate),
  plotCards: [
    {
      id: 'a',
      title: '夺船',
      stageId: 's1',
      sourceChapterStart: 101,
      sourceChapterEnd: 102,
      participatingCharacterIds: ['青儿', '路人'],
    },
    {
      id: 'b',
      stageId: 's1',
      sourceChapterStart: 103,
      sourceChapterEnd: 103,
      protagonistRelation: '支线',
      dependencies: ['a'],
      reuseMode: 'transform',
      storyBeats: ['起', '承'],
    },
    { id: 'c', stageId: 's1', reuseMode: 'omit', participatingCharacterIds: ['老鬼'] },
    { id: 'd', stageId: '已删', participatingCharacterIds: ['老鬼', '沈舟'], synopsis: '归来' },
  ].map((card, at) => normalizePlotCardCandidate(card, at)),
  characters: [
    { id: 'qing', name: '阿青', aliases: ['青儿'], userDecision: 'keep' },
    { id: 'ghost', name: '老鬼', userDecision: 'omit' },
    { id: 'lead', name: '沈舟', userDecision: 'split' },
  ].map(normalizeCharacter),
  relationships: [{ type: '师徒', fromCharacterId: 'qing', toCharacterId: '无' }].map(normalizeRelationship),
}

it('tells which chapters of each stage the main line covers', () => {
  expect(analyzeAdaptationCardCoverage(run)).toMatchObject({
    mainlineCardCount: 2,
    coveredChapterCount: 2,
    totalChapterCount: 7,
    percent: 29,
    gaps: [range(103, 103), range(103, 106)],
    stages: [
      { stageId: 's1', mainlineCardCount: 1 },
      { stageId: 's2', coveredChapterCount: 0 },
    ],
  })
  expect(analyzeAdaptationCardCoverage({ ...run, stages: [] })).toMatchObject({
    totalChapterCount: 24,
    percent: 0,
    gaps: [],
  })
  expect(validateAdaptationRun(run)).toHaveLength(3)
})

it('takes a chapter that two stages share for told by the cards of either', () => {
  const [card] = run.plotCards
  const whole = { ...run, plotCards: [{ ...card!, sourceChapterEnd: 103 }] }
  expect(analyzeAdaptationCardCoverage(whole).gaps).toEqual([range(104, 106)])
})

it('hands the retained cards over, with the people who are kept', () => {
  expect(buildAdaptationFusionImport(run)).toMatchObject({
    selectedCardIds: ['a', 'b', 'd'],
    characterIds: ['qing', 'lead'],
  })
  const [first, second, last] = buildAdaptationFusionSnapshots(run, '灯船.txt')
  expect(first).toMatchObject({ id: 'adaptation-card-a', documentId: 'a', cardId: 'a', sourceFileName: '灯船.txt' })
  expect(first?.content).toContain('\n参与角色：阿青、路人\n')
  expect(second?.content).toContain('【前置依赖】夺船\n')
  expect(second?.content).toMatch(/不复制原书桥段或台词。】\n1\. 起\n2\. 承$/)
  expect(last?.content).toMatch(/\n1\. 归来$/)
})

it('quotes the source within its budget, and tells quoted lines from invented ones', () => {
  const text = [
    '第1章 雨夜\n沈舟（低声）：“灯还亮着。”阿青没有回头。“走。”',
    `第2章 空\n${'雨'.repeat(3000)}`,
    '第3章 归来\n“到了。”',
  ].join('\n')
  const chapters = buildAdaptationChapterIndex(text)
  const evidence = extractAdaptationSourceEvidence(text, chapters, [{ ...range(1, 3), purpose: 'voice' }], 500)
  expect(evidence.map(({ chapterNumber, excerpt, purpose }) => [chapterNumber, excerpt.length, purpose])).toEqual([
    [1, 32, 'voice'],
    [2, 1956, 'voice'],
    [3, 12, 'voice'],
  ])
  expect(evidence[0]?.dialogueQuotes).toEqual([
    { speaker: '沈舟', text: '灯还亮着。', sourceOffset: text.indexOf('“灯') },
    { speaker: '原文人物', text: '走。', sourceOffset: text.indexOf('“走') },
  ])

  const traditional = '第1章 雨夜\n沈舟：「他說『走』。」阿青沒有回頭。「走。」那是“渡口”。'
  const index = buildAdaptationChapterIndex(traditional)
  const [first] = extractAdaptationSourceEvidence(traditional, index, [range(1, 1)])
  expect(first?.dialogueQuotes.map(({ speaker, text: spoken }) => [speaker, spoken])).toEqual([
    ['沈舟', '他說『走』。'],
    ['原文人物', '走。'],
  ])

  const line = { speaker: '沈舟', mode: 'original' } as const
  const quoted = { ...line, text: '灯还亮着', sourceChapterId: 'chapter-1-1' }
  const resting = { ...line, text: '她走了', sourceQuote: '阿青没有回头' }
  const invented = { ...line, text: '我不走', sourceChapterId: 'chapter-1-1', sourceQuote: '没有这句' }
  const adapted = { ...line, text: '我不走', mode: 'adapted' } as const
  expect(validateOriginalDialogueAnchors([invented, quoted, adapted, resting], evidence)).toEqual({
    valid: [quoted, adapted, resting],
    downgraded: [{ ...line, text: '我不走', sourceChapterId: 'chapter-1-1', mode: 'adapted' }],
  })
})
