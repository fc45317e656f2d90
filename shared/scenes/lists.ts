import { toSimplified } from '@shared/text/script'
import { scalarText, uniqueBy } from '@shared/values'
import type { EvidenceSnippet } from './types'

/** It also tells chapter titles and image paths apart. */
const textKey = (text: string) => text.normalize('NFKC').toLowerCase().replace(/\s/g, '')

/** Unlike an identity key this keeps punctuation. */
export const normalizeSceneName = (name: string) => toSimplified(textKey(name))

export function uniqueStrings(values: readonly unknown[], limit = 12): string[] {
  return uniqueBy(values.map((value) => scalarText(value)).filter(Boolean), textKey).slice(0, limit)
}

/** Whole passages only, each once. They keep their further fields. */
export function uniqueEvidence<Passage extends EvidenceSnippet>(passages: readonly Passage[], limit = 8): Passage[] {
  const whole = passages
    .map((passage) => ({ ...passage, chapterTitle: passage.chapterTitle.trim(), snippet: passage.snippet.trim() }))
    .filter(({ chapterTitle, snippet }) => chapterTitle && snippet)
  return uniqueBy(whole, ({ chapterTitle, snippet }) => `${chapterTitle}\0${snippet}`).slice(0, limit)
}
