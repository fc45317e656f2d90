/*
 * Reads the team board from the local tables and writes the cloud's records into them. A read
 * first brings the work items in line with the project's targets and then gathers everything
 * stored for the project. A write runs as one transaction, in which a local item takes over the
 * cloud's id before its row is updated, so that drafts, revisions and activity stay attached to
 * it.
 */
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { insertFreeRow, insertRow, selectRow, statement, updateRow } from '@main/workspace/rows/statements'
import type {
  TeamProductionActor,
  TeamProductionBoard,
  TeamProductionLease,
  TeamProductionRevision,
  TeamProductionWorkItem,
} from '@shared/cloud-sync/production'
import { nowIso } from '@shared/values'
import { readFinalReviews } from './final-reviews'
import { cacheCloudTeamProductionLease, readTeamProductionLeases } from './leases'
import { REVISIONS, readTeamProductionDrafts, readTeamProductionRevisions, revisionCodec } from './revisions'
import {
  type ProductionTargets,
  readWorkItems,
  synchronizeTeamProductionWorkItems,
  WORK_ITEM_TARGETS,
  WORK_ITEMS,
  workItemCodec,
} from './work-items'

/**
 * The fields the database does not supply: the caller states them, and readTeamProductionBoard
 * fills in defaults for those left out.
 */
type Described = 'cloudProjectId' | 'ownerType' | 'ownerId' | 'cloudReady' | 'collaborationProtocolVersion'

/** What the caller knows of the project's cloud. */
export type BoardDescription = Partial<Pick<TeamProductionBoard, Described | 'readOnlyReason'>>

/** The board as it is stored here. */
export function readTeamProductionBoard(
  db: SqliteDatabase,
  projectId: string,
  targets: ProductionTargets,
  user: TeamProductionActor & { projectRole?: string },
  description: BoardDescription = {},
): TeamProductionBoard {
  // Must come before readWorkItems below, or the board would list the items as they were before
  // this call.
  synchronizeTeamProductionWorkItems(db, projectId, targets)
  const { ownerType = 'local' } = description
  // A role that the user already carries wins. Otherwise an empty description means a local
  // project and gives project_manager, while ownerType "team" gives member.
  const projectRole = user.projectRole ?? (ownerType === 'team' ? 'member' : 'project_manager')
  // The description overrides the blank defaults, and ownerType is set once more after it so that
  // an undefined value still ends as "local".
  return {
    projectId,
    cloudProjectId: '',
    ownerId: '',
    cloudReady: false,
    collaborationProtocolVersion: 0,
    readOnlyReason: '',
    ...description,
    ownerType,
    currentUser: { ...user, projectRole },
    workItems: readWorkItems(db, projectId),
    leases: readTeamProductionLeases(db, projectId),
    drafts: readTeamProductionDrafts(db, projectId, user.id),
    revisions: readTeamProductionRevisions(db, projectId),
    finalReviews: readFinalReviews(db, projectId),
    updatedAt: nowIso(),
  }
}

/** Of any project. */
const WORK_ITEM_IDS = { ...WORK_ITEMS, key: ['id'] }

/** The item that was made here gets the cloud's id, and what refers to it follows. */
export function adoptCloudWorkItemId(db: SqliteDatabase, projectId: string, item: TeamProductionWorkItem): void {
  const name = item.title || item.id
  const target = workItemCodec.toRow({ ...item, projectId })
  // Two lookups on the same cloud item: the row for the same target, whatever its id, and the row
  // that already has the cloud's id, whatever its target or project.
  const local = selectRow(db, WORK_ITEM_TARGETS, target)
  const holder = selectRow(db, WORK_ITEM_IDS, { id: item.id })
  // One differing key column means that the id belongs to another piece of work, and going on
  // would overwrite that item.
  if (holder && WORK_ITEM_TARGETS.key.some((column) => holder[column] !== target[column])) {
    throw new Error(`云端工作单 ID 与另一条本机工作单冲突：${name}`)
  }
  // Nothing to move when the target has no row yet, or when its row already has the cloud's id, as
  // on every later refresh.
  if (!local || local.id === item.id) return
  // Binds the new id, the project and the old id in that order, so each statement passed in must
  // place its parameters likewise.
  const move = (sql: string) => statement(db, sql).run(item.id, projectId, local.id)
  // An author who has a draft under both ids must not lose either.
  move('UPDATE OR IGNORE team_production_drafts SET work_item_id = ? WHERE project_id = ? AND work_item_id = ?')
  // OR IGNORE skips a draft whose new key is already taken. A row still under the old id therefore
  // shows such a clash, and the throw undoes the moves when the caller runs a transaction, as the
  // snapshot does.
  const left = 'SELECT 1 AS is_left FROM team_production_drafts WHERE project_id = ? AND work_item_id = ?'
  if (statement(db, left).get(projectId, local.id)) {
    throw new Error(`同一团队工作单存在重复本机草稿，已保留原数据并停止自动合并：${name}`)
  }
  move('UPDATE team_production_revisions SET work_item_id = ? WHERE project_id = ? AND work_item_id = ?')
  move('UPDATE team_production_activity SET target_id = ? WHERE project_id = ? AND target_id = ?')
  move('UPDATE team_production_work_items SET id = ? WHERE project_id = ? AND id = ?')
}

/**
 * Only these three lists are stored; the rest of the cloud's board is not kept by this module.
 */
interface CloudBoardRecords {
  workItems: readonly TeamProductionWorkItem[]
  leases: readonly TeamProductionLease[]
  revisions: readonly TeamProductionRevision[]
}

/** Keeps what the cloud's board says, all or nothing. What it no longer lists stays. */
export function cacheTeamProductionBoardSnapshot(
  db: SqliteDatabase,
  { workItems, leases, revisions }: CloudBoardRecords,
  projectId: string,
): void {
  inTransaction(db, () => {
    for (const item of workItems) {
      adoptCloudWorkItemId(db, projectId, item)
      // The creation time is left out of the update, so a known item keeps its own and only a new
      // row takes the cloud's.
      const { created_at, ...row } = workItemCodec.toRow({ ...item, projectId })
      if (!updateRow(db, WORK_ITEM_IDS, row)) insertRow(db, WORK_ITEM_IDS, { ...row, created_at })
    }
    for (const lease of leases) cacheCloudTeamProductionLease(db, { ...lease, projectId })
    for (const revision of revisions) {
      const row = revisionCodec.toRow({ ...revision, projectId })
      // A revision already stored has only its content and state columns refreshed; its other
      // columns keep their local values. An unknown one is inserted with the full row.
      const { project_id, id, payload_hash, payload_json, object_key, object_version_id, size, state } = row
      const content = { project_id, id, payload_hash, payload_json, object_key, object_version_id, size, state }
      if (!updateRow(db, REVISIONS, content)) insertFreeRow(db, REVISIONS, row)
    }
  })
}
