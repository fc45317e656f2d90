// The chapter coordinates of an adaptation. Stored runs and jobs name these ids and offsets, so they must not change.
import { findChapterPlaces } from '../reference-library/chapter-places'
import { fnv1aHex } from '../text/fingerprint'
import { parseStoredUnitNumber, parseUnitNumberToken } from '../text/unit-numbers'

export interface AdaptationChapter {
  id: string
  number: number
  title: string
  characterCount: number
  startOffset: number
  endOffset: number
}

/**
 * How new runs read the headings. A run and its jobs keep to the reading they began with: without one that is the first,
 * which knows no 千 and takes 第一百零五章 for chapter 100. The first and the second leave out what stands before the
 * first heading, a prologue for example. The first three take every line of a table of contents for a chapter, and know
 * no headings like 正文 第一章 or 12、归航. The first four take 第一〇五章 for chapter 5, and 第一○五章 for text.
 */
export const CHAPTER_READING = 5

const PIECE_LENGTH = 6000
// A match begins with the first blank line above its heading. Tried from each, thousands of them would take minutes.
const FIRST_HEADING =
  /(?<!^[^\S\r\n]*[\r\n])^\s*(?:#{1,6}\s*)?第\s*([\d０-９零一二三四五六七八九十百两]+)\s*[章节回卷部].{0,80}$/gm
const HEADING =
  /(?<!^[^\S\r\n]*[\r\n])^\s*(?:#{1,6}\s*)?第\s*([\d０-９零〇一二两兩三四五六七八九十百千万萬]+)\s*[章节回卷部].{0,80}$/gm
const NUMERALS = new Map([...[...'零一二三四五六七八九'].map((numeral, value) => [numeral, value] as const), ['两', 2]])

function splitAt(text: string, mark: string): [string, string] {
  const at = text.indexOf(mark)
  return [text.slice(0, at), text.slice(at + 1)]
}

/** Of the first reading. 0 when nothing is recognised. */
function adaptationChineseNumber(numeral: string): number {
  const text = numeral.trim()
  if (/^\d+$/.test(text)) return Number(text)
  if (text.includes('百')) {
    const [hundreds, rest] = splitAt(text, '百')
    return (NUMERALS.get(hundreds) ?? 1) * 100 + adaptationChineseNumber(rest)
  }
  if (!text.includes('十')) return NUMERALS.get(text) ?? 0
  const [tens, ones] = splitAt(text, '十')
  return (NUMERALS.get(tens) ?? 1) * 10 + (NUMERALS.get(ones) ?? 0)
}

function stretch(startOffset: number, endOffset: number) {
  return { characterCount: endOffset - startOffset, startOffset, endOffset }
}

/** The text that the offsets of an index refer to. */
export const withLineFeeds = (text: string): string => text.replaceAll('\r\n', '\n')

export function buildAdaptationChapterIndex(source: string, reading = 1): AdaptationChapter[] {
  const text = withLineFeeds(source)
  const places = findChapterPlaces(text, reading)
  if (places.length > 0) {
    return places.map(({ title, number: named, gapStart }, index) => {
      const number = named ?? index + 1
      const end = places[index + 1]?.gapStart ?? text.length
      return { id: `chapter-${number}-${index + 1}`, number, title, ...stretch(index === 0 ? 0 : gapStart, end) }
    })
  }
  const isFirst = reading < 2
  const headings = [...text.matchAll(isFirst ? FIRST_HEADING : HEADING)]
  const laterNumberOf = reading > 4 ? parseUnitNumberToken : parseStoredUnitNumber
  const numberOf = isFirst ? adaptationChineseNumber : laterNumberOf
  if (headings.length < 2) {
    return Array.from({ length: Math.max(1, Math.ceil(text.length / PIECE_LENGTH)) }, (_, index) => ({
      id: `chunk-${index + 1}`,
      number: index + 1,
      title: `原文分块 ${index + 1}`,
      ...stretch(index * PIECE_LENGTH, Math.min(text.length, (index + 1) * PIECE_LENGTH)),
    }))
  }
  return headings.map((heading, index) => {
    const number = numberOf(heading[1] ?? '') || index + 1
    return {
      id: `chapter-${number}-${index + 1}`,
      number,
      title: heading[0].trim(),
      ...stretch(index === 0 && reading > 2 ? 0 : heading.index, headings[index + 1]?.index ?? text.length),
    }
  })
}

export function hashAdaptationSource(text: string): string {
  return `fnv1a-${fnv1aHex(text)}-${text.length}`
}
