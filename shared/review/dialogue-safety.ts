// Whether a card's new wording can still be spoken in one breath.
import {
  analyzeShortDramaDialogueText,
  SHORT_DRAMA_DIALOGUE_HIGH_RISK_MIN,
  SHORT_DRAMA_DIALOGUE_RECOMMENDED_MAX,
  SHORT_DRAMA_DIALOGUE_RISK_MIN,
  type ShortDramaDialogueSummary,
} from '@shared/storyboard/dialogue'

interface ReviewChange {
  category: string
  sourceText: string
  replacementText: string
  prefixText?: string
  suffixText?: string
}

interface DialogueSafetyVerdict {
  safe: boolean
  reason?: string
  source: ShortDramaDialogueSummary
  replacement: ShortDramaDialogueSummary
}

const LOCAL_EDIT_CATEGORIES = ['typo', 'wording', 'punctuation', 'grammar']

/** The target with the rest of its first and last lines, so that a bare speech regains its speaker. */
function affectedText(prefix: string, target: string, suffix: string): string {
  return prefix.slice(prefix.lastIndexOf('\n') + 1) + target + suffix.split('\n', 1)[0]
}

function analyzeReviewSide(text: string, { category, prefixText = '', suffixText = '' }: ReviewChange) {
  const readings = [text, affectedText(prefixText, text, suffixText)].map((one) => analyzeShortDramaDialogueText(one))
  return (
    readings.find(({ turnCount }) => turnCount > 0) ??
    analyzeShortDramaDialogueText(text, { assumeDialogue: category === 'dialogue' })
  )
}

/** A long line is only held against a card that is about the lines, or makes this one longer. */
function objectionTo(category: string, before: number, replacement: ShortDramaDialogueSummary): string | undefined {
  const after = replacement.maxCharacters
  if (after >= SHORT_DRAMA_DIALOGUE_RISK_MIN && (category === 'dialogue' || after > before)) {
    return `改后仍有 ${after} 字的连续台词（约 ${replacement.maxEstimatedSeconds} 秒）；${SHORT_DRAMA_DIALOGUE_RISK_MIN} 字起进入风险区，请优先精简，${SHORT_DRAMA_DIALOGUE_HIGH_RISK_MIN} 字以上通常需要用动作或对手反应拆分。`
  }
  const hasSwollen =
    before > 0 && after > SHORT_DRAMA_DIALOGUE_RECOMMENDED_MAX && after - before > Math.max(8, Math.ceil(before * 0.2))
  return hasSwollen && LOCAL_EDIT_CATEGORIES.includes(category)
    ? `这是一处局部文字修改，但改后台词从 ${before} 字膨胀到 ${after} 字；请保留原功能并精简。`
    : undefined
}

export function evaluateShortDramaReviewDialogueSafety(change: ReviewChange): DialogueSafetyVerdict {
  const source = analyzeReviewSide(change.sourceText, change)
  const replacement = analyzeReviewSide(change.replacementText, change)
  const reason = change.replacementText ? objectionTo(change.category, source.maxCharacters, replacement) : undefined
  return { safe: !reason, reason, source, replacement }
}
