import type { AdaptationChapter } from '@shared/adaptation/chapter-index'

const HEADING = /(?:^|\n)\s*(第\s*\d+\s*[章节回]|Chapter\s*\d+)[^\n]*/gi

/** The chapters of a book whose index was not stored. It knows Arabic numbers alone. */
export function fallbackChapterIndex(text: string): AdaptationChapter[] {
  const headings = [...text.matchAll(HEADING)]
  if (headings.length === 0) {
    return [
      {
        id: 'source-range-1',
        number: 1,
        title: '原文（范围推断）',
        characterCount: text.length,
        startOffset: 0,
        endOffset: text.length,
      },
    ]
  }
  return headings.map(({ index, 1: heading = '' }, position) => {
    const endOffset = headings[position + 1]?.index ?? text.length
    const number = Number(/\d+/.exec(heading)?.[0])
    return {
      id: `source-chapter-${number}-${position}`,
      number,
      title: heading.trim(),
      characterCount: endOffset - index,
      startOffset: index,
      endOffset,
    }
  })
}
