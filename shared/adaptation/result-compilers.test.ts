import { expect, it } from 'vitest'
import { evidence, list, sentences } from './draft-values'
import { compileCardResult, compileCharacterResult, compileStageResult } from './result-compilers'

it('takes list marks and chapter numbers off, but no number that belongs to the text', () => {
  expect(list(['1. 相遇；3年后重逢', '- 2) 1.5倍\n4、'])).toEqual(['相遇', '3年后重逢', '1.5倍'])
  expect(evidence('第一百零五章：拒婚；他一怒拒婚；7|重逢')).toEqual([
    { chapterId: 'chapter-105', chapterNumber: 105, reason: '拒婚' },
    { chapterId: '他一怒拒婚', reason: '他一怒拒婚' },
    { chapterId: 'chapter-7', chapterNumber: 7, reason: '重逢' },
  ])
})

it('leaves what happens in a list whole, and tells names and inline events apart', () => {
  const event = '大屏幕放出秦立成倒废液、伪造借条的证据；众人哗然'
  const { cards } = compileCardResult(
    { cards: [{ storyBeats: [`1. ${event}`, '“他走了”', '“青禾。”他说，“走。”'] }] },
    {},
  )
  const { stages } = compileStageResult({ stages: [{ protagonistEvents: [event], evidenceRefs: [event] }] }, {})
  expect([cards[0]?.storyBeats, stages[0]?.protagonistEvents, stages[0]?.evidenceRefs]).toEqual([
    [event, '他走了', '“青禾。”他说，“走。”'],
    [event],
    [event],
  ])
  expect([sentences('拒婚、离家；重逢'), list(['阿青、“老六”'])]).toEqual([
    ['拒婚、离家', '重逢'],
    ['阿青', '老六'],
  ])
})

it('knows an answer of which some card tells no plot', () => {
  const told = { synopsis: '退婚' }
  expect(compileCardResult({ cards: [told, {}] }, {})).toMatchObject({ __partial: true })
  expect(compileCardResult({ cards: [told] }, {})).not.toHaveProperty('__partial')
})

it('spreads the episodes over stages that name none', () => {
  const { stages } = compileStageResult({ stages: [{}, {}, {}] }, {})
  expect(stages.map((it) => `${it.targetEpisodeStart}-${it.targetEpisodeEnd}`)).toEqual(['1-26', '27-52', '53-80'])
})

it.each([
  ['stage-10', 'stage-10'],
  ['复仇之路', 'b'],
  ['复仇之后', 'c'],
  ['阶段二', 'b'],
  ['', 'a'],
])('files a card of "%s" under stage %s', (stageId, expected) => {
  const stages = [
    { id: 'a', title: '' },
    { id: 'b', title: '复仇', index: 2 },
    { id: 'stage-10' },
    { id: 'c', title: '复仇之后' },
  ]
  expect(compileCardResult({ cards: [{ stageId }] }, { stages }).cards[0]?.id).toBe(`${expected}-card-1`)
})

it('finds the ends of a relationship by name', () => {
  const result = {
    characters: [{ name: '林晚', aliases: ['阿晚'] }, {}],
    relationships: [
      { fromCharacterId: '林晚', toCharacterId: '谁' },
      { fromCharacterId: '阿晚', toCharacterId: '林晚（女主）' },
    ],
  }
  expect(compileCharacterResult(result).relationships).toMatchObject([
    { fromCharacterId: 'character-1', toCharacterId: '' },
    { fromCharacterId: 'character-1', toCharacterId: 'character-1' },
  ])
})
