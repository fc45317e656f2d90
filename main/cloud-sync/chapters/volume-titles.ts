// The volumes of a team's work are outline, which stays on each machine. Their names alone go with the published chapters
// that lie in them.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { statement, updateRow } from '@main/workspace/rows/statements'
import { payloadRecord, type WorkspaceCloudEntity, type WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import type { VolumeTitles } from '@shared/cloud-sync/wire'
import { titledRange } from '@shared/outline/next-number'
import { createOutlineVolume, isUnnamedVolume } from '@shared/outline/volumes'
import { isGivenVolumeTitle } from '@shared/stand-ins/outline'
import { normalizeLookupKey, withUnitRange } from '@shared/text/unit-titles'
import { trimmedText } from '@shared/values'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { placeVolumesOfTeam, readListOrder, readListOrderOfCloud } from '../entities/list-order'
import { cloudEntityToPatch, semanticHashOf, toEntity } from '../entities/model'
import { upsertWorkspaceEntityRow } from '../entities/rows'
import { WORKSPACE_ENTITY_SQLITE_TABLE } from '../entities/tables'
import type { PullNews } from '../pull/news'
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

/**
 * The names that the team does not have yet, of the volumes in which these chapters lie. Who has deleted a volume while it
 * was empty hears its name with the first chapter in it.
 */
export function readVolumeTitlesToSend(
  db: SqliteDatabase,
  projectId: string,
  chapters: readonly WorkspaceCloudEntity[],
): VolumeTitles | undefined {
  const published = new Set(chapters.map((chapter) => payloadRecord(chapter)?.volumeId))
  const volumes = buildWorkspaceCloudEntities(db, projectId, { types: [entityType] })
  const filled = new Set(readPublishedVolumes(db, projectId))
  const named = volumes.filter(
    (volume) =>
      published.has(volume.entityId) &&
      (isNewlyNamed(db, volume) || (!filled.has(volume.entityId) && !isUnnamedVolume(titleOf(volume)))),
  )
  return named.length > 0 ? Object.fromEntries(named.map((volume) => [volume.entityId, titleOf(volume)])) : undefined
}

const ANY_CHAPTER = 'SELECT 1 FROM chapters WHERE project_id = ? AND volume_id = ? LIMIT 1'

type OutlineChange = Pick<WorkspaceEntityChange, 'op' | 'entityType' | 'entityId'>

/** Gives a volume another id, with all that lies in it. */
function renameVolume(db: SqliteDatabase, projectId: string, from: string, to: string): OutlineChange[] {
  const upsert = (type: string) => (row: Row) =>
    ({ op: 'upsert', entityType: type, entityId: cellText(row.id) }) as const
  const move = (table: string, type: string, id = 'id') => {
    const sql = `UPDATE ${table} SET volume_id = ? WHERE project_id = ? AND volume_id = ? RETURNING ${id} AS id`
    return statement(db, sql).all(to, projectId, from).map(upsert(type))
  }
  statement(db, 'UPDATE outline_volumes SET id = ? WHERE project_id = ? AND id = ?').run(to, projectId, from)
  return [
    { op: 'delete', entityType, entityId: from },
    { op: 'upsert', entityType, entityId: to },
    ...move('workflow_documents', 'workflow_document', "volume_id || ':' || doc_key"),
    ...move('outline_items', 'outline_item'),
    ...move('chapters', 'chapter'),
  ]
}

/** A volume that the author has planned under this name, and of which the team has not heard. */
function findOwnVolume(db: SqliteDatabase, projectId: string, title: string, ofTeam: readonly string[]) {
  if (isGivenVolumeTitle(title)) return undefined
  // 第11-20集 names the numbers of its episodes, and those move on behind the team's.
  const isNamedByNumbers = ({ entityId }: WorkspaceCloudEntity) =>
    titledRange({ title }) && statement(db, ANY_CHAPTER).get(projectId, entityId)
  const volumes = buildWorkspaceCloudEntities(db, projectId, { types: [entityType] })
  const [match] = volumes.filter(
    (volume) =>
      normalizeLookupKey(titleOf(volume)) === normalizeLookupKey(title) &&
      !ofTeam.includes(volume.entityId) &&
      !isNamedByNumbers(volume) &&
      !readSyncRow(db, projectId, volume)?.lastRemoteHash &&
      !readAgreedPayload(db, volume, []),
  )
  return match?.entityId
}

/**
 * Makes the volumes of chapters that have arrived without them, where they stand in the team's book. One that the author has
 * planned, too, becomes the team's: whoever publishes second follows the first. `order` is the one that has come with them.
 */
export function addNamedVolumes(
  db: SqliteDatabase,
  projectId: string,
  titles: VolumeTitles,
  order = readListOrderOfCloud(db, projectId),
) {
  const made: WorkspaceEntityChange[] = []
  const joined: OutlineChange[] = []
  if (Object.keys(titles).length === 0) return { made, joined }
  const chapters = statement(db, 'SELECT id, volume_id FROM chapters WHERE project_id = ?').all(projectId)
  const volumeOf = new Map(chapters.map(({ id, volume_id }) => [cellText(id), cellText(volume_id)]))
  const held = new Set(readListOrder(db, projectId).outlineVolumes)
  const missing = [...volumeOf.values()].filter((id) => !held.has(id))
  // One of the team's chapters may have been moved here into a volume of which the team has not heard.
  const heard = new Set([...(order.outlineVolumes ?? []), ...Object.keys(titles)])
  const arranged = (order.chapters ?? []).flatMap((id) => volumeOf.get(id) ?? []).filter((id) => heard.has(id))
  const ofTeam = [...new Set([...arranged, ...missing])]
  for (const entityId of ofTeam) {
    const title = titles[entityId]
    if (!title || held.has(entityId)) continue
    const own = findOwnVolume(db, projectId, title, ofTeam)
    if (own) {
      joined.push(...renameVolume(db, projectId, own, entityId))
      continue
    }
    const { workflowDocuments: _, ...payload } = createOutlineVolume({ id: entityId, title })
    const change = cloudEntityToPatch(toEntity({ projectId, entityType, entityId, payload }))
    if (upsertWorkspaceEntityRow(db, change)) made.push(change)
  }
  if (made.length + joined.length > 0) placeVolumesOfTeam(db, projectId, held, ofTeam)
  return { made, joined }
}

/** Of the volumes that are here. A teammate may send any number of names. */
function readPublishedVolumes(db: SqliteDatabase, projectId: string): string[] {
  const sql = `SELECT id FROM outline_volumes WHERE project_id = ? AND id IN (
    SELECT volume_id FROM chapters JOIN cloud_sync_entities AS synced
      ON synced.project_id = chapters.project_id AND entity_type = 'chapter' AND entity_id = chapters.id
      WHERE chapters.project_id = ? AND last_remote_hash <> '')`
  return statement(db, sql)
    .all(projectId, projectId)
    .map(({ id }) => cellText(id))
}

/** Whether two names differ in nothing but the episodes that they count, as 第1-3集 and 第1-4集. */
export function isCountedOtherwise(own: string, title = ''): boolean {
  const range = titledRange({ title: own })
  return range !== undefined && own !== title && own === withUnitRange(title, range.start, range.end)
}

/**
 * Takes over the names that the team has given since. One that the author has given himself stays, and is noted, so that
 * it does not go to the others with his next chapter. Answers the ids of the renamed volumes, and what to tell of the others.
 * Where volumes `areCounted` by their episodes, that is no name of his.
 */
export function takeVolumeTitles(
  db: SqliteDatabase,
  projectId: string,
  titles: VolumeTitles,
  { areCounted }: { areCounted: boolean },
) {
  const renamed: string[] = []
  const news: PullNews[] = []
  const named = Object.keys(titles).length > 0 ? readPublishedVolumes(db, projectId).filter((id) => titles[id]) : []
  const records = named.map((entityId) => ({ entityType, entityId }))
  for (const volume of records.length > 0 ? buildWorkspaceCloudEntities(db, projectId, { records }) : []) {
    const { entityId } = volume
    const [own, title] = [titleOf(volume), titles[entityId]]
    const agreed = readAgreedPayload(db, volume, [])
    if (agreed?.title === title) continue
    const isInStep = isUnchanged(db, volume)
    const follows = own === title || isUnnamedVolume(own) || (agreed ? own === agreed.title : isInStep)
    const isNamed = !follows && !(areCounted && isCountedOtherwise(own, title))
    const payload = { title, ...(isNamed && { keptTitle: own }) }
    noteAgreedPayloads(db, projectId, [{ ...volume, payload }])
    if (isNamed) news.push({ kind: 'named', payload: { title: `${own}（团队版：${title}）` } })
    if (!follows || own === title) continue
    updateRow(db, WORKSPACE_ENTITY_SQLITE_TABLE[entityType].target, { project_id: projectId, id: entityId, title })
    const [stored] = buildWorkspaceCloudEntities(db, projectId, { records: [volume] })
    if (stored && isInStep) writeHashes(db, stored, semanticHashOf(stored), false)
    renamed.push(entityId)
  }
  return { renamed, news }
}
