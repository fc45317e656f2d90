// What the range review asks of one episode, and the cards that answer it.
import { quotedPassage } from '@shared/review/quotations'
import type { ShortDramaReviewResult } from '@shared/review/results'
import type { CrossChapterRepair, ShortDramaReviewFinding } from '@shared/review/types'
import { asRecord, isRecord, recordList, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'
import { ANCHOR_LENGTH, CROSS_EPISODE_TITLE, MAX_RELATED_CHAPTERS } from './findings'
import { withFindings } from './reply'

export const MAX_MISSING_LINKS = 8
const STANDARD_MAX_SINGLE_EPISODE_ACTIONABLE_FINDINGS = 12
const DEEP_MAX_SINGLE_EPISODE_ACTIONABLE_FINDINGS = 24

interface EpisodeContext {
  chapterId?: unknown
  draftText?: unknown
  chapterContent?: unknown
  reviewMode?: unknown
  globalReview?: unknown
}

interface RepairDuty extends Omit<CrossChapterRepair, 'role' | 'purpose'> {
  title: string
  explanation: string
  eventEvidence: string
  missingLinks: string[]
  target: UnknownRecord
}

export const episodeText = ({ draftText, chapterContent }: EpisodeContext): string =>
  trimmedText(draftText ?? chapterContent)

export const isDeepReview = ({ reviewMode }: EpisodeContext): boolean => reviewMode === 'deep'

export const cardLimitOfMode = (context: EpisodeContext): number =>
  isDeepReview(context) ? DEEP_MAX_SINGLE_EPISODE_ACTIONABLE_FINDINGS : STANDARD_MAX_SINGLE_EPISODE_ACTIONABLE_FINDINGS

export const cardBudget = (context: EpisodeContext): number =>
  Math.max(cardLimitOfMode(context), collectRepairDuties(context).length)

const relatedIdsOf = (finding: UnknownRecord) => trimmedList(finding.chapterIds, { maxItems: MAX_RELATED_CHAPTERS })

function targetsOn(finding: UnknownRecord, chapterId: string): UnknownRecord[] {
  const targets = recordList(asRecord(finding.causalRepair).repairTargets)
  return targets.filter((target) => trimmedText(target.chapterId) === chapterId)
}

function dutiesOfFinding(finding: UnknownRecord, chapterId: string): RepairDuty[] {
  const plan = asRecord(finding.causalRepair)
  const eventChapterId = trimmedText(plan.eventChapterId)
  const named = [
    { chapterId: eventChapterId, chapterTitle: plan.eventChapterTitle },
    ...recordList(plan.existingEvidence),
    ...recordList(plan.repairTargets),
  ]
  const titleOf = (id: string) =>
    trimmedText(named.findLast((entry) => entry.chapterId === id && trimmedText(entry.chapterTitle))?.chapterTitle) ||
    id
  const relatedChapterIds = relatedIdsOf(finding)
  return targetsOn(finding, chapterId).map((target) => ({
    globalFindingId: trimmedText(finding.id),
    title: trimmedText(finding.title),
    explanation: trimmedText(finding.explanation),
    eventChapterId,
    eventChapterTitle: trimmedText(plan.eventChapterTitle) || titleOf(eventChapterId),
    eventEvidence: trimmedText(plan.eventEvidence),
    missingLinks: trimmedList(plan.missingLinks, { maxItems: MAX_MISSING_LINKS }),
    relatedChapterIds,
    relatedChapterTitles: relatedChapterIds.map(titleOf),
    target,
  }))
}

/** One for each repair target on this episode, so one finding may ask for several cards. */
export function collectRepairDuties({ globalReview, chapterId }: EpisodeContext): RepairDuty[] {
  const id = trimmedText(chapterId)
  if (!id) return []
  const findings = recordList(asRecord(globalReview).findings).filter((finding) => trimmedText(finding.id))
  return findings.flatMap((finding) => dutiesOfFinding(finding, id))
}

export const dutyName = ({ globalFindingId, target }: RepairDuty): string =>
  `${globalFindingId}/${trimmedText(target.role)}`

export const repairName = ({ crossChapter }: ShortDramaReviewFinding): string =>
  crossChapter ? `${crossChapter.globalFindingId}/${crossChapter.role}` : ''

/** The duties for which there is no card that changes the text. */
export function unansweredDuties(findings: ShortDramaReviewFinding[], context: EpisodeContext): RepairDuty[] {
  const text = episodeText(context)
  const changing = findings.filter(({ kind, sourceText }) => kind === 'replace' && text.includes(sourceText))
  const answered = new Set(changing.map(repairName))
  return collectRepairDuties(context).filter((duty) => !answered.has(dutyName(duty)))
}

export function compactGlobalReviewForEpisode({ globalReview: review, chapterId }: EpisodeContext) {
  if (!isRecord(review)) return undefined
  const id = trimmedText(chapterId)
  return {
    qualityStatus: review.qualityStatus,
    summary: review.summary,
    storyContract: review.storyContract,
    timeline: trimmedList(review.timeline),
    characterStateLedger: trimmedList(review.characterStateLedger),
    relationshipLedger: trimmedList(review.relationshipLedger),
    setupAndPayoffLedger: trimmedList(review.setupAndPayoffLedger),
    findings: recordList(review.findings).filter(
      (finding) => relatedIdsOf(finding).includes(id) || targetsOn(finding, id).length > 0,
    ),
  }
}

function withAnchors(card: ShortDramaReviewFinding, text: string): ShortDramaReviewFinding {
  const passage = quotedPassage(text, card)
  if (!passage) return card
  return {
    ...card,
    prefixText: text.slice(Math.max(0, passage.from - ANCHOR_LENGTH), passage.from),
    suffixText: text.slice(passage.to, passage.to + ANCHOR_LENGTH),
  }
}

export function asOrdinaryCard({ crossChapter, ...card }: ShortDramaReviewFinding): ShortDramaReviewFinding {
  return crossChapter ? { ...card, title: card.title.replace(CROSS_EPISODE_TITLE, '').trim() || card.title } : card
}

function withRepairFacts(card: ShortDramaReviewFinding, duties: RepairDuty[]): ShortDramaReviewFinding {
  if (!card.crossChapter) return card
  const duty = duties.find((candidate) => dutyName(candidate) === repairName(card))
  const crossChapter = duty
    ? {
        ...card.crossChapter,
        eventChapterId: duty.eventChapterId,
        eventChapterTitle: duty.eventChapterTitle,
        purpose: trimmedText(duty.target.purpose),
        relatedChapterIds: duty.relatedChapterIds,
        relatedChapterTitles: duty.relatedChapterTitles,
      }
    : card.crossChapter
  // The store refuses a whole review for one incomplete block, such as that of an invented id.
  const isComplete = crossChapter.eventChapterId && crossChapter.eventChapterTitle && crossChapter.purpose
  return isComplete ? { ...card, crossChapter } : asOrdinaryCard(card)
}

/** Fills in what the model need not write: the text around each card, and the facts of the repair that it carries. */
export function finalizeCrossChapterMetadata(
  result: ShortDramaReviewResult,
  context: EpisodeContext,
): ShortDramaReviewResult {
  const text = episodeText(context)
  const duties = collectRepairDuties(context)
  return withFindings(
    result,
    result.review.findings.map((card) => withRepairFacts(withAnchors(card, text), duties)),
  )
}
