// Finds passages of other chapters and of reference novels that are close in meaning to a task.
import { PLACES } from '@main/story-state/follow-chapters'
import type { SqliteDatabase } from '@main/support/sqlite'
import { readStoredChapterBody } from '@main/workspace/chapters'
import type { AiTaskContext, AiTaskSettings } from '@shared/ai/types'
import { isTicked } from '@shared/assistant/context-modules'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { type EmbedTexts, providerSupportsEmbedding } from './embeddings'
import type { SegmentSourceType } from './segment-index'
import { standingSentences } from './segments'
import { buildSemanticQueryPlan, type SemanticQueryPlan } from './semantic-query'
import { type IndexedSegment, type RankedSegment, selectSegments } from './semantic-ranking'
import { blobToVector } from './vectors'

/** Some 250 chapters; it bounds the time for which a search holds the host's thread. */
const MAX_FETCHED_SEGMENTS = 2000
const SHOWN_SEGMENT_LENGTH = 320

export type SemanticSegment = Pick<RankedSegment, 'text' | 'score' | 'sourceType' | 'chapterIndex'>

interface SemanticSearch {
  projectId: string
  context: AiTaskContext
  settings: AiTaskSettings
  signal?: AbortSignal
}

interface SegmentRow {
  source_type: SegmentSourceType
  source_id: string
  chapter_index: number | null
  text_content: string
  embedding: Uint8Array
}

// The nearest chapters first, then the newest rows. The inner query keeps the vectors out of the sorting.
// A deleted chapter or reference work leaves its rows behind, and what the author has thrown away must not come back in a prompt.
// The others stand where they are now: what a chapter tells that was moved behind this one has not happened yet.
const NEAREST_SEGMENTS = `
  SELECT source_type, source_id, place AS chapter_index, text_content, embedding FROM (
    SELECT story_embeddings.rowid AS row, place, COALESCE(ABS(place - :chapterIndex), 999999) AS distance, created_at AS time
    FROM story_embeddings LEFT JOIN (${PLACES}) AS chapter ON source_type = 'chapter_segment' AND chapter.id = source_id
    WHERE project_id = :projectId AND CASE source_type
      WHEN 'chapter_segment' THEN source_id != :chapterId AND place IS NOT NULL
      ELSE source_id IN (SELECT id FROM reference_works) END
    ORDER BY distance, time DESC, row LIMIT :limit
  ) JOIN story_embeddings ON story_embeddings.rowid = row ORDER BY distance, time DESC, row`

function readSegments(
  db: SqliteDatabase,
  projectId: string,
  { chapterId, chapterIndex }: SemanticQueryPlan,
): IndexedSegment[] {
  const rows = db
    .prepare<object, SegmentRow>(NEAREST_SEGMENTS)
    .all({ projectId, chapterId, chapterIndex: chapterIndex ?? null, limit: MAX_FETCHED_SEGMENTS })
  return rows.map((row) => ({
    text: row.text_content,
    sourceType: row.source_type,
    sourceId: row.source_id,
    chapterIndex: row.chapter_index ?? undefined,
    vector: blobToVector(row.embedding),
  }))
}

/** The author may have rewritten a chapter since its draft was indexed, and what he has taken back must not return. */
const presentTextIn = (db: SqliteDatabase, projectId: string) => {
  const bodies = new Map<string, string>()
  return ({ text, sourceType, sourceId }: IndexedSegment): string => {
    if (sourceType === 'reference_novel') return text
    const body = bodies.get(sourceId) ?? getPlainTextFromEditorContent(readStoredChapterBody(db, projectId, sourceId))
    bodies.set(sourceId, body)
    return standingSentences(text, body)
  }
}

export async function retrieveSemanticSegments(
  db: SqliteDatabase,
  embedTexts: EmbedTexts,
  { projectId, context, settings, signal }: SemanticSearch,
): Promise<SemanticSegment[]> {
  if (!providerSupportsEmbedding(settings)) return []
  const plan = buildSemanticQueryPlan(context)
  const isWanted = ({ sourceType }: IndexedSegment) =>
    isTicked(context.enabledContextModules, sourceType === 'reference_novel' ? 'deconstructionLibrary' : 'chapter')
  const segments = plan.queries.length ? readSegments(db, projectId, plan).filter(isWanted) : []
  if (segments.length === 0) return []
  const vectors = await embedTexts(settings, plan.queries, signal)
  return selectSegments(segments, plan, vectors, presentTextIn(db, projectId))
}

export function formatSemanticSegmentsForPrompt(segments: SemanticSegment[], unitLabel: string): string {
  const lines = segments.map(({ text, score, sourceType, chapterIndex }) => {
    const place = chapterIndex === undefined ? [] : [`第${chapterIndex}${unitLabel}`]
    const meta = [sourceType, ...place, `检索分 ${score.toFixed(2)}`].join(' / ')
    return `- [${meta}] ${text.slice(0, SHOWN_SEGMENT_LENGTH)}`
  })
  return lines.length ? ['### 语义检索相关片段', ...lines].join('\n') : ''
}
