// What the author has ignored stays so. A model words its findings anew each time, so the passage and the kind of fault
// tell them again, never the id alone.
import { sharedEnds } from '@shared/text/wording'
import { quotedPassage, type Rewording, type TextPassage, withoutMarks } from './quotations'
import type { ShortDramaReviewResult } from './results'
import type { ShortDramaReviewAuditEvent, ShortDramaReviewFinding } from './types'

type Quoting = Rewording & Pick<ShortDramaReviewFinding, 'category'>

/** What a card would change of its passage. */
function changedIn({ from, to }: TextPassage, { sourceText, replacementText }: Quoting): TextPassage {
  const { start, end } = sharedEnds(sourceText, replacementText)
  return { from: from + start, to: to - end }
}

function isSameFault(text: string, card: Quoting, other: Quoting): boolean {
  const quote = withoutMarks(card.sourceText)
  if (!quote || card.category !== other.category || quote !== withoutMarks(other.sourceText)) return false
  const [here, there] = [quotedPassage(text, card), quotedPassage(text, other)]
  if (!here || !there || here.from >= there.to || there.from >= here.to) return false
  // One sentence may have two wrong characters, of which the author has looked at one.
  const [change, earlier] = [changedIn(here, card), changedIn(there, other)]
  return change.from <= earlier.to && earlier.from <= change.to
}

const ignoredAmong = (cards: readonly ShortDramaReviewFinding[]) => cards.filter(({ status }) => status === 'ignored')

export const wasIgnored = (text: string, card: Quoting, cards: readonly ShortDramaReviewFinding[]) =>
  ignoredAmong(cards).some((ignored) => isSameFault(text, card, ignored))

/** Those that a new review of the text can find again, so they must outlast it. */
export const lastingIgnored = (text: string, cards: readonly ShortDramaReviewFinding[]) =>
  ignoredAmong(cards).filter(({ sourceText }) => text.includes(sourceText))

function ignoredEvent({ id, title, sourceText }: ShortDramaReviewFinding): ShortDramaReviewAuditEvent {
  return {
    id: `review-audit-ignored-${id}`,
    reason: 'duplicate',
    channel: 'merge',
    chapterId: '',
    chapterTitle: '',
    title,
    detail: '你此前忽略过同一处原文的同类问题，没有再生成修改卡。',
    sourceText,
    unverified: false,
  }
}

/** The result without what the author has ignored in an earlier review, which `cards` are of. */
export function withoutIgnored(
  text: string,
  result: ShortDramaReviewResult,
  cards: readonly ShortDramaReviewFinding[],
): ShortDramaReviewResult {
  const { review, auditEvents } = result
  const ids = new Set(ignoredAmong(cards).map(({ id }) => id))
  const known = review.findings.filter((card) => ids.has(card.id) || wasIgnored(text, card, cards))
  if (known.length === 0) return result
  const findings = review.findings.filter((card) => !known.includes(card))
  const qualityStatus = findings.length === 0 ? 'pass' : review.qualityStatus
  return {
    ...result,
    review: { ...review, findings, qualityStatus },
    auditEvents: [...auditEvents, ...known.map(ignoredEvent)],
  }
}
