// Characters are counted, so their chunks never overlap: they are cut at the ends of paragraphs and sentences.
import { lastOfEach } from '@shared/values'
import { buildAssetExtractionRecord } from '../state'
import type { ExtractionChapter } from '../view'
import { chooseForwardBoundary, chooseMiddleBoundary } from './cuts'
import type { CharacterChunkSegment, CharacterExtractionChunk } from './types'

/**
 * Measured as string length, in UTF-16 units.
 */
const CHARACTER_EXTRACTION_TARGET_CHARS = 7200
export const CHUNK_SEPARATOR = '\n\n'

function splitChapter(chapter: ExtractionChapter, target: number): CharacterChunkSegment[] {
  const { id: chapterId, title: chapterTitle, text } = chapter
  const record = buildAssetExtractionRecord(chapter)
  const segments: CharacterChunkSegment[] = []
  // Each end is the next start, so the segments cover the chapter without gap or overlap. An empty
  // chapter yields none.
  for (let start = 0; start < text.length; ) {
    const end = start + target >= text.length ? text.length : chooseForwardBoundary(text, start, start + target)
    segments.push({ chapterId, chapterTitle, text: text.slice(start, end), sourceStart: start, sourceEnd: end, record })
    start = end
  }
  return segments
}

export function characterChunkOf(index: number, segments: CharacterChunkSegment[]): CharacterExtractionChunk {
  // A chapter with several segments in the chunk is listed once.
  const chapters = lastOfEach(segments, ({ chapterId }) => chapterId)
  return {
    index,
    text: segments.map(({ text }) => text).join(CHUNK_SEPARATOR),
    chapterIds: chapters.map(({ chapterId }) => chapterId),
    chapterTitles: chapters.map(({ chapterTitle }) => chapterTitle),
    records: chapters.map(({ record }) => record),
    segments,
  }
}

export function buildCharacterExtractionChunks(
  chapters: readonly ExtractionChapter[],
  target = CHARACTER_EXTRACTION_TARGET_CHARS,
): CharacterExtractionChunk[] {
  const groups: CharacterChunkSegment[][] = []
  let length = 0
  for (const segment of chapters.flatMap((chapter) => splitChapter(chapter, target))) {
    const pending = groups.at(-1)
    // The separator is counted before the check, because joining adds it. With a target of 7200,
    // two segments of 3000 fit as 6002, and a third would make 9004 and opens a new group.
    length += CHUNK_SEPARATOR.length + segment.text.length
    if (pending && length <= target) pending.push(segment)
    else {
      groups.push([segment])
      // The first segment of a group has no separator before it.
      length = segment.text.length
    }
  }
  return groups.map((segments, index) => characterChunkOf(index, segments))
}

/** `position` counts in the joined text. */
function splitSegmentsAt(segments: readonly CharacterChunkSegment[], position: number) {
  const left: CharacterChunkSegment[] = []
  const right: CharacterChunkSegment[] = []
  // The cut relative to the start of the current segment. A cut that falls into a separator leaves
  // the earlier segment whole on the left and the next one whole on the right.
  let offset = position
  for (const segment of segments) {
    const { text, sourceStart } = segment
    if (offset <= 0) right.push(segment)
    else if (offset >= text.length) left.push(segment)
    else {
      // The source range is cut along with the text, so both parts still point to their place in
      // the chapter.
      left.push({ ...segment, text: text.slice(0, offset), sourceEnd: sourceStart + offset })
      right.push({ ...segment, text: text.slice(offset), sourceStart: sourceStart + offset })
    }
    offset -= text.length + CHUNK_SEPARATOR.length
  }
  return [left, right]
}

export function splitSaturatedCharacterExtractionChunk(
  chunk: CharacterExtractionChunk,
): CharacterExtractionChunk[] | undefined {
  const halves = splitSegmentsAt(chunk.segments, chooseMiddleBoundary(chunk.text))
  // A text of a single character is cut at 0, which leaves the left side empty: it cannot be
  // split.
  if (halves.some((half) => !half.length)) return undefined
  // The second half takes the next index; chunks that follow are not renumbered here.
  return halves.map((half, offset) => characterChunkOf(chunk.index + offset, half))
}
