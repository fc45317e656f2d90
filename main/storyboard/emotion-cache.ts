// The emotion analyses of a split document: one row per unit, text of that unit and catalogue version.
import { randomUUID } from 'node:crypto'
import { assertChapterOwnership } from '@main/review/ownership'
import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import type { StoryboardDocumentKey } from '@shared/channels/storyboard'
import {
  parseStoryboardEmotionAnalysis,
  type StoryboardEmotionAnalysis,
  validateStoryboardEmotionAnalysis,
} from '@shared/storyboard/emotions/analysis'
import { STORYBOARD_EMOTION_CATALOG_VERSION } from '@shared/storyboard/emotions/catalog'
import { nowIso, parseJson } from '@shared/values'

const MAX_PAYLOAD_BYTES = 128 * 1024
const OF_EPISODE = 'project_id = @projectId AND chapter_id = @chapterId'
const ROWS_OF_DOCUMENT = `storyboard_emotion_profiles WHERE ${OF_EPISODE} AND document_id = @documentId`

const UPSERT = `
  INSERT INTO storyboard_emotion_profiles (id, project_id, chapter_id, document_id, unit_id, source_hash, unit_hash,
    catalog_version, analysis_model_key, status, payload_json, created_at, updated_at)
  VALUES (@id, @projectId, @chapterId, @documentId, @unitId, @sourceHash, @unitHash,
    @catalogVersion, @modelKey, @status, @payload, @now, @now)
  ON CONFLICT (project_id, document_id, unit_id, unit_hash, catalog_version) DO UPDATE SET
    status = @status, analysis_model_key = @modelKey, payload_json = @payload, updated_at = @now`

function assertDocumentOwnership(db: SqliteDatabase, key: StoryboardDocumentKey): void {
  assertChapterOwnership(db, key.projectId, key.chapterId)
  const row = statement(db, `SELECT 1 FROM chapter_parallel_documents WHERE ${OF_EPISODE} AND id = @documentId`).get(
    key,
  )
  if (!row) throw new Error('分镜文档不存在或不属于当前分集')
}

export function listStoryboardEmotionProfiles(
  db: SqliteDatabase,
  key: StoryboardDocumentKey,
): Record<string, StoryboardEmotionAnalysis> {
  assertDocumentOwnership(db, key)
  const analyses = statement(
    db,
    `SELECT payload_json FROM ${ROWS_OF_DOCUMENT} AND catalog_version = @catalogVersion ORDER BY updated_at, rowid`,
  )
    .all({ ...key, catalogVersion: STORYBOARD_EMOTION_CATALOG_VERSION })
    .flatMap((row) => parseStoryboardEmotionAnalysis(parseJson(row.payload_json)) ?? [])
  return Object.fromEntries(analyses.map((analysis) => [analysis.unitId, analysis]))
}

/** No transaction: each analysis was paid for, and stays when a later one is refused. */
export function saveStoryboardEmotionProfiles(
  db: SqliteDatabase,
  key: StoryboardDocumentKey,
  analyses: readonly unknown[],
): void {
  assertDocumentOwnership(db, key)
  const now = nowIso()
  for (const given of analyses) {
    const analysis = validateStoryboardEmotionAnalysis(given)
    const payload = JSON.stringify(analysis)
    if (Buffer.byteLength(payload) > MAX_PAYLOAD_BYTES) throw new Error('情绪分析结果过大，未写入缓存')
    statement(db, UPSERT).run({ ...analysis, ...key, id: randomUUID(), payload, now })
  }
}

export function invalidateStoryboardEmotionProfiles(db: SqliteDatabase, key: StoryboardDocumentKey): number {
  assertDocumentOwnership(db, key)
  return statement(db, `DELETE FROM ${ROWS_OF_DOCUMENT}`).run(key).changes
}

export function retryStoryboardEmotionProfiles(db: SqliteDatabase, key: StoryboardDocumentKey): number {
  assertDocumentOwnership(db, key)
  return statement(db, `DELETE FROM ${ROWS_OF_DOCUMENT} AND status IN ('failed', 'manual')`).run(key).changes
}
