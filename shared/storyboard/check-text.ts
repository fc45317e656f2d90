import { isOfText, sourceMarkOf } from '@shared/chapters/source-mark'
import { textFingerprint } from '@shared/text/fingerprint'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { readMarkdownLines } from '../markdown/lines'
import type { StoryboardSoftCheckReport } from './types'

/** A storyboard without what an editor may change in passing: blank lines, trailing blanks, bullet characters. */
export function normalizeStoryboardCheckText(text: string, marker = '-', separator = ' '): string {
  const lines: string[] = []
  for (const line of readMarkdownLines(text.replace(/\r\n?/g, '\n'))) {
    const canonical = line.text
      .replace(/(?<![ \t])[ \t]+$/, '')
      .replace(/^([ \t]*)[-+*][ \t]+(?=\S)/, `$1${marker}${separator}`)
    if (line.fenced) lines.push(line.text)
    else if (canonical) lines.push(canonical)
  }
  return lines.join('\n').trim()
}

/** Binds a check report to the text that it describes. */
export function hashStoryboardCheckText(text: string): string {
  return `v2:${textFingerprint(normalizeStoryboardCheckText(text))}`
}

/** Of a document as the editor holds it. */
export const hashStoryboardContent = (html: string): string =>
  hashStoryboardCheckText(getScriptSplitTextFromEditorContent(html))

const LEGACY_HASH = /^[a-z\d]+-[a-z\d]+$/
const BULLETS = ['-', '*', '+'].flatMap((marker) => [' ', '  ', '\t'].map((separator) => [marker, separator] as const))

function hasLegacyHash(text: string, hash: string): boolean {
  const raw = text.replace(/\r\n?/g, '\n').trim()
  return textFingerprint(raw) === hash || textFingerprint(raw.replace(/\n(?:[ \t]*\n)+/g, '\n')) === hash
}

/**
 * Whether a hash that a report holds still describes the text. Older versions hashed the text as the model wrote
 * it, so the bullets that it may have had are tried, in the whole text and in its self-check alone.
 */
export function matchesStoryboardCheckHash(savedHash: string, text: string, legacyReference?: string): boolean {
  if (savedHash.startsWith('v2:')) return savedHash === hashStoryboardCheckText(text)
  if (!LEGACY_HASH.test(savedHash)) return false
  const fits = (candidate: string) => hasLegacyHash(candidate, savedHash)
  if (fits(text)) return true

  const canonical = normalizeStoryboardCheckText(text)
  if (legacyReference && fits(legacyReference) && normalizeStoryboardCheckText(legacyReference) === canonical)
    return true
  const selfCheck = canonical.search(/^##[ \t]*自检[ \t]*$/m)
  return BULLETS.some((bullet) => {
    const rewrittenFrom = (at: number) =>
      canonical.slice(0, at) + normalizeStoryboardCheckText(canonical.slice(at), ...bullet)
    return fits(rewrittenFrom(0)) || (selfCheck >= 0 && fits(rewrittenFrom(selfCheck)))
  })
}

/** What a report keeps of the episode's text. */
export const checkedSourceOf = (source: string) => ({
  sourceHash: hashStoryboardCheckText(source),
  sourceMark: sourceMarkOf(source),
})

/** Whether a report has compared the storyboard with the episode's text as it is. Earlier ones hold the hash alone. */
export const isCheckedAgainst = (
  { sourceHash, sourceMark }: Pick<StoryboardSoftCheckReport, 'sourceHash' | 'sourceMark'>,
  source: string,
): boolean => (sourceMark ? isOfText(sourceMark, source) : matchesStoryboardCheckHash(sourceHash, source))
