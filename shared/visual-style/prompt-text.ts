import { writtenText } from '@shared/stand-ins/texts'

/** A prompt block: one line per non-empty text. */
export function joinLines(lines: readonly string[]): string {
  return lines.filter(Boolean).join('\n')
}

/** A negative prompt from groups of terms that are themselves separated by "、". */
export function negativeList(...groups: string[]): string {
  return `${groups.join('、')}。`
}

export type PromptText = string | readonly string[] | undefined

/** The written lines of a text, or of every text of a list. */
export function linesOf(...texts: PromptText[]): string[] {
  return texts
    .flat()
    .flatMap((text) => text?.split(/\r?\n/) ?? [])
    .map((line) => writtenText(line.trim()))
    .filter(Boolean)
}

/** Nothing for a text that nobody has written. */
export function labelled(label: string, text = ''): string {
  const written = writtenText(text.trim())
  return written && `${label}：${written}`
}
