import { expect, it } from 'vitest'
import { cardScansOf, takePlotCards, withoutSharedChapters } from './card-passes'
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

const titles = ({ plotCards }: AdaptationRun) => plotCards.map(({ title }) => title)
const titlesOf = (run: AdaptationRun, ids: readonly string[] = []) =>
  ids.map((id) => run.plotCards.find((each) => each.id === id)?.title ?? id)
/** The cards that have kept their ids. */
const staying = (run: AdaptationRun) =>
  LAST.plotCards.filter(({ id, title }) => titlesOf(run, [id])[0] === title).map(({ id }) => id)

const LAST = runOf(
  card('s1', '夺船', 101, 104, { id: 's1-card-1', userNote: '保留雨夜' }),
  card('s1', '沉船', 110, 112, { id: 's1-card-2', reuseMode: 'omit', status: 'stale' }),
  card('s2', '归港', 113, 124, { id: 's2-card-1', mergeCandidates: ['s1-card-2'] }),
)
const ANSWER = [
  card('s1', '换了名字的夺船', 101, 104),
  card('s1', '暗流', 105, 108, { id: 's1-card-1', mergeCandidates: ['s1-card-2'] }),
  card('s1', '余波', 102, 104),
  card('s1', '上岸', 109, 112, { id: 's1-card-2' }),
  card('s2', '又一次归港', 113, 118),
]
const KEY_CARDS = { characters: [normalizeCharacter({ keyPlotCardIds: ['s1-card-2', 's2-card-1'] }, 0)] }

it('fills gaps only: every card stays with its text and id, and new ones come where a gap is', () => {
  // The sinking has its card, although the author does not use it.
  expect(cardScansOf(LAST, true).map(({ ranges }) => ranges)).toEqual([[{ start: 105, end: 109 }]])
  const run = takePlotCards({ ...LAST, ...KEY_CARDS }, ANSWER, true)
  expect(titles(run)).toEqual(['夺船', '暗流', '上岸', '沉船', '归港'])
  expect(staying(run)).toEqual(['s1-card-1', 's1-card-2', 's2-card-1'])
  expect(titlesOf(run, run.characters[0]?.keyPlotCardIds)).toEqual(['沉船', '归港'])
  // The answer has called its own cards by the same names.
  expect(run.plotCards.map(({ mergeCandidates }) => titlesOf(run, mergeCandidates))).toEqual([
    [],
    ['上岸'],
    [],
    [],
    ['沉船'],
  ])
  expect(titlesOf(run, run.selectedCardIds)).toEqual(['夺船', '暗流', '上岸', '归港'])
  expect(titlesOf(run, run.plotCards[1]?.dependencies)).toEqual(['夺船'])
  expect(titlesOf(run, run.plotCards[1]?.dependentCards)).toEqual(['上岸'])
  expect(cardScansOf(run, true)).toEqual([])
  expect(titles(takePlotCards(run, ANSWER, true))).toEqual(titles(run))
})

it('reads a chapter for one stage only, though two lack it', () => {
  const shared = { ...LAST, plotCards: [], stages: [stages[0]!, { ...stages[1]!, sourceChapterStart: 112 }] }
  const ranges = withoutSharedChapters(cardScansOf(shared, true)).flatMap((scan) => scan.ranges)
  expect(ranges).toEqual([
    { start: 101, end: 112 },
    { start: 113, end: 124 },
  ])
})

it('replaces in a whole pass what nobody has touched, but never by nothing', () => {
  const run = takePlotCards({ ...LAST, ...KEY_CARDS }, ANSWER, false)
  expect(titles(run)).toEqual(['夺船', '换了名字的夺船', '余波', '暗流', '上岸', '沉船', '又一次归港'])
  // What tells an edited or unused card once more waits to be chosen.
  expect(titlesOf(run, run.selectedCardIds)).toEqual(['夺船', '暗流', '又一次归港'])
  expect(staying(run)).toEqual(['s1-card-1', 's1-card-2'])
  expect(run.characters[0]?.keyPlotCardIds).toEqual(['s1-card-2'])
  expect(takePlotCards(LAST, [], false)).toBe(LAST)
})

it('takes a side branch for another piece of story than the main line of its chapters', () => {
  const branch = card('s1', '争产', 101, 104, { protagonistRelation: 'side-branch', storyBeats: ['一', '二', '三'] })
  const both = [card('s1', '夺船', 101, 104), branch]
  expect(titles(takePlotCards(runOf(), both, false))).toEqual(['夺船', '争产'])
  const filled = takePlotCards(runOf(branch), both.slice(0, 1), true)
  expect(titlesOf(filled, filled.selectedCardIds)).toEqual(['争产', '夺船'])
})

it('keeps of a stage that is no more only what the author has worked on', () => {
  const fewer = { ...LAST, stages: stages.slice(1) }
  const untouched = fewer.plotCards.map((each) => ({ ...each, status: 'candidate' as const }))
  const run = takePlotCards({ ...fewer, plotCards: untouched }, ANSWER.slice(-1), false)
  expect(titles(run)).toEqual(['夺船', '又一次归港'])
})

it.each([
  [124, 117, ['沉船', '归港']],
  [113, 113, ['沉船', '靠岸', '归港']],
])('takes a stage up to chapter %i for told where a confirmed card of another reaches in', (end, start, chosen) => {
  const kept = runOf(card('s2', '归港', 113, 124, { status: 'confirmed' }))
  const run = { ...kept, stages: [{ ...stages[0]!, sourceChapterEnd: end }] }
  const taken = takePlotCards(run, [card('s1', '沉船', 101, 112), card('s1', '靠岸', start, end)], false)
  expect(titlesOf(taken, taken.selectedCardIds)).toEqual(chosen)
})
