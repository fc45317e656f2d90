// Which chapters of a file the book holds already, whatever they are called there.
import { toSimplified } from '@shared/text/script'
import type { ImportedChapter } from './types'

/** A book may come back in the other script, which has quotation marks of its own. */
export const inOneScript = (text: string) => toSimplified(text).replace(/[“”‘’「」『』]/g, '')

const linesOf = (text: string) =>
  inOneScript(text)
    .split('\n')
    .flatMap((line) => line.trim() || [])

/** The ids of the imported chapters of which most words stand in the texts of the book. */
export function findKnownChapters(bookTexts: readonly string[], imported: readonly ImportedChapter[]): Set<string> {
  const held = new Set(bookTexts.flatMap(linesOf))
  const lengthOf = (lines: readonly string[]) => lines.reduce((sum, line) => sum + line.length, 0)
  const isKnown = ({ content }: ImportedChapter) => {
    const lines = linesOf(content)
    return lengthOf(lines.filter((line) => held.has(line))) > lengthOf(lines) / 2
  }
  return new Set(imported.filter(isKnown).map(({ id }) => id))
}
