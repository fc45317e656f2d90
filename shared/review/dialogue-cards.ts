// Turns the dialogue doctor's suggestions into cards, each at exactly one place, and says why the others became none.
import type { DialogueDiagnosis, DialogueFinding } from '@shared/ai/tasks/screenplay'
import { fnv1aBase36 } from '@shared/text/fingerprint'
import { occurrencesOf } from '@shared/text/flexible-range'
import { nowIso } from '@shared/values'
import { wasIgnored } from './ignored-cards'
import { anchorsFor, compileRewording } from './quotations'
import { type ReviewedEpisode, startSession, withAddedCards } from './sessions'
import type { ChapterReviewSession, ShortDramaReviewFinding } from './types'
import { MAX_SHORT_DRAMA_REVIEW_FINDINGS } from './vocabulary'

/**
 * Both limits are string lengths, and a text of exactly the limit still passes.
 */
const MAX_REPLACEMENT_LENGTH = 400
const MAX_SOURCE_LENGTH = 800
/**
 * The doctor reports a status for each dimension, which a session stores as a score. Uncertain
 * maps to 0, so a 0 means no judgement, not a result worse than an issue.
 */
const DIMENSION_SCORES = { issue: 5, pass: 8, uncertain: 0 }

/**
 * The reason is a code for programs; the detail is the sentence that ends up in the session's
 * suppression notes.
 */
interface Refusal {
  reason: 'missing-source' | 'ambiguous-source' | 'empty-replacement' | 'unchanged' | 'oversized' | 'duplicate'
  detail: string
}

/**
 * Carries the title and quote along with the refusal, so that a suggestion without a card can
 * still be recognised.
 */
export type RejectedSuggestion = Refusal & Pick<DialogueFinding, 'title' | 'sourceText'>

interface DiagnosedEpisode extends ReviewedEpisode {
  sourceText: string
  artifactId: string
  report: DialogueDiagnosis
}

/**
 * Returns the first rule that the suggestion breaks, or undefined when it may become a card. The
 * occurrences are those of the whole quote as the doctor gave it, counted by the caller before the
 * wording was narrowed.
 */
function refusalOf(
  text: string,
  { sourceText, replacementText }: DialogueFinding,
  occurrences: number,
  cards: readonly ShortDramaReviewFinding[],
): Refusal | undefined {
  // Known means that a card has the same pair of texts, or that the passage was ignored before,
  // even if the new wording differs.
  const isKnown =
    cards.some((card) => card.sourceText === sourceText && card.replacementText === replacementText) ||
    wasIgnored(text, { category: 'dialogue', sourceText, replacementText, prefixText: '', suffixText: '' }, cards)
  const isOversized = replacementText.length > MAX_REPLACEMENT_LENGTH || sourceText.length > MAX_SOURCE_LENGTH
  const cap = MAX_SHORT_DRAMA_REVIEW_FINDINGS
  // The order decides which reason is reported when several rules apply: an oversized quote that
  // is absent from the text counts as missing-source, not as oversized. The last rule compares the
  // number of cards, not a text length, although it shares the oversized code.
  const rules: [boolean, Refusal['reason'], string][] = [
    [!sourceText, 'missing-source', '台词专家没有提供可逐字定位的原文。'],
    [occurrences === 0, 'missing-source', '建议原文不在当前冻结正文中，已保留在专项报告但不生成卡片。'],
    [occurrences > 1, 'ambiguous-source', `相同原文出现 ${occurrences} 次，无法安全确定修改位置。`],
    [!replacementText, 'empty-replacement', '台词专家未返回具体改后文本；删除建议应由正文语言通道生成。'],
    [replacementText === sourceText, 'unchanged', '改前改后相同。'],
    [isOversized, 'oversized', '修改范围超过单卡安全上限，已保留在专项报告。'],
    [isKnown, 'duplicate', '相同建议已经存在，或用户此前已忽略同一原文问题。'],
    [cards.length >= cap, 'oversized', `本集已达到 ${cap} 张安全上限。`],
  ]
  const broken = rules.find(([applies]) => applies)
  return broken && { reason: broken[1], detail: broken[2] }
}

/**
 * Sorts the doctor's suggestions into new cards and refusals, both in the order of the report. The
 * existing cards are read for duplicates, ignored passages and the cap, and are not changed.
 */
export function compileDialogueDoctorFindings(
  { sourceText: text, sourceContentHash, artifactId, report }: DiagnosedEpisode,
  existing: readonly ShortDramaReviewFinding[] = [],
) {
  const added: ShortDramaReviewFinding[] = []
  const rejected: RejectedSuggestion[] = []
  for (const suggestion of report.findings) {
    const title = suggestion.title.trim() || '台词优化'
    const quote = suggestion.sourceText.trim()
    // Counted on the full quote, because a longer quote can be unique where the part that changes
    // is not.
    const positions = occurrencesOf(text, quote)
    const given = suggestion.replacementText.trim()
    const { start, sourceText, replacementText, isDeletion } = compileRewording(text, quote, given)
    // A line that goes while its neighbours stay is no missing text.
    const wording = replacementText || (isDeletion ? '' : given)
    const judged = { ...suggestion, sourceText, replacementText: wording }
    // Cards added earlier in this run are judged along with the existing ones, so a suggestion
    // repeated within one report is refused as a duplicate and the cap holds across both lists.
    const refusal = refusalOf(text, judged, positions.length, [...existing, ...added])
    if (refusal) {
      rejected.push({ title, sourceText, ...refusal })
      continue
    }
    // Derived from content alone, without time or counter, so the same suggestion from the same
    // artifact gets the same card id on another run.
    const fingerprint = fnv1aBase36([artifactId, sourceText, replacementText, title].join('|'))
    // Exactly one position is left here, since refusalOf turns away zero and several. The start of
    // the narrowed text is added to it: a quote at offset 4 whose change begins 7 characters in is
    // anchored at 11, even if those words also occur elsewhere.
    added.push({
      id: `review-dialogue-doctor-${fingerprint}`,
      severity: 'warning',
      category: 'dialogue',
      kind: 'replace',
      status: 'pending',
      origin: 'dialogue-doctor',
      patchOperation: 'replace',
      title,
      explanation: suggestion.reason.trim() || '台词专家给出的可直接采纳建议。',
      sourceText,
      replacementText,
      ...anchorsFor(text, (positions[0] ?? 0) + start, sourceText),
      candidateId: `dialogue-doctor:${artifactId || 'local'}:${fingerprint}`,
      sourceSnapshotHash: sourceContentHash,
    })
  }
  return { added, rejected }
}

/** A report in plain words has no list, and may well name faults. */
const isClean = ({ dimensions, findings, isUnlisted }: DialogueDiagnosis) =>
  !isUnlisted && findings.length === 0 && dimensions.every(({ status }) => status !== 'issue')

/** The new cards join those that the episode has, whatever the author has done with these. */
export function mergeDialogueDoctorReport(existing: ChapterReviewSession | null, episode: DiagnosedEpisode) {
  const { artifactId, report, sourceContentHash } = episode
  // Cards of any status are passed on, so the ones already handled also count towards duplicates
  // and the cap.
  const { added, rejected } = compileDialogueDoctorFindings(episode, existing?.findings)
  const dimensionScores = report.dimensions.map(({ id, status, note }) => ({
    dimension: id,
    score: DIMENSION_SCORES[status],
    comment: note,
  }))
  // Status and scores are used when a new session is started; an existing session doesn't receive
  // them here.
  const qualityStatus = isClean(report) ? 'pass' : 'needs-revision'
  // The doctor's report is replaced as a whole, so its imported and suppressed counts describe
  // this import and not a running total.
  const session: ChapterReviewSession = {
    ...withAddedCards(existing ?? startSession(episode, { qualityStatus, dimensionScores }), added),
    lastObservedContentHash: sourceContentHash,
    dialogueDoctorReport: {
      artifactId,
      dimensions: report.dimensions,
      reportMarkdown: report.reportMarkdown,
      importedFindingCount: added.length,
      suppressedFindingCount: rejected.length,
      suppressionNotes: rejected.map(({ title, detail }) => `${title}：${detail}`),
      updatedAt: nowIso(),
    },
  }
  return { session, added, rejected }
}
