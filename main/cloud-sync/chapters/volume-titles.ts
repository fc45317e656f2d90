// The volumes of a team's work are outline, which stays on each machine. Their names alone go with the published chapters
// that lie in them.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement, updateRow } from '@main/workspace/rows/statements'
import { payloadRecord, type WorkspaceCloudEntity, type WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import type { VolumeTitles } from '@shared/cloud-sync/wire'
import { createOutlineVolume, isUnnamedVolume } from '@shared/outline/volumes'
import { trimmedText } from '@shared/values'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { cloudEntityToPatch, semanticHashOf, toEntity } from '../entities/model'
import { upsertWorkspaceEntityRow } from '../entities/rows'
import { WORKSPACE_ENTITY_SQLITE_TABLE } from '../entities/tables'
import { noteAgreedPayloads, readAgreedPayload } from '../state/agreed'
import { isUnchangedSinceSync, readSyncRow, writeHashes } from '../state/dirty'

const entityType = 'outline_volume'

const titleOf = (volume: WorkspaceCloudEntity) => trimmedText(payloadRecord(volume)?.title)

const isUnchanged = (db: SqliteDatabase, volume: WorkspaceCloudEntity) =>
  isUnchangedSinceSync(readSyncRow(db, volume.projectId, volume), semanticHashOf(volume))

/** Whether the author has named the volume since the team's name was last heard of. */
function isNewlyNamed(db: SqliteDatabase, volume: WorkspaceCloudEntity): boolean {
  const title = titleOf(volume)
  if (!title || isUnnamedVolume(title)) return false
  const agreed = readAgreedPayload(db, volume, [])
  return agreed ? title !== agreed.title && title !== agreed.keptTitle : !isUnchanged(db, volume)
}

/** The names that the team does not have yet, of the volumes in which these chapters lie. */
export function readVolumeTitlesToSend(
  db: SqliteDatabase,
  projectId: string,
  chapters: readonly WorkspaceCloudEntity[],
): VolumeTitles | undefined {
  const published = new Set(chapters.map((chapter) => payloadRecord(chapter)?.volumeId))
  const volumes = buildWorkspaceCloudEntities(db, projectId, { types: [entityType] })
  const named = volumes.filter((volume) => published.has(volume.entityId) && isNewlyNamed(db, volume))
  return named.length > 0 ? Object.fromEntries(named.map((volume) => [volume.entityId, titleOf(volume)])) : undefined
}

/** Makes the volumes of chapters that have arrived without them, in the order of the book. Answers what was written. */
export function addNamedVolumes(db: SqliteDatabase, projectId: string, titles: VolumeTitles): WorkspaceEntityChange[] {
  if (Object.keys(titles).length === 0) return []
  const sql = `SELECT volume_id FROM chapters
    WHERE project_id = ? AND volume_id NOT IN (SELECT id FROM outline_volumes WHERE project_id = ?)
    GROUP BY volume_id ORDER BY min(sort_order)`
  const missing = statement(db, sql).all(projectId, projectId)
  return missing.flatMap((row) => {
    const entityId = cellText(row.volume_id)
    const title = titles[entityId]
    if (!title) return []
    const { workflowDocuments: _, ...payload } = createOutlineVolume({ id: entityId, title })
    const change = cloudEntityToPatch(toEntity({ projectId, entityType, entityId, payload }))
    return upsertWorkspaceEntityRow(db, change) ? [change] : []
  })
}

/**
 * Takes over the names that the team has given since. One that the author has given himself stays, and is noted, so that
 * it does not go to the others with his next chapter. Answers the ids of the renamed volumes.
 */
export function takeVolumeTitles(db: SqliteDatabase, projectId: string, titles: VolumeTitles): string[] {
  const records = Object.keys(titles).map((entityId) => ({ entityType, entityId }))
  if (records.length === 0) return []
  return buildWorkspaceCloudEntities(db, projectId, { records }).flatMap((volume) => {
    const { entityId } = volume
    const [own, title] = [titleOf(volume), titles[entityId]]
    const agreed = readAgreedPayload(db, volume, [])
    if (agreed?.title === title) return []
    const isInStep = isUnchanged(db, volume)
    const follows = own === title || isUnnamedVolume(own) || (agreed ? own === agreed.title : isInStep)
    const payload = { title, ...(!follows && { keptTitle: own }) }
    noteAgreedPayloads(db, projectId, [{ ...volume, payload }])
    if (!follows || own === title) return []
    updateRow(db, WORKSPACE_ENTITY_SQLITE_TABLE[entityType].target, { project_id: projectId, id: entityId, title })
    const [renamed] = buildWorkspaceCloudEntities(db, projectId, { records: [volume] })
    if (renamed && isInStep) writeHashes(db, renamed, semanticHashOf(renamed), false)
    return [entityId]
  })
}
