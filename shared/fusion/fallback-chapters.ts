import { type AdaptationChapter, buildAdaptationChapterIndex } from '@shared/adaptation/chapter-index'

const HEADING = /(?<![^\n])[^\S\n]*(第\s*\d+\s*[章节回]|Chapter\s*\d+)[^\n]*/gi

/** A chapter takes the blank lines above its heading. A pattern that matched them would try each of them anew. */
function startWithGap(text: string, lineStart: number): number {
  let start = lineStart
  while (start > 0 && !text[start - 1]?.trim()) start--
  return start && text.indexOf('\n', start)
}

/** The chapters of a book whose index was not stored. Without Arabic numbers they are counted as an adaptation does. */
export function fallbackChapterIndex(text: string): AdaptationChapter[] {
  const headings = [...text.matchAll(HEADING)].map(({ index, 1: heading = '' }) => ({
    heading,
    start: startWithGap(text, index),
  }))
  if (headings.length === 0) return buildAdaptationChapterIndex(text)
  return headings.map(({ heading, start }, position) => {
    const endOffset = headings[position + 1]?.start ?? text.length
    const number = Number(/\d+/.exec(heading)?.[0])
    return {
      id: `source-chapter-${number}-${position}`,
      number,
      title: heading.trim(),
      characterCount: endOffset - start,
      startOffset: start,
      endOffset,
    }
  })
}
