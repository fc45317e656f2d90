import { expect, it } from 'vitest'
import { cardScansOf, takePlotCards } from './card-passes'
import { normalizeCharacter } from './characters'
import { normalizePlotCardCandidate } from './plot-cards'
import { createAdaptationRun } from './run'
import type { AdaptationRun } from './run-types'
import { normalizeStageCandidate } from './stages'

const stages = [
  { id: 's1', sourceChapterStart: 101, sourceChapterEnd: 112 },
  { id: 's2', sourceChapterStart: 113, sourceChapterEnd: 124 },
].map(normalizeStageCandidate)

const card = (stageId: string, title: string, start: number, end: number, more = {}) => ({
  stageId,
  title,
  sourceChapterStart: start,
  sourceChapterEnd: end,
  ...more,
})

function runOf(...cards: object[]): AdaptationRun {
  const run = createAdaptationRun({ id: 'r', referenceWorkId: 'w', sourceTitle: '灯船', sourceContentHash: 'h' })
  return { ...run, stages, plotCards: cards.map((given, at) => normalizePlotCardCandidate(given, at, stages)) }
}

const titles = ({ plotCards }: AdaptationRun) => plotCards.map(({ id, title }) => `${id} ${title}`)

const LAST = runOf(
  card('s1', '夺船', 101, 104, { id: 's1-card-1', userNote: '保留雨夜' }),
  card('s1', '沉船', 109, 112, { id: 's1-card-2', reuseMode: 'omit', status: 'stale' }),
  card('s2', '归港', 113, 124, { id: 's2-card-1', mergeCandidates: ['s1-card-2'] }),
)
const ANSWER = [
  card('s1', '换了名字的夺船', 101, 104),
  card('s1', '暗流', 105, 108, { id: 'x', mergeCandidates: ['y'] }),
  card('s1', '余波', 102, 104),
  card('s1', '上岸', 110, 112, { id: 'y' }),
  card('s2', '又一次归港', 113, 118),
]

it('fills gaps only: every card stays with its text, and new ones come where a gap is', () => {
  expect(cardScansOf(LAST, true).map(({ ranges }) => ranges)).toEqual([[{ start: 105, end: 112 }]])
  const characters = [normalizeCharacter({ keyPlotCardIds: ['s1-card-2', 's2-card-1'] }, 0)]
  const { run, ids } = takePlotCards({ ...LAST, characters }, ANSWER, true)
  expect(titles(run)).toEqual([
    's2-card-1 归港',
    's1-card-1 夺船',
    's1-card-2 暗流',
    's1-card-3 沉船',
    's1-card-4 上岸',
  ])
  expect(ids.get('s1-card-2')).toBe('s1-card-3')
  expect(run.characters[0]?.keyPlotCardIds).toEqual(['s1-card-3', 's2-card-1'])
  expect(run.plotCards.map(({ mergeCandidates }) => mergeCandidates)).toEqual([
    ['s1-card-3'],
    [],
    ['s1-card-4'],
    [],
    [],
  ])
  expect(run.selectedCardIds).toEqual(['s2-card-1', 's1-card-1', 's1-card-2', 's1-card-4'])
  expect(run.plotCards[2]).toMatchObject({ dependencies: ['s1-card-1'], dependentCards: ['s1-card-4'] })
  expect(cardScansOf(run, true)).toEqual([{ stage: stages[0], ranges: [{ start: 109, end: 109 }] }])
})

it('replaces in a whole pass what nobody has touched, but never by nothing', () => {
  const { run, ids } = takePlotCards(LAST, ANSWER, false)
  expect(titles(run)).toEqual([
    's1-card-1 夺船',
    's1-card-2 余波',
    's1-card-3 暗流',
    's1-card-4 沉船',
    's1-card-5 上岸',
    's2-card-1 又一次归港',
  ])
  expect([ids.has('s2-card-1'), ids.get('s2-card-1')]).toEqual([true, undefined])
  expect(takePlotCards(LAST, [], false).run).toBe(LAST)
})

it('keeps of a stage that is no more only what the author has worked on', () => {
  const fewer = { ...LAST, stages: stages.slice(1) }
  const untouched = fewer.plotCards.map((each) => ({ ...each, status: 'candidate' as const }))
  const { run, ids } = takePlotCards({ ...fewer, plotCards: untouched }, ANSWER.slice(-1), false)
  expect(titles(run)).toEqual(['s1-card-1 夺船', 's2-card-1 又一次归港'])
  expect([ids.has('s1-card-2'), ids.get('s1-card-2')]).toEqual([true, undefined])
})
