// Joins a channel's cards to those of the channels before it. Where both touch a passage, the earlier card stays.
import type { DimensionScore, QualityStatus } from '@shared/ai/audit'
import { quotedPassage, type TextPassage } from '@shared/review/quotations'
import type { EpisodeReview, ShortDramaReviewResult } from '@shared/review/results'
import type { ShortDramaReviewFinding as Card, ShortDramaReviewAuditEvent } from '@shared/review/types'
import {
  isShortDramaFilmabilityReviewCategory,
  isShortDramaLanguageReviewCategory,
  MAX_SHORT_DRAMA_REVIEW_FINDINGS,
} from '@shared/review/vocabulary'
import { repairName } from './duties'
import { auditEvent, CRAFT_DIMENSION, NOT_SCORED } from './reply'

type Channel = 'language' | 'filmability'

const DETAILS = {
  merged: '语言复验优化了同一张剧情卡的表达，已合并到最终保留的问题卡。',
  'ambiguous-anchor': '相同原文在本集出现多次，无法安全定位。',
  'invalid-anchor': '模型返回的原文与本集正文不一致。',
  overlap: '这条语言候选与剧情改稿修改同一段原文，已保留剧情卡。',
  duplicate: '与已保留的问题属于同一内容，已去重。',
  'budget-limit': `本集最多保留 ${MAX_SHORT_DRAMA_REVIEW_FINDINGS} 条可修改问题，这条候选已记入检查报告。`,
}

/** Records why a card was not kept, and in favour of which other. */
type Note = (reason: keyof typeof DETAILS, card: Card, kept?: Card) => void

function noteInto(events: ShortDramaReviewAuditEvent[]): Note {
  return (reason, card, kept) => {
    const mark = reason === 'merged' ? `merged-${kept?.id}` : events.length + 1
    events.push(
      auditEvent(card, {
        id: `review-audit-${mark}-${card.id}`,
        reason,
        channel: 'merge',
        detail: DETAILS[reason],
        unverified: reason === 'invalid-anchor',
        ...(kept && { mergedIntoFindingId: kept.id }),
      }),
    )
  }
}

/** Cards that could be placed have their surroundings from the text. Who quotes a repeated line again may leave them out. */
function quotesSamePassage(base: Card, addition: Card): boolean {
  const isPlaced = addition.prefixText !== '' || addition.suffixText !== ''
  const isSamePlace = base.prefixText === addition.prefixText && base.suffixText === addition.suffixText
  return base.sourceText === addition.sourceText && (isSamePlace || !isPlaced)
}

/** Also within one repair the passage must be the same: a rewrite of another one would replace the wrong words. */
function sameStoryFinding(base: Card, addition: Card): boolean {
  if (!quotesSamePassage(base, addition)) return false
  if (base.crossChapter || addition.crossChapter) return repairName(base) === repairName(addition)
  return base.title === addition.title && base.category === addition.category
}

function reworded({ staleReason, ...base }: Card, addition: Card): Card {
  const isSameReason = base.explanation === addition.explanation
  return {
    ...base,
    kind: addition.kind,
    replacementText: addition.replacementText,
    prefixText: addition.prefixText || base.prefixText,
    suffixText: addition.suffixText || base.suffixText,
    locationHint: addition.locationHint || base.locationHint,
    explanation: isSameReason ? base.explanation : `${base.explanation}\n表达复验：${addition.explanation}`,
    status: 'pending',
  }
}

function pairCards(base: Card[], additions: Card[], note: Note): { earlier: Card[]; unpaired: Card[] } {
  const unpaired = [...additions]
  const earlier = base.map((card) => {
    const partner = unpaired.find((addition) => isRewrite(addition) && sameStoryFinding(card, addition))
    if (!partner) return card
    unpaired.splice(unpaired.indexOf(partner), 1)
    note('merged', partner, card)
    return reworded(card, partner)
  })
  return { earlier, unpaired }
}

/** Others only tell what is wrong, and are in nobody's way. */
const isRewrite = ({ kind }: Card) => kind === 'replace'
const rangesOverlap = (a: TextPassage, b?: TextPassage) => b !== undefined && a.from < b.to && b.from < a.to

function placeableCards(cards: Card[], earlier: Card[], text: string, note: Note): Card[] {
  const taken = earlier.filter(isRewrite).map((card) => ({ card, range: quotedPassage(text, card) }))
  return cards.filter((card) => {
    const range = quotedPassage(text, card)
    const rival = range && isRewrite(card) && taken.find((other) => rangesOverlap(range, other.range))
    if (!range) note(card.sourceText && text.includes(card.sourceText) ? 'ambiguous-anchor' : 'invalid-anchor', card)
    if (rival) note('overlap', card, rival.card)
    return range && !rival
  })
}

function distinctCards(cards: Card[], note: Note): Card[] {
  const kept = new Map<string, Card>()
  for (const card of cards) {
    const change = [card.prefixText, card.sourceText, card.suffixText, card.replacementText]
    const key = [card.category, ...change, repairName(card)].join('|')
    if (kept.has(key)) note('duplicate', card, kept.get(key))
    else if (kept.size >= MAX_SHORT_DRAMA_REVIEW_FINDINGS) note('budget-limit', card)
    else kept.set(key, card)
  }
  return [...kept.values()]
}

/** What the story channel says of the craft only keeps the place for the language channel's score. */
function mergedScores(base: EpisodeReview, addition: EpisodeReview, channel: Channel): DimensionScore[] {
  const isCraft = ({ dimension }: DimensionScore) => dimension === CRAFT_DIMENSION
  const scored =
    channel === 'language' ? addition.dimensionScores : [...addition.dimensionScores, ...base.dimensionScores]
  return [
    ...base.dimensionScores.filter((score) => !isCraft(score)),
    scored.find((score) => isCraft(score) && score.comment !== NOT_SCORED) ?? {
      dimension: CRAFT_DIMENSION,
      score: 0,
      comment: '语言复验未返回有效评分。',
    },
  ]
}

function mergedQualityStatus(statuses: QualityStatus[], cards: Card[]): QualityStatus {
  if (statuses.includes('fail') || cards.some(({ severity }) => severity === 'critical')) return 'fail'
  return statuses.includes('needs-revision') || cards.length > 0 ? 'needs-revision' : 'pass'
}

export function mergeShortDramaReviewChannelResults(
  text: string,
  base: ShortDramaReviewResult,
  addition: ShortDramaReviewResult,
  channel: Channel,
): ShortDramaReviewResult {
  const auditEvents = [...base.auditEvents, ...addition.auditEvents]
  const note = noteInto(auditEvents)
  const isOwn = channel === 'filmability' ? isShortDramaFilmabilityReviewCategory : isShortDramaLanguageReviewCategory

  const { earlier, unpaired } = pairCards(base.review.findings, addition.review.findings, note)
  const own = unpaired.filter(({ category }) => isOwn(category))
  const added = placeableCards(own, earlier, text, note)
  const findings = distinctCards([...earlier, ...added], note)
  const hasDropped = added.length < unpaired.length || earlier.length + added.length > MAX_SHORT_DRAMA_REVIEW_FINDINGS
  return {
    review: {
      qualityStatus: mergedQualityStatus([base.review.qualityStatus, addition.review.qualityStatus], findings),
      dimensionScores: mergedScores(base.review, addition.review, channel),
      findings,
      truncated: base.review.truncated || addition.review.truncated || hasDropped,
    },
    auditEvents,
    checks: [...new Map([...base.checks, ...addition.checks].map((check) => [check.id, check])).values()],
  }
}
