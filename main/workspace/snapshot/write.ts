import type { AssetFiles } from '@main/asset-files/files'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import type { AppSettingsRecord } from '@shared/channels/workspace'
import { chapterKey } from '@shared/chapters/chapter-key'
import { formatProjectWordCount } from '@shared/projects/display'
import { textFingerprint } from '@shared/text/fingerprint'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import type { ExplicitCloudDelete, OverwrittenText, WorkspacePayload } from '@shared/workspace/types'
import {
  CHAPTER_ASSOCIATIONS,
  keepChapterVersion,
  readStoredChapter,
  writeChapterAssociations,
  writeHumanizedSource,
} from '../chapters'
import { clearDeliveredPendingAssets, clearPendingAsset } from '../handoff/pending'
import { cellText, type Row } from '../rows/codec'
import { appSettingsCodec } from '../rows/settings'
import { deleteRow, insertRow, selectRow, statement, updateRow, upsertRow } from '../rows/statements'
import { TABLES } from '../rows/tables'
import type { WorkspaceStepList } from '../steps'
import { withoutDeletedLocalProjects } from '../tombstones'
import { touchedProjects, type WorkspaceBase } from './base'
import { differenceOf } from './difference'
import { type SavedRow, withoutHeard } from './heard'
import { moveInlineImagesToFiles } from './inline-images'
import { planWrites, type RowWrite } from './plan'

export interface SnapshotWrite {
  /** Normalized. */
  payload: WorkspacePayload
  base?: WorkspaceBase
  explicitDeletes?: readonly ExplicitCloudDelete[]
  overwritten?: readonly OverwrittenText[]
  /** By chapter key the fingerprint of the text that the writer had before him. Of others `base` tells. */
  replacedBodies?: ReadonlyMap<string, unknown>
  /** The writer read its base in this very turn, so no stored image needs protection from it. */
  isCurrent?: boolean
  /** Others have written what the writer has not heard of yet. */
  isBehind?: boolean
  /** What of it they have saved. */
  savedMeanwhile?: readonly SavedRow[]
}

/** The statements that would write a snapshot, with every guard applied. Reads only. */
export function planSnapshot(db: SqliteDatabase, write: SnapshotWrite, steps: WorkspaceStepList): RowWrite[] {
  const payload = withoutDeletedLocalProjects(db, write.payload)
  const removedImages = steps.readRemovedImages(db, touchedProjects(payload, write.base))
  const difference = differenceOf(payload, write.base, write.explicitDeletes)
  return planWrites(db, withoutHeard(difference, write.savedMeanwhile), {
    removedImages,
    isCurrent: write.isCurrent,
    isBehind: write.isBehind,
  })
}

/** Of two scenes with one identity, the first keeps the key. */
export function withFreeIdentityKey(db: SqliteDatabase, scene: Row): Row {
  const owner = statement(db, 'SELECT 1 FROM scene_locations WHERE project_id = ? AND identity_key = ? AND id <> ?')
  const isTaken = scene.identity_key && owner.get(scene.project_id, scene.identity_key, scene.id)
  return isTaken ? { ...scene, identity_key: '' } : scene
}

function isOrphanDocument(db: SqliteDatabase, { table, row }: RowWrite): boolean {
  if (table !== TABLES.chapterParallelDocuments || row.chapter_id === undefined) return false
  return !statement(db, 'SELECT 1 FROM chapters WHERE id = ?').get(row.chapter_id)
}

function applyWrite(db: SqliteDatabase, write: RowWrite, lastEdited: ReadonlyMap<unknown, string>): void {
  const { kind, table, row } = write
  if (kind === 'delete') {
    deleteRow(db, table, row)
    clearPendingAsset(db, table, row)
    if (table === TABLES.chapters) deleteRow(db, CHAPTER_ASSOCIATIONS, { ...row, chapter_id: row.id })
    return
  }
  // The foreign key would refuse it, and with it this save and every later one.
  if (isOrphanDocument(db, write)) return
  const values = table === TABLES.sceneLocations ? withFreeIdentityKey(db, row) : row
  if (kind === 'insert') insertRow(db, table, values)
  else updateRow(db, table, values)
  writeHumanizedSource(db, row)
  if (table === TABLES.chapters && row.asset_association_overrides_json !== undefined) {
    writeChapterAssociations(db, row, lastEdited.get(row.project_id) ?? '')
  }
}

/** A text that the writer has never seen becomes a version. Answers the statement that keeps it. */
function keepUnseenText(
  db: SqliteDatabase,
  { kind, table, row }: RowWrite,
  { base, replacedBodies }: SnapshotWrite,
): RowWrite[] {
  if (kind !== 'update' || table !== TABLES.chapters || row.content === undefined) return []
  const [projectId, chapterId] = [cellText(row.project_id), cellText(row.id)]
  const key = chapterKey(projectId, chapterId)
  const known = base?.bodies.get(key)
  // A page may have read a text, and not shown it because its author was typing on.
  const replaced = replacedBodies?.get(key) ?? (known === undefined ? undefined : textFingerprint(known))
  const chapter = replaced === undefined ? undefined : readStoredChapter(db, projectId, chapterId)
  if (!chapter || getChapterCharacterCount(chapter.content) === 0) return []
  if (textFingerprint(chapter.content) === replaced) return []
  const id = keepChapterVersion(db, projectId, chapter)
  return [{ kind: 'insert', table: TABLES.chapterVersions, row: { project_id: projectId, id } }]
}

function refreshWordCount(db: SqliteDatabase, projectId: string): void {
  const sum = statement(db, 'SELECT sum(word_count) AS total FROM chapters WHERE project_id = ?').get(projectId)
  const text = formatProjectWordCount(Number(sum?.total ?? 0))
  statement(db, 'UPDATE projects SET word_count = ? WHERE id = ? AND word_count IS NOT ?').run(text, projectId, text)
}

/**
 * Writes what the payload changed against its base, in one transaction, and answers the statements. Whatever else the
 * database holds is left alone, so a stale or incomplete payload destroys nothing.
 */
export function writeWorkspaceSnapshotAttempt(
  db: SqliteDatabase,
  write: SnapshotWrite,
  context: { steps: WorkspaceStepList; assets: AssetFiles },
): RowWrite[] {
  return inTransaction(db, () => {
    const payload = context.steps.beforeSave(db, write.payload)
    const writes = planSnapshot(db, { ...write, payload }, context.steps)
    const lastEdited = new Map(payload.projects.map((project) => [project.id, project.lastEdited]))
    const kept = writes.flatMap((rowWrite) => keepUnseenText(db, rowWrite, write))
    if (write.overwritten) context.steps.keepOverwrittenTexts(db, write.overwritten)
    for (const rowWrite of writes) applyWrite(db, rowWrite, lastEdited)
    for (const projectId of touchedProjects(payload, write.base)) refreshWordCount(db, projectId)
    moveInlineImagesToFiles(db, context.assets)
    clearDeliveredPendingAssets(db, payload)
    return [...writes, ...kept]
  })
}

export function writeAppSettingsRow(db: SqliteDatabase, settings: AppSettingsRecord): void {
  inTransaction(db, () => upsertRow(db, TABLES.appSettings, appSettingsCodec.toRow(settings)))
}

export function readAppSettingsRow(db: SqliteDatabase): AppSettingsRecord {
  return appSettingsCodec.fromRow(selectRow(db, TABLES.appSettings, { id: 1 }) ?? {})
}
