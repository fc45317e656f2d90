// Two plot cards become one. The source stays in the run, out of the pool.
import { MAX_STORY_BEATS } from '@shared/adaptation/plot-cards'
import type { AdaptationPlotCard, AdaptationRun } from '@shared/adaptation/run-types'
import { uniqueBy } from '@shared/values'
import { withPool } from './card-edits'

const JOINED = [
  'protagonistAction',
  'protagonistGoal',
  'protagonistObstacle',
  'protagonistChoice',
  'protagonistResult',
  'protagonistStateChange',
  'nextHook',
  'conflict',
  'result',
  'emotionalEffect',
  'userNote',
] as const
const REFERENCES = ['dependencies', 'dependentCards', 'mergeCandidates'] as const

/** A card that is read again has no more beats than these, so the last one takes up what is left. */
const fitting = (beats: readonly string[]) =>
  [...beats.slice(0, MAX_STORY_BEATS - 1), beats.slice(MAX_STORY_BEATS - 1).join('；')].filter(Boolean)

const united = (...lists: readonly string[][]) => [...new Set(lists.flat())]

function mergedCard(target: AdaptationPlotCard, source: AdaptationPlotCard): AdaptationPlotCard {
  const inOrder = source.sourceChapterStart < target.sourceChapterStart ? [source, target] : [target, source]
  const texts = JOINED.map((key) => [key, [target[key], source[key]].filter((text) => text.trim()).join('；')])
  const references = REFERENCES.map((key) => [key, united(target[key], source[key])])
  const { isAsMade: _, ...held } = target
  return {
    ...held,
    ...Object.fromEntries([...texts, ...references]),
    storyBeats: fitting(
      united(inOrder.flatMap(({ storyBeats }) => storyBeats.map((beat) => beat.trim()).filter(Boolean))),
    ),
    synopsis: `${target.synopsis}\n${source.synopsis}`.trim(),
    sourceChapterStart: Math.min(target.sourceChapterStart, source.sourceChapterStart),
    sourceChapterEnd: Math.max(target.sourceChapterEnd, source.sourceChapterEnd),
    sourceRefs: uniqueBy([...target.sourceRefs, ...source.sourceRefs], (ref) => `${ref.chapterId}|${ref.reason}`),
    participatingCharacterIds: united(target.participatingCharacterIds, source.participatingCharacterIds),
    version: target.version + 1,
    status: 'stale',
  }
}

export function mergeCard(run: AdaptationRun, sourceId: string, targetId: string): AdaptationRun {
  const source = run.plotCards.find(({ id }) => id === sourceId)
  const target = run.plotCards.find(({ id }) => id === targetId)
  if (!source || !target || source === target) return run

  function withoutSource(card: AdaptationPlotCard): AdaptationPlotCard {
    if (!REFERENCES.some((key) => card[key].includes(sourceId) || card[key].includes(card.id))) return card
    const moved = REFERENCES.map((key) => {
      const ids = card[key].map((id) => (id === sourceId ? targetId : id))
      return [key, united(ids).filter((id) => id !== card.id)]
    })
    return { ...card, ...Object.fromEntries(moved) }
  }

  const plotCards = run.plotCards.map((card): AdaptationPlotCard => {
    if (card === source) return { ...card, reuseMode: 'merge', status: 'rejected', selectedPlacement: 'none' }
    return withoutSource(card === target ? mergedCard(target, source) : card)
  })
  return withPool({ ...run, plotCards })
}
