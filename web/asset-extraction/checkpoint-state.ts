// What the backend keeps of a run. It has the chapters from the first state that brings them, so no later one carries what
// was cut out of them.
import { characterChunkOf } from '@shared/extraction/run/character-chunks'
import type {
  AssetExtractionChunk,
  AssetExtractionRun,
  CharacterChunkSegment,
  CharacterExtractionChunk,
} from '@shared/extraction/run/types'
import type { ExtractionChapter } from '@shared/extraction/view'

export const SOURCE_MISSING = '提取进度缺少原始正文'

type StoredSegment = Omit<CharacterChunkSegment, 'text'>

interface StoredCharacterChunk extends Omit<CharacterExtractionChunk, 'text' | 'segments'> {
  segments: StoredSegment[]
}

interface CutChunk extends Omit<AssetExtractionChunk, 'text' | 'characterChunk'> {
  text?: undefined
  characterChunk: StoredCharacterChunk
}

/** An earlier version stored every chunk with its text, as those of scenes and props still are. */
type StoredChunk = AssetExtractionChunk | CutChunk

export interface StoredRun extends Omit<AssetExtractionRun, 'chapters' | 'chunks'> {
  chapters?: readonly ExtractionChapter[]
  chunks: StoredChunk[]
}

function storedChunk(chunk: AssetExtractionChunk): StoredChunk {
  const { text: _text, characterChunk, ...rest } = chunk
  if (!characterChunk) return chunk
  const { text: _joined, segments, ...cut } = characterChunk
  return { ...rest, characterChunk: { ...cut, segments: segments.map(({ text: _, ...segment }) => segment) } }
}

export function storedRun({ chapters, ...run }: AssetExtractionRun, carriesChapters: boolean): StoredRun {
  return { ...run, ...(carriesChapters && { chapters }), chunks: run.chunks.map(storedChunk) }
}

export function restoredRun(run: StoredRun, chapters: readonly ExtractionChapter[]): AssetExtractionRun {
  const texts = new Map(chapters.map(({ id, text }) => [id, text]))
  function withText(segment: StoredSegment): CharacterChunkSegment {
    const text = texts.get(segment.chapterId)
    if (text === undefined) throw new Error(SOURCE_MISSING)
    return { ...segment, text: text.slice(segment.sourceStart, segment.sourceEnd) }
  }
  const chunks = run.chunks.map((chunk): AssetExtractionChunk => {
    if (chunk.text !== undefined) return chunk
    const characterChunk = characterChunkOf(chunk.characterChunk.index, chunk.characterChunk.segments.map(withText))
    return { ...chunk, text: characterChunk.text, characterChunk }
  })
  return { ...run, chapters, chunks }
}
