// What travels, as it stands in a studio's database.
import { join } from 'node:path'
import { buildWorkspaceCloudEntities } from '@main/cloud-sync/entities/build'
import { readListOrder } from '@main/cloud-sync/entities/list-order'
import { semanticHashOf } from '@main/cloud-sync/entities/model'
import { openDatabase } from '@main/support/sqlite'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { AUTOMATIC_TEAM_GRAPH_TYPES } from '@shared/cloud-sync/entity-types'
import { conflictCopyTitle, isConflictCopy } from '@shared/text/title-marks'
import { asRecord, asText } from '@shared/values'
import type { Machine } from './machines'
import { withDatabase } from './studio-database'

export interface Work {
  projectId: string
  ownerType: 'personal' | 'team'
}

export interface StoredRecord {
  hash: string
  payload: Record<string, unknown>
}

/** By type and id. */
export type Records = Map<string, StoredRecord>

/** The rest of a team's work went with the first upload, and stays as each member keeps it. */
const TEAM_TYPES = [...AUTOMATIC_TEAM_GRAPH_TYPES, 'visual_style_profile', 'chapter']

export function readRecords(studio: Machine, { projectId, ownerType }: Work): Records {
  const wanted = ownerType === 'team' ? { types: TEAM_TYPES } : undefined
  const entities = withDatabase(studio, (db) => buildWorkspaceCloudEntities(db, projectId, wanted))
  // A copy of what the team has deleted is no part of its work.
  const copies = ownerType === 'team' ? copiesIn(entities) : []
  const shared = entities.filter(
    ({ entityId, payload }) => ![entityId, asRecord(payload).chapterId].some((id) => copies.includes(id)),
  )
  return new Map(
    shared.map((entity) => {
      const { outlineItemId, ...rest } = asRecord(entity.payload)
      // Which plan a chapter of a team tells stays with whoever has tied them.
      const payload = ownerType === 'team' ? rest : asRecord(entity.payload)
      return [`${entity.entityType}:${entity.entityId}`, { hash: semanticHashOf({ ...entity, payload }), payload }]
    }),
  )
}

const copiesIn = (entities: readonly WorkspaceCloudEntity[]): unknown[] =>
  entities
    .filter(
      ({ entityType, payload }) =>
        entityType === 'chapter' && isConflictCopy({ title: asText(asRecord(payload).title) }),
    )
    .map(({ entityId }) => entityId)

/** The chapters, and the volumes that hold any: others of a team's stay with whoever has planned them. */
function readOrders(studio: Machine, work: Work): string[] {
  const { chapters = [], outlineVolumes = [] } = withDatabase(studio, (db) => readListOrder(db, work.projectId))
  const records = readRecords(studio, work)
  const shared = chapters.filter((id) => records.has(`chapter:${id}`))
  const filled = new Set(shared.map((id) => records.get(`chapter:${id}`)?.payload.volumeId))
  return [shared, outlineVolumes.filter((id) => filled.has(id))].map((ids) => ids.join(' '))
}

const changedMembers = (one: StoredRecord, other: StoredRecord) =>
  [...new Set([...Object.keys(one.payload), ...Object.keys(other.payload)])].filter(
    (key) => JSON.stringify(one.payload[key]) !== JSON.stringify(other.payload[key]),
  )

/** Nothing when the two studios hold the same work. */
export function differences(work: Work, [one, other]: readonly [Machine, Machine]): string[] {
  const [left, right] = [readRecords(one, work), readRecords(other, work)]
  const records = [...new Set([...left.keys(), ...right.keys()])].flatMap((key) => {
    const [here, there] = [left.get(key), right.get(key)]
    if (!here || !there) return [`${key} is only with the ${here ? 'first' : 'second'}`]
    return here.hash === there.hash ? [] : [`${key} differs in ${changedMembers(here, there).join(', ')}`]
  })
  const [here, there] = [readOrders(one, work), readOrders(other, work)]
  const orders = here.flatMap((ids, list) =>
    ids === there[list] ? [] : [`the ${list === 0 ? 'chapters' : 'volumes'} are ${ids} and ${there[list]}`],
  )
  return [...records, ...orders].map((difference) => `${work.projectId}: ${difference}`)
}

/**
 * Where a text that another has replaced can be read: in the versions, in the log of the conflicts, and in the copy of a
 * chapter that somebody has deleted. Whoever was asked about a deletion and let it stand has given his text up.
 */
export const keptTexts = (studio: Machine): string[] =>
  studio
    .query<{ text: string | null }>(
      `SELECT content || summary AS text FROM chapter_versions
        UNION ALL SELECT content || humanized_content AS text FROM chapters WHERE title LIKE '${conflictCopyTitle('%')}'
        UNION ALL SELECT error AS text FROM cloud_sync_run_log WHERE status = 'conflict'
        UNION ALL SELECT local_payload_json AS text FROM cloud_sync_conflicts
          WHERE entity_type = 'chapter' AND remote_deleted AND status = 'resolved'`,
    )
    .map(({ text }) => asText(text))

/** What was published, or kept as a version. */
export function cloudTexts({ dataDir }: { dataDir: string }): string[] {
  const db = openDatabase(join(dataDir, 'cloud.db'), { readonly: true })
  try {
    const sql = "SELECT payload_json FROM changes WHERE entity_type IN ('chapter', 'chapter_version')"
    return db.prepare<[], string>(sql).pluck().all()
  } finally {
    db.close()
  }
}
