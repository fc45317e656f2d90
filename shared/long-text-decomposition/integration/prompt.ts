// A topic is integrated in one request: all summaries, and as many observations with their quotes as fit. The summaries
// of a long book are shortened for that, those of the chapters that are asked about last.

import type { ChapterRange } from '../../adaptation/chapter-ranges'
import { targetEpisodeCountOf } from '../../adaptation/result-compilers'
import { neighboursOf } from '../../adaptation/stages'
import { asRecord, pickFields, recordList, type UnknownRecord } from '../../values'
import { assetsPerReply } from '../assets/plan'
import { bookTitleOf } from '../book-title'
import type { ModelPrompt } from '../content-errors'
import { largestFitting } from '../lists'
import { buildLongTextPromptMethodology, joinSections, type MethodSkill } from '../methodology'
import type { LongTextModelSnapshot } from '../model-snapshot'
import { requestOutputLimit } from '../output-budget'
import type { PromptFits } from '../prompt-budget'
import type { ReadingCard } from '../reading/card'
import { assertScope, inReadingOrder } from '../reading/coverage'
import { evidenceById } from '../reading/quotes'
import type { EntityRegistry, RegistryEntity } from '../registry/types'
import { compactBrief, createContentWireIds } from '../registry/wire-ids'
import { integrationSystem } from './briefs'
import { FOCUSED_SUMMARY_LENGTHS, SHORTEST_SUMMARIES, SUMMARY_LENGTHS, type SummaryLengths } from './capacity'
import { type Cast, createCast } from './cast'
import { assetNotes, type Note, storyNotes } from './notes'
import { type IntegrationTopic, isAssetTopic } from './topics'
import { assertAdaptationContext, expectedEntities } from './validate'

export { assertIntegrationCanFit } from './capacity'

/** Summaries give way until so many observations have a place: an answer rests on their quotes. */
const LEAST_NOTES = 24
/** Kept free for the feedback that a retry appends. */
const RETRY_RESERVE = 4096

interface IntegrationRequest {
  topic: IntegrationTopic
  cards: readonly ReadingCard[]
  registry: EntityRegistry
  /** The job's configuration. */
  context: UnknownRecord
  skills?: readonly MethodSkill[]
  model: LongTextModelSnapshot
  fits: PromptFits
}

interface IntegrationPrompt {
  prompt: ModelPrompt
  /** With only the evidence that stands in the prompt: nothing else may be cited. */
  cards: ReadingCard[]
  requireEntityCoverage: boolean
}

function withoutRecordKeeping(confirmed: unknown): UnknownRecord {
  const { evidenceRefs, version, status, ...told } = asRecord(confirmed)
  return told
}

/** What the user confirmed in the earlier steps of an adaptation. */
function confirmations(topic: IntegrationTopic, context: UnknownRecord): UnknownRecord {
  if (!topic.startsWith('adaptation-') || topic === 'adaptation-lead') return {}
  const { leadSelection, stages } = context
  const [focusStage, focusCard, coverageGaps] = [context.focusStage, context.focusCard, context.coverageGaps].map(
    (focus) => focus ?? undefined,
  )
  if (topic === 'adaptation-stages')
    return {
      leadSelection,
      targetEpisodeCount: targetEpisodeCountOf(context),
      focusStage,
      ...neighboursOf(focusStage, stages),
    }
  const [bookUnderstanding, toneProfile] = [context.bookUnderstanding, context.toneProfile].map(withoutRecordKeeping)
  const book = { leadSelection, bookUnderstanding, toneProfile }
  if (topic === 'adaptation-cards') return { ...book, stages, focusStage, focusCard, coverageGaps }
  const outline = ['id', 'title', 'sourceChapterStart', 'sourceChapterEnd']
  return {
    ...book,
    stages: pickFields(recordList(stages), ...outline),
    cards: pickFields(recordList(context.cards), ...outline, 'stageId', 'synopsis', 'participatingCharacterIds'),
  }
}

/** The chapters of the stage, plot card or gaps that are asked about. */
function cardsInFocus({ topic, context }: IntegrationRequest, cards: ReadingCard[]): ReadingCard[] {
  if (!['adaptation-stages', 'adaptation-cards'].includes(topic)) return []
  const { sourceChapterStart: start, sourceChapterEnd: end } = asRecord(context.focusCard ?? context.focusStage)
  const ranges: Partial<ChapterRange>[] = start
    ? [{ start: Number(start), end: Number(end) }]
    : recordList(context.coverageGaps)
  return cards.filter(({ chapterNumber }) =>
    ranges.some((range) => chapterNumber >= Number(range.start) && chapterNumber <= Number(range.end)),
  )
}

function rankedNotes(
  request: IntegrationRequest,
  cards: ReadingCard[],
  entities: RegistryEntity[],
  cast: Cast,
): Note[] {
  const { topic, registry, model } = request
  if (!isAssetTopic(topic)) return storyNotes(topic, cards, cast)
  const mostSeen = entities.toSorted((a, b) => b.mentionIds.length - a.mentionIds.length)
  const room = assetsPerReply(topic, requestOutputLimit(model.maxOutputTokens))
  return assetNotes(mostSeen.slice(0, room), cards, registry)
}

/** When not even the summaries and one quote fit, that least prompt is given, and the test before sending refuses it. */
export function buildIntegrationPrompt(request: IntegrationRequest): IntegrationPrompt {
  const { topic, registry, context, skills, fits } = request
  assertScope(request.cards, registry)
  assertAdaptationContext(topic, context)
  const allCards = inReadingOrder(request.cards)
  const allEntities = expectedEntities(topic, allCards, registry)
  const focused = cardsInFocus(request, allCards)
  const cast = createCast(allCards, registry)
  const ranked = rankedNotes(request, focused.length ? focused : allCards, allEntities, cast)
  const system = joinSections(
    integrationSystem(topic, !context.focusStage),
    buildLongTextPromptMethodology(topic, context, skills),
  )
  const opening = {
    topic,
    title: bookTitleOf(context),
    ...confirmations(topic, context),
    cast: isAssetTopic(topic) ? [] : cast.main(),
  }
  const chaptersIn = ({ inFocus, elsewhere }: SummaryLengths) =>
    allCards.map((card) => ({
      ...{ chapterId: card.chapterId, chapterNumber: card.chapterNumber, chapterTitle: card.chapterTitle },
      summary: card.summary.slice(0, focused.includes(card) ? inFocus : elsewhere),
    }))

  function withNotes(count: number, lengths: SummaryLengths): IntegrationPrompt {
    const notes = ranked.slice(0, count).sort((a, b) => a.chapterNumber - b.chapterNumber)
    const cited = new Set(notes.flatMap(({ evidenceIds }) => evidenceIds))
    const noted = new Set(notes.map(({ entityId }) => entityId))
    const cards = allCards.map((card) => ({ ...card, evidence: card.evidence.filter(({ id }) => cited.has(id)) }))
    const entities = allEntities
      .filter(({ id }) => noted.has(id))
      .map(({ id, kind, name, aliases, mentionIds, evidenceIds }) => ({
        ...{ id, kind, name, aliases, mentionCount: mentionIds.length },
        evidenceIds: evidenceIds.filter((evidenceId) => cited.has(evidenceId)),
      }))
    const evidence = pickFields([...evidenceById(cards).values()], 'id', 'chapterTitle', 'quote')
    const material = compactBrief({ ...opening, chapters: chaptersIn(lengths), entities, notes, evidence })
    const user = JSON.stringify(createContentWireIds(registry, cards).encode(material))
    const requireEntityCoverage = isAssetTopic(topic) && entities.length === allEntities.length
    return { prompt: { system, user }, cards, requireEntityCoverage }
  }

  const fitsWith = (count: number, lengths: SummaryLengths) =>
    fits({ system, user: withNotes(count, lengths).prompt.user + ' '.repeat(RETRY_RESERVE) })
  const least = Math.min(ranked.length, LEAST_NOTES)
  const allowed = focused.length > 0 ? FOCUSED_SUMMARY_LENGTHS : SUMMARY_LENGTHS
  const lengths = allowed.find((tried) => fitsWith(least, tried)) ?? SHORTEST_SUMMARIES
  const count = largestFitting(ranked.length, (tried) => fitsWith(tried, lengths))
  return withNotes(count || 1, lengths)
}
