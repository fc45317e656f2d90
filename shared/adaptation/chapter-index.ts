// The chapter coordinates of an adaptation. Only a new one asks for them: a run goes on with those that it has stored.
import { findChapterPlaces } from '../reference-library/chapter-places'
import { fnv1aHex } from '../text/fingerprint'
import { isNamedUnitHeading } from '../text/headings'
import { PIECES, piecesOf } from '../text/pieces'
import { parseUnitNumberToken } from '../text/unit-numbers'
import { findUnitTitle } from '../text/unit-titles'

export interface AdaptationChapter {
  id: string
  number: number
  title: string
  characterCount: number
  startOffset: number
  endOffset: number
}

// A match begins with the first blank line above its heading. Tried from each, thousands of them would take minutes.
const HEADING =
  /(?<!^[^\S\r\n]*[\r\n])^\s*(?:#{1,6}\s*)?第\s*([\d０-９零〇一二两兩三四五六七八九十百千万萬]+)\s*[章节回卷部].{0,80}$/gm
const VOLUME_HEADING = /^\s*(?:#{1,6}\s*)?第[^章节回]{1,12}[卷部]/

function stretch(startOffset: number, endOffset: number) {
  return { characterCount: endOffset - startOffset, startOffset, endOffset }
}

/** The text that the offsets of an index refer to. */
export const withLineFeeds = (text: string): string => text.replaceAll('\r\n', '\n')

export function buildAdaptationChapterIndex(source: string): AdaptationChapter[] {
  const text = withLineFeeds(source)
  const places = findChapterPlaces(text)
  if (places.length > 0) {
    const lastNumbered = places.findLastIndex(({ number }) => number)
    let count = 0
    return places.map(({ title, number: own, gapStart }, index) => {
      // 番外 counts on at the end of the book. Between 第50章 and 第51章 it has the number of the latter.
      const number = own ?? count + 1
      if (own || index > lastNumbered) count = number
      const end = places[index + 1]?.gapStart ?? text.length
      return { id: `chapter-${number}-${index + 1}`, number, title, ...stretch(index === 0 ? 0 : gapStart, end) }
    })
  }
  const headings = [...text.matchAll(HEADING)]
  if (headings.length < 2) {
    const length = PIECES.maxCharacters
    return Array.from({ length: Math.max(1, Math.ceil(text.length / length)) }, (_, index) => ({
      id: `chunk-${index + 1}`,
      number: index + 1,
      title: `原文分块 ${index + 1}`,
      ...stretch(index * length, Math.min(text.length, (index + 1) * length)),
    }))
  }
  return headings.map((heading, index) => {
    const number = parseUnitNumberToken(heading[1] ?? '') || index + 1
    return {
      id: `chapter-${number}-${index + 1}`,
      number,
      title: heading[0].trim(),
      ...stretch(index === 0 ? 0 : heading.index, headings[index + 1]?.index ?? text.length),
    }
  })
}

/** The requests that read the whole text, join the names in it, and sum up each of its `topics`. */
export function countReadings(source: string, topics: number): number {
  const text = withLineFeeds(source)
  return buildAdaptationChapterIndex(text).reduce(
    (sum, { startOffset, endOffset }) => sum + piecesOf(text.slice(startOffset, endOffset), PIECES).length,
    1 + topics,
  )
}

/** 第二卷 第一章 heads a chapter. */
export const isVolume = (title: string) => VOLUME_HEADING.test(title) && !findUnitTitle(title)

/** A new run finds chapters by their numbers, so a book that counts anew in each volume is counted through. */
export function numberChaptersForRun(index: readonly AdaptationChapter[]): AdaptationChapter[] {
  const chapters = index.map((entry) => {
    // Behind a volume's name, too, but not that of 番外：第3章之后.
    const own = isNamedUnitHeading(entry.title) ? undefined : findUnitTitle(entry.title)
    return { ...entry, number: own?.number || entry.number }
  })
  const numbers = chapters.filter(({ title }) => !isVolume(title)).map(({ number }) => number)
  if (numbers.every((number, at) => number >= (numbers[at - 1] ?? 0))) return chapters
  let count = 0
  return chapters.map((entry) => ({ ...entry, number: isVolume(entry.title) ? count + 1 : ++count }))
}

export function hashAdaptationSource(text: string): string {
  return `fnv1a-${fnv1aHex(text)}-${text.length}`
}
