// What the screenplay tasks have written. It is kept apart from the chapters, each artifact with its versions.
import { randomUUID } from 'node:crypto'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { insertRow, statement } from '@main/workspace/rows/statements'
import {
  type NewScreenplayArtifact,
  SCREENPLAY_KINDS,
  type ScreenplayArtifact,
  type ScreenplayArtifactVersion,
} from '@shared/ai/screenplay-artifacts'
import { asRecord, asText, choice, nowIso, parseJson, type UnknownRecord } from '@shared/values'
import { assertProjectExists } from './ownership'

/**
 * A stored source id that reads as empty is left out of the result altogether, since spreading an
 * empty string adds no field.
 */
function artifactFromRow(row: UnknownRecord): ScreenplayArtifact {
  const sourceArtifactId = asText(row.source_artifact_id)
  return {
    id: asText(row.id),
    projectId: asText(row.project_id),
    kind: choice(row.kind, SCREENPLAY_KINDS, 'draft'),
    title: asText(row.title),
    ...(sourceArtifactId && { sourceArtifactId }),
    sourceHash: asText(row.source_hash),
    skillId: asText(row.skill_id),
    skillVersion: asText(row.skill_version),
    payload: asRecord(parseJson(row.payload_json)),
    markdown: asText(row.markdown),
    createdAt: asText(row.created_at),
    updatedAt: asText(row.updated_at),
  }
}

/** Keeps the artifact, as it stands now, as its next version. */
function recordVersion(db: SqliteDatabase, artifactId: string): void {
  // The copy is made from the artifact's own row, so that row must already hold the new content
  // when this runs. Numbers count per artifact: with versions 1 and 2 stored the next is 3, and
  // the first gets 1 because max over no rows is null.
  statement(
    db,
    `INSERT INTO screenplay_artifact_versions
      (id, artifact_id, project_id, version_number, source_hash, payload_json, markdown, created_at)
    SELECT @versionId, id, project_id,
      (SELECT coalesce(max(version_number), 0) + 1 FROM screenplay_artifact_versions WHERE artifact_id = @artifactId),
      source_hash, payload_json, markdown, updated_at
    FROM screenplay_artifacts WHERE id = @artifactId`,
  ).run({ versionId: randomUUID(), artifactId })
}

export function createScreenplayArtifact(db: SqliteDatabase, artifact: NewScreenplayArtifact): ScreenplayArtifact {
  if (!artifact.projectId.trim()) throw new Error('projectId 不能为空')
  const now = nowIso()
  // One object serves both the insert and the answer. The payload in the answer has therefore been
  // through JSON, just as it will be when read from the table later.
  const row = {
    id: randomUUID(),
    project_id: artifact.projectId,
    kind: artifact.kind,
    title: artifact.title,
    source_artifact_id: artifact.sourceArtifactId ?? null,
    source_hash: artifact.sourceHash,
    skill_id: artifact.skillId,
    skill_version: artifact.skillVersion,
    payload_json: JSON.stringify(artifact.payload),
    markdown: artifact.markdown,
    created_at: now,
    updated_at: now,
  }
  inTransaction(db, () => {
    // An answer that arrives after its project was deleted would leave the script behind for good.
    assertProjectExists(db, artifact.projectId)
    // The order matters: recordVersion selects from the table and would find nothing to copy
    // before this insert.
    insertRow(db, { name: 'screenplay_artifacts', key: ['id'] }, row)
    recordVersion(db, row.id)
  })
  return artifactFromRow(row)
}

/**
 * Overwrites the artifact in place and then records the new content as a further version, so
 * earlier content lives on only in the versions table.
 */
export function createScreenplayArtifactVersion(
  db: SqliteDatabase,
  { artifactId, projectId, sourceHash, payload, markdown }: ScreenplayArtifactVersion,
): ScreenplayArtifact {
  return inTransaction(db, () => {
    // A payload or markdown that is not given is bound as null, and coalesce then keeps the stored
    // value. Empty markdown is not null and does replace it. The source hash is replaced each
    // time.
    const row = statement(
      db,
      `UPDATE screenplay_artifacts
      SET source_hash = ?, payload_json = coalesce(?, payload_json), markdown = coalesce(?, markdown), updated_at = ?
      WHERE id = ? AND project_id = ? RETURNING *`,
    ).get(sourceHash, payload ? JSON.stringify(payload) : null, markdown ?? null, nowIso(), artifactId, projectId)
    if (!row) throw new Error('screenplay artifact 不存在')
    recordVersion(db, artifactId)
    return artifactFromRow(row)
  })
}

/** An empty kind lists all. */
export function listScreenplayArtifacts(db: SqliteDatabase, projectId: string, kind: string): ScreenplayArtifact[] {
  // Artifacts updated at the same moment are ordered by rowid, the later inserted first.
  const sql = `SELECT * FROM screenplay_artifacts WHERE project_id = ? AND ? IN ('', kind)
    ORDER BY updated_at DESC, rowid DESC`
  return statement(db, sql).all(projectId, kind).map(artifactFromRow)
}

/**
 * Both statements name the project first and the artifact second, because they share one
 * positional key. The answer tells whether the artifact itself was there, whatever number of
 * versions went with it.
 */
export function deleteScreenplayArtifact(db: SqliteDatabase, projectId: string, artifactId: string): boolean {
  const key = [projectId, artifactId]
  return inTransaction(db, () => {
    statement(db, 'DELETE FROM screenplay_artifact_versions WHERE project_id = ? AND artifact_id = ?').run(key)
    return statement(db, 'DELETE FROM screenplay_artifacts WHERE project_id = ? AND id = ?').run(key).changes > 0
  })
}
