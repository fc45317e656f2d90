// Cuts a reference work into the pieces that its analysis looks at.
import { findChapterPlaces } from '@shared/reference-library/chapter-places'
import { trimmedList } from '@shared/values'

export const MAX_CHUNK_CHAR_COUNT = 6000
export const MAX_ANALYSIS_CHUNKS = 9

const PACKED_PIECE_LENGTH = 2600
const SAMPLE_LENGTH = 2200

export function splitParagraphs(text: string): string[] {
  return trimmedList(text.split('\n'))
}

/** Joins neighbours for as long as they fit. A text that is too long by itself is handed to `cut`. */
function pack(texts: readonly string[], limit: number, cut: (text: string) => string[]): string[] {
  const pieces: string[] = []
  let current = ''
  for (const text of texts) {
    const joined = current ? `${current}\n\n${text}` : text
    if (joined.length <= limit) {
      current = joined
    } else if (text.length <= limit) {
      pieces.push(current)
      current = text
    } else {
      pieces.push(current, ...cut(text))
      current = ''
    }
  }
  return trimmedList([...pieces, current])
}

/** At its headings when it has at least two, else into pieces of about a chapter's length. */
export function splitChapters(text: string): string[] {
  const starts = findChapterPlaces(text).map(({ start }) => start)
  if (starts.length < 2) return pack(splitParagraphs(text), PACKED_PIECE_LENGTH, (paragraph) => [paragraph])
  return trimmedList(starts.map((start, index) => text.slice(start, starts[index + 1])))
}

export function mergeSectionsIntoChunks(sections: readonly string[]): string[] {
  const size = MAX_CHUNK_CHAR_COUNT
  return pack(sections, size, (text) =>
    Array.from({ length: Math.ceil(text.length / size) }, (_, index) => text.slice(index * size, (index + 1) * size)),
  )
}

/** Ascending, spread evenly over the book. */
export function pickRepresentativeChunkIndexes(total: number): number[] {
  const count = MAX_ANALYSIS_CHUNKS
  if (total <= count) return Array.from({ length: total }, (_, index) => index)
  const grid = Array.from({ length: count }, (_, step) => Math.round((step * (total - 1)) / (count - 1)))
  return [...new Set([Math.floor(total / 2), ...grid])].sort((a, b) => a - b).slice(0, count)
}

function sampleSections(chapters: readonly string[], text: string): string[] {
  if (chapters.length === 2) return [...chapters]
  if (chapters.length > 2)
    return [0, Math.floor(chapters.length / 2), chapters.length - 1].flatMap((index) => chapters[index] ?? [])
  const starts = [0, Math.floor(text.length / 2) - SAMPLE_LENGTH / 2, text.length - SAMPLE_LENGTH]
  return starts.map((start) => text.slice(Math.max(0, start)).slice(0, SAMPLE_LENGTH))
}

export function buildAnalysisSample(chapters: readonly string[], text: string): string {
  const sections = sampleSections(chapters, text)
  const labels = sections.length === 2 ? ['开篇样本', '后段样本'] : ['开篇样本', '中段样本', '后段样本']
  return sections
    .map((section, index) => `【${labels[index]}】\n${section.trim().slice(0, SAMPLE_LENGTH)}`)
    .join('\n\n')
}
