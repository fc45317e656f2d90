// A new name costs no storyboard: whoever bears it looks as before. But the clips speak, and one that says the old name is old.
import { isOfText, markIn, type Renamed, renamer, sourceFieldsOf, wordsToCompare } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { parseEpisodeSpeaker } from '@shared/screenplay/speaker'
import { spokenLines } from '@shared/screenplay/spoken-lines'
import { checkedSourceOf, isCheckedAgainst } from './check-text'
import { dialogueColonIndex, isDialoguePrefix } from './dialogue'
import { linesOf, wordsOfLine } from './told-lines'

/** A storyboard and the check of it, as new as they were before their text got other words for the same. */
export function ofReworded(document: ChapterParallelDocument, former: string, text: string): ChapterParallelDocument {
  const { sourceChapterContentHash, storyboardSoftCheck: check } = document
  const isMadeOfIt = sourceChapterContentHash !== '' && isOfText(markIn(document), former)
  const isChecked = check && isCheckedAgainst(check, former)
  if (!isMadeOfIt && !isChecked) return document
  return {
    ...document,
    ...(isMadeOfIt && sourceFieldsOf(text)),
    ...(isChecked && { storyboardSoftCheck: { ...check, ...checkedSourceOf(text) } }),
  }
}

const SPOKEN = /(“[^”]*”|「[^」]*」|『[^』]*』|"[^"\n]*")/
const DIRECTION = /([（(][^）)]*[）)])/

/** All but what stands in quotation marks. */
export const unquotedRenamed = (text: string, rename: (text: string) => string) =>
  text
    .split(SPOKEN)
    .map((part, at) => (at % 2 === 1 ? part : rename(part)))
    .join('')

function unspokenRenamed(line: string, rename: (text: string) => string): string {
  const colon = dialogueColonIndex(line)
  const label = line.slice(0, Math.max(0, colon))
  const speech = isDialoguePrefix(label) || parseEpisodeSpeaker(label) ? line.slice(colon) : ''
  const head = line.slice(0, line.length - speech.length)
  const said = speech.split(DIRECTION).map((part, at) => (at % 2 === 1 ? rename(part) : part))
  return unquotedRenamed(head, rename) + said.join('')
}

/** The storyboard as of a source that calls everybody as the script does, wherever that changes no spoken word. */
export function withPresentNames(
  document: ChapterParallelDocument,
  script: string,
  renamed: Renamed,
): ChapterParallelDocument {
  const { sourceText } = document
  if (!sourceText || renamed.length === 0 || isOfText(markIn(document), script)) return document
  // An earlier version that returns has a former name.
  const called = (line: string) => wordsToCompare(unspokenRenamed(line, renamer(renamed)))
  const present = new Map(spokenLines(script).map(({ text, written }) => [called(text), written]))
  const lines = spokenLines(sourceText).map(({ text, written }) => present.get(called(text)) ?? written)
  const text = lines.join('\n')
  return text === sourceText ? document : ofReworded(document, sourceText, text)
}

const storyOf = (script: string) => linesOf(script).map(wordsOfLine).join('')

/** Whether a storyboard is of the script as it is, but for the numbers of its scenes and heads without any. */
export function isOfScript(document: ChapterParallelDocument, script: string, renamed: Renamed): boolean {
  const present = withPresentNames(document, script, renamed)
  return isOfText(markIn(present), script) || (!!present.sourceText && storyOf(present.sourceText) === storyOf(script))
}
