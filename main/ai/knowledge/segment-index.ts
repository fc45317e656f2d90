// Keeps segments of chapters and reference novels with their vectors, for the search by meaning.

import type { FinishedDraft } from '@main/ports/knowledge'
import { type OpenDatabase, saveLateResult } from '@main/story-state/save'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import type { AiTaskSettings } from '@shared/ai/types'
import { createGate } from '@shared/async/gate'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { nowIso, uniqueId } from '@shared/values'
import { type EmbedTexts, inBatches, providerSupportsEmbedding } from './embeddings'
import { splitForEmbedding } from './segments'
import { vectorToBlob } from './vectors'

const CHAPTER = { minLength: 50, segmentLength: 500 }
const REFERENCE_NOVEL = { minLength: 100, segmentLength: 800 }

export type SegmentSourceType = 'chapter_segment' | 'reference_novel'

interface Source {
  projectId: string
  type: SegmentSourceType
  id: string
  chapterIndex: number | null
  indexedAt: string
}

function deleteSegments(db: SqliteDatabase, { projectId, type, id }: Source): void {
  const sql = 'DELETE FROM story_embeddings WHERE project_id = ? AND source_type = ? AND source_id = ?'
  statement(db, sql).run(projectId, type, id)
}

function insertSegments(db: SqliteDatabase, source: Source, segments: string[], vectors: Float32Array[]): void {
  const insert = statement(
    db,
    `INSERT INTO story_embeddings (id, project_id, source_type, source_id, chapter_index, text_content, embedding, created_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const { projectId, type, id, chapterIndex, indexedAt } = source
  for (const [index, vector] of vectors.entries()) {
    insert.run(uniqueId('segment'), projectId, type, id, chapterIndex, segments[index], vectorToBlob(vector), indexedAt)
  }
}

const missingVectors = () => new Error('向量服务返回的向量数量与文本片段数量不一致。')

export function createSegmentIndex(openDatabase: OpenDatabase, embedTexts: EmbedTexts) {
  // Of two runs for one source, the later must write last.
  const queue = createKeyedSerialQueue()
  /** An author may bring in a hundred books at once, and a provider that is asked for all of them refuses most. */
  const novels = createGate(1)
  const inTurn = ({ projectId, type, id }: Source, work: () => Promise<void>) =>
    queue.run([projectId, type, id].join('\0'), work)
  const save = ({ projectId }: Source, write: (db: SqliteDatabase) => void) =>
    saveLateResult(openDatabase, projectId, (db) => inTransaction(db, () => write(db)))

  /** When no vectors can be had, the segments of the former text go all the same, and that is no error. */
  async function indexChapterSegments(draft: Omit<FinishedDraft, 'context'>): Promise<void> {
    const { settings, projectId, chapterId, chapterIndex, text, signal } = draft
    if (text.length < CHAPTER.minLength || !providerSupportsEmbedding(settings)) return
    const source: Source = { projectId, type: 'chapter_segment', id: chapterId, chapterIndex, indexedAt: nowIso() }
    const segments = splitForEmbedding(text, CHAPTER.segmentLength)
    await inTurn(source, async () => {
      const vectors = await embedTexts(settings, segments, signal).catch(() => undefined)
      const complete = vectors?.length === segments.length
      await save(source, (db) => {
        deleteSegments(db, source)
        if (complete) insertSegments(db, source, segments, vectors)
      })
      if (vectors && !complete) throw missingVectors()
    })
  }

  /** Another text has taken the place of the indexed one, or of one that is just being indexed. */
  async function forgetChapterSegments(projectId: string, chapterId: string): Promise<void> {
    const source: Source = { projectId, type: 'chapter_segment', id: chapterId, chapterIndex: null, indexedAt: '' }
    await inTurn(source, () => save(source, (db) => deleteSegments(db, source)))
  }

  /** Stores batch by batch, so that what a long book has cost so far stays when a request fails. */
  async function indexReferenceNovel(
    settings: AiTaskSettings,
    projectId: string,
    workId: string,
    text: string,
    signal?: AbortSignal,
  ): Promise<void> {
    if (text.length < REFERENCE_NOVEL.minLength || !providerSupportsEmbedding(settings)) return
    const source: Source = { projectId, type: 'reference_novel', id: workId, chapterIndex: null, indexedAt: nowIso() }
    const index = async () => {
      await save(source, (db) => deleteSegments(db, source))
      for (const segments of inBatches(splitForEmbedding(text, REFERENCE_NOVEL.segmentLength))) {
        const vectors = await embedTexts(settings, segments, signal)
        if (vectors.length !== segments.length) throw missingVectors()
        await save(source, (db) => insertSegments(db, source, segments, vectors))
      }
    }
    await novels.run(() => inTurn(source, index), signal)
  }

  return { indexChapterSegments, forgetChapterSegments, indexReferenceNovel }
}
