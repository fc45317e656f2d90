// A job's text. It is stored once for a project, revision and hash, and shared by all jobs over it.
import type { LongTextChunk, LongTextUnitChapter } from '@shared/long-text-decomposition/records'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import { MAX_SOURCE_CHAPTERS, MAX_SOURCE_CHARACTERS } from '@shared/long-text-decomposition/targeted-asset'
import { groupBy } from '@shared/values'
import { hash, shortHash } from '../hash'
import type { ChapterSpan } from '../tansy-planning'
import { newId, text } from './checks'
import type { Store } from './context'

type ChunkPlace = Omit<LongTextChunk, 'text'>

const isLabel = (value: unknown) => typeof value === 'string' && value.length <= 2048
const totalLength = (chapters: readonly LongTextSourceChapter[]) => chapters.reduce((sum, c) => sum + c.text.length, 0)

export function checkChapters(
  chapters: readonly LongTextSourceChapter[],
  refusals: { repeated: string; malformed: string },
): void {
  if (!Array.isArray(chapters) || !chapters.length || chapters.length > MAX_SOURCE_CHAPTERS) {
    throw new Error('章节数量无效')
  }
  const ids = new Set<string>()
  for (const chapter of chapters) {
    if (ids.has(text(chapter?.id, '章节'))) throw new Error(refusals.repeated)
    if (typeof chapter.text !== 'string' || !isLabel(chapter.title)) throw new Error(refusals.malformed)
    ids.add(chapter.id)
  }
  if (chapters.some(({ volume }) => volume !== undefined && !isLabel(volume))) throw new Error('章节分卷无效')
  const length = totalLength(chapters)
  if (!length || length > MAX_SOURCE_CHARACTERS) throw new Error('来源正文为空或超出上限')
}

/** Answers the source's id. */
export function storeSource(
  store: Store,
  source: { projectId: string; revision: string; hash: string; chapters: readonly LongTextSourceChapter[] },
): string {
  const key = [source.projectId, source.revision, source.hash]
  const sql = 'SELECT id FROM ltd_sources WHERE project_id = ? AND revision = ? AND hash = ?'
  const stored = store.one<{ id: string }>(sql, ...key)
  if (stored) return stored.id
  const sourceId = newId('source')
  store.insert('ltd_sources', sourceId, ...key, source.chapters.length, totalLength(source.chapters))
  for (const [ordinal, { id, title, text }] of source.chapters.entries()) {
    store.insert('ltd_chapters', sourceId, id, title, ordinal, text, hash(text), text.length)
  }
  return sourceId
}

export function readChapters(store: Store, sourceId: string): LongTextSourceChapter[] {
  return store.all('SELECT id, title, body AS text FROM ltd_chapters WHERE source_id = ? ORDER BY ordinal', sourceId)
}

export function chunkOfSpan({ chapter, chapterOrder, start, end }: ChapterSpan, order: number): LongTextChunk {
  const place = { chapterId: chapter.id, chapterTitle: chapter.title, chapterOrder, order, start, end }
  return chunkAt(place, chapter.text.slice(start, end))
}

export function chunkAt(place: Omit<ChunkPlace, 'id' | 'hash'>, text: string): LongTextChunk {
  const { chapterId, start, end } = place
  const contentHash = hash(text)
  return { ...place, id: `chunk_${shortHash({ chapterId, start, end, contentHash })}`, hash: contentHash, text }
}

/** A chunk that an earlier job has stored stays as it is. */
export function storeChunk(store: Store, sourceId: string, chunk: LongTextChunk): void {
  const { id, chapterId, order, start, end } = chunk
  const sql = 'INSERT OR IGNORE INTO ltd_chunks VALUES (?, ?, ?, ?, ?, ?, ?, ?)'
  store.run(sql, sourceId, id, chapterId, order, start, end, chunk.hash, chunk.text)
}

const CHUNK_PLACE = `
  k.id, k.chapter_id AS chapterId, c.title AS chapterTitle, c.ordinal AS chapterOrder, k.ordinal AS "order",
  k.start_offset AS start, k.end_offset AS "end", k.hash
  FROM ltd_chunks k JOIN ltd_chapters c ON c.source_id = k.source_id AND c.id = k.chapter_id
  WHERE k.source_id = ? AND k.id = ?`

export function findChunkPlace(store: Store, sourceId: string, chunkId: string): ChunkPlace | undefined {
  return store.one(`SELECT ${CHUNK_PLACE}`, sourceId, chunkId)
}

export function findChunk(store: Store, sourceId: string, chunkId: string): LongTextChunk | undefined {
  return store.one(`SELECT k.body AS text, ${CHUNK_PLACE}`, sourceId, chunkId)
}

export function chaptersOfChunks(chunks: readonly ChunkPlace[]): LongTextUnitChapter[] {
  return [...groupBy(chunks, ({ chapterId }) => chapterId).values()].flatMap((group) =>
    group.slice(0, 1).map(({ chapterId, chapterTitle, chapterOrder }) => ({
      id: chapterId,
      title: chapterTitle,
      number: chapterOrder + 1,
      chunkIds: group.map(({ id }) => id),
    })),
  )
}
