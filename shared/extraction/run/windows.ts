// Scenes and props are read in overlapping windows, so that nothing is lost at a cut.
import { HEADING_LINES, underHeading } from '../headings'
import type { ExtractionChapter } from '../view'
import { CHUNK_SEPARATOR } from './character-chunks'
import { nearestTo, wholeCharacterCut } from './cuts'

export const WINDOW_CHARS = { scenes: 7600, props: 7200 }
const OVERLAP = 240
const MIN_SPLIT_CHARS = 1200
const CUT_REACH = 260

export function buildTextWindows(chapters: readonly ExtractionChapter[], target: number, projectKind: unknown) {
  const chunks: { text: string; chapterIds: string[] }[] = []
  for (const { id, title, text } of chapters) {
    if (!text.trim()) continue
    for (let start = 0; ; start += target - OVERLAP) {
      const part = text.slice(wholeCharacterCut(text, start), wholeCharacterCut(text, start + target))
      const window = underHeading(projectKind, title, part)
      const pending = chunks.at(-1)
      if (pending && pending.text.length + CHUNK_SEPARATOR.length + window.length <= target) {
        pending.text += CHUNK_SEPARATOR + window
        pending.chapterIds.push(id)
      } else chunks.push({ text: window, chapterIds: [id] })
      if (start + target >= text.length) break
    }
  }
  return chunks
}

/** Two overlapping halves, each of which begins with the heading of its chapter. */
export function splitSaturatedSceneChunk(text: string): string[] | undefined {
  if (text.length <= MIN_SPLIT_CHARS) return undefined
  const middle = Math.floor(text.length / 2)
  const from = middle - CUT_REACH
  const ends = [...text.slice(from, middle + CUT_REACH).matchAll(/[\n。！？!?；;]/g)].map(
    ({ index }) => from + index + 1,
  )
  const cut = nearestTo(middle, ends) ?? middle

  const rightStart = wholeCharacterCut(text, cut - OVERLAP)
  const right = text.slice(rightStart)
  // Looked for in the whole text: the right half may begin in the middle of a heading.
  const heading = [...text.matchAll(HEADING_LINES)].findLast(({ index }) => index < rightStart)?.[0]
  return [
    text.slice(0, wholeCharacterCut(text, cut + OVERLAP)),
    heading && !right.startsWith(heading) ? `${heading}\n${right}` : right,
  ]
}
