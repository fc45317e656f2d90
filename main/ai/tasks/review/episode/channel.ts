// What the tasks that answer with an episode's cards have in common.
import type { PromptInput } from '@shared/ai/handler'
import type { AiTaskContext } from '@shared/ai/types'
import type { ShortDramaReviewResult } from '@shared/review/results'
import { getCompactShortDramaReviewSchema } from '@shared/review/schemas'
import type { ShortDramaReviewAuditEvent, ShortDramaReviewFinding } from '@shared/review/types'
import { REVIEW_DIMENSIONS } from '@shared/review/vocabulary'
import { asList, asRecord, isRecord, textFields } from '@shared/values'
import { REVIEW_TASK } from '../basis'
import { episodeText } from './duties'
import type { OwnCategories } from './findings'
import { auditEvent, NO_REVIEW, readEpisodeReview } from './reply'

export type ChannelContext = AiTaskContext<'short-drama-review-story'>
export type ChannelInput = PromptInput<'short-drama-review-story'>
type Channel = 'story' | 'language' | 'filmability'

/** The reader makes every card whole, so what remains to tell is whether this is a review or its placeholder. */
export function isWholeReview({ review }: ShortDramaReviewResult): boolean {
  const hasScores = REVIEW_DIMENSIONS.every((name, index) => review.dimensionScores[index]?.dimension === name)
  return hasScores && review.findings.every(({ sourceText }) => sourceText !== '')
}

export function resolveCardSchema({ context }: { context: { reviewOutputFormat?: unknown } }) {
  return context.reviewOutputFormat === 'legacy' ? undefined : getCompactShortDramaReviewSchema()
}

/** One misquoted line must not cost the episode its review: good cards arrive, bad ones are marked, none is repaired. */
export const cardTask = (own: OwnCategories) =>
  ({
    ...REVIEW_TASK,
    repairOnValidationFailure: false,
    resolveStructuredSchema: resolveCardSchema,
    resolveLocalReviewPacket: () => ({ kind: 'episode' as const, isPresent: isWholeReview }),
    // A placeholder would not do: the merge keeps its "fail", which would be saved over the last valid review.
    normalize(reply: string, { context }: ChannelInput): ShortDramaReviewResult {
      const result = readEpisodeReview(reply, episodeText(context), own)
      if (!result) throw new Error(NO_REVIEW)
      return result
    },
    validate: isWholeReview,
  }) as const

/** The result of the channel before. It is this host's own, handed back by the page; the store checks it again. */
export function priorReviewFromContext({ storyReview }: ChannelContext): ShortDramaReviewResult | undefined {
  const given = asRecord(storyReview)
  const review = isRecord(given.review) ? given.review : given
  if (!Array.isArray(review.findings) || !Array.isArray(review.dimensionScores)) return undefined
  const prior: unknown = {
    review: { ...review, truncated: review.truncated === true },
    auditEvents: asList(given.auditEvents),
    checks: asList(given.checks),
  }
  return prior as ShortDramaReviewResult
}

export const eventSource = (channel: Channel, context: ChannelContext) => ({
  channel,
  ...textFields(context, 'chapterId', 'chapterTitle'),
})

export const asEventsOf = (channel: Channel, events: ShortDramaReviewAuditEvent[]) =>
  events.map((event) => ({ ...event, channel }))

const MISQUOTED: Record<Channel, string> = {
  story: '剧情候选的原文在当前冻结正文中无法逐字找到；该候选不会阻塞其他剧情结果，并会在前端显示为过期/不可采纳。',
  language: '模型候选的原文在当前冻结正文中无法逐字找到；卡片会保留为过期/不可采纳状态，其他有效卡继续使用。',
  filmability: '可拍性候选的原文在当前冻结正文中无法逐字找到；该候选不会阻塞其他可拍性结果。',
}

export function misquotedEvents(channel: Channel, cards: ShortDramaReviewFinding[], context: ChannelContext) {
  const text = episodeText(context)
  return cards
    .filter(({ sourceText }) => !text.includes(sourceText))
    .map((card, index) =>
      auditEvent(card, {
        ...eventSource(channel, context),
        id: `review-audit-${channel}-invalid-anchor-${index + 1}-${card.id}`,
        reason: 'invalid-anchor',
        detail: MISQUOTED[channel],
        unverified: true,
      }),
    )
}
