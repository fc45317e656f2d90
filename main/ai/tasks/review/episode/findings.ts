// From what a model suggests to a card that can be applied safely.
import { sha256Of } from '@main/support/file-digests'
import { readSeverity } from '@shared/ai/audit'
import { withoutMarkdown } from '@shared/ai/manuscript'
import { readFlag } from '@shared/ai/reply-values'
import { compileRewording } from '@shared/review/quotations'
import type { CrossChapterRepair, ShortDramaReviewFinding } from '@shared/review/types'
import {
  isShortDramaReviewCategory,
  isShortDramaReviewRepairRole,
  REVIEW_CATEGORIES,
  type ReviewCategory,
} from '@shared/review/vocabulary'
import { quotedAsWritten } from '@shared/text/flexible-range'
import { toSimplified } from '@shared/text/script'
import { asRecord, asText, isRecord, trimmedList, trimmedText } from '@shared/values'

export const MAX_REPLACEMENT_LENGTH = 400
export const ANCHOR_LENGTH = 80
export const MAX_PURPOSE_LENGTH = 240
export const MAX_RELATED_CHAPTERS = 40

export const CROSS_EPISODE_TITLE = /^全本逻辑[｜|]/
const BLANK_LINES = /\n\s*\n/g

/** The first that matches decides. */
const CATEGORY_BY_WORD: readonly [RegExp, ReviewCategory][] = [
  [/台词|对白|dialogue/i, 'dialogue'],
  [/可拍|收音|镜头|film/i, 'filmable'],
  [/事件|闭环|event/i, 'event-closure'],
  [/情绪|爽点|甜点|回报/, 'emotional-reward'],
  [/信息|关系/, 'information-or-relationship'],
  [/钩子|结尾|hook/i, 'hook'],
  [/题材|type/i, 'type-fit'],
  [/约束|constraint/i, 'project-constraint'],
  [/标点|punctuation/i, 'punctuation'],
  [/语病|grammar/i, 'grammar'],
  [/错字|typo/i, 'typo'],
  [/用词|词语|word/i, 'wording'],
  [/连贯|因果|转场|时空|continuity/i, 'continuity'],
]

/** What a task may answer with. The first stands for what no other fits. */
export type OwnCategories = readonly [ReviewCategory, ...ReviewCategory[]]

/** A word of the model's own belongs to what it was asked for, and only a category that is one can lie outside. */
export function normalizeCategory(
  value: unknown,
  own: OwnCategories = ['format', ...REVIEW_CATEGORIES],
): ReviewCategory {
  const text = trimmedText(value)
  if (isShortDramaReviewCategory(text)) return text
  const words = toSimplified(text)
  const meant = CATEGORY_BY_WORD.find(([pattern]) => pattern.test(words))?.[1]
  return meant && own.includes(meant) ? meant : own[0]
}

export const digestOf = (seed: string): string => sha256Of(seed).slice(0, 12)

export const stableFindingId = (seed: string, index: number): string => `review-${digestOf(seed)}-${index + 1}`

export function normalizeCrossChapter(value: unknown): CrossChapterRepair | undefined {
  const given = asRecord(value)
  const globalFindingId = trimmedText(given.globalFindingId)
  const role = trimmedText(given.role)
  if (!globalFindingId || !isShortDramaReviewRepairRole(role)) return undefined
  return {
    globalFindingId,
    eventChapterId: trimmedText(given.eventChapterId),
    eventChapterTitle: trimmedText(given.eventChapterTitle),
    role,
    purpose: trimmedText(given.purpose, MAX_PURPOSE_LENGTH),
    relatedChapterIds: trimmedList(given.relatedChapterIds, { maxItems: MAX_RELATED_CHAPTERS }),
    relatedChapterTitles: trimmedList(given.relatedChapterTitles, { maxItems: MAX_RELATED_CHAPTERS }),
  }
}

/** A card is put in within a paragraph, where models leave a blank line between two lines of a script. */
const passageOf = (value: unknown, episode: string): string =>
  withoutMarkdown(asText(value), episode)
    .replace(BLANK_LINES, '\n')
    .replace(/^\n|\n$/g, '')

/**
 * `index` is the candidate's place in the reply. One without a wording that can be put in only tells what is wrong, and
 * where. Nothing for a candidate that doesn't do even that.
 */
export function normalizeFinding(
  candidate: unknown,
  index: number,
  episode: string,
  own?: OwnCategories,
): ShortDramaReviewFinding | undefined {
  if (!isRecord(candidate)) return undefined
  const severity = readSeverity(candidate.severity)
  const explanation = trimmedText(candidate.explanation) || trimmedText(candidate.title)
  const rewrite = passageOf(candidate.replacementText, episode)
  const quote = quotedAsWritten(episode, passageOf(candidate.sourceText, episode))
  const around = { prefixText: asText(candidate.prefixText), suffixText: asText(candidate.suffixText) }
  const change = compileRewording(episode, quote, rewrite, around)
  const { sourceText, replacementText, isDeletion } = change
  if (!explanation || !quote || sourceText === replacementText) return undefined
  // An empty wording would delete the passage, and must have been meant so.
  const isSafe =
    rewrite.trim() && !isDeletion
      ? replacementText.length <= MAX_REPLACEMENT_LENGTH
      : isDeletion || readFlag(candidate.deleteSuggestion)
  const kind = isSafe && candidate.kind !== 'diagnostic' ? 'replace' : 'diagnostic'

  const crossChapter = normalizeCrossChapter(candidate.crossChapter)
  const givenTitle = trimmedText(candidate.title) || '审阅建议'
  const title = crossChapter && !CROSS_EPISODE_TITLE.test(givenTitle) ? `全本逻辑｜${givenTitle}` : givenTitle
  const prefixText = change.prefixText.slice(-ANCHOR_LENGTH)
  const suffixText = change.suffixText.slice(0, ANCHOR_LENGTH)
  const locationHint = trimmedText(candidate.locationHint)
  const place = [sourceText, prefixText, suffixText, locationHint]
  const fault = [severity, trimmedText(candidate.category), kind, title]
  const seed = [...fault, ...place, replacementText, crossChapter?.globalFindingId]
  return {
    id: stableFindingId(seed.join('|'), index),
    severity,
    category: normalizeCategory(candidate.category, own),
    kind,
    status: 'pending',
    title,
    explanation,
    sourceText,
    replacementText,
    prefixText,
    suffixText,
    locationHint,
    ...(crossChapter && { crossChapter }),
  }
}
