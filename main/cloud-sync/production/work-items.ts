// What there is to do in a short drama: an item for each stage of each episode, and one for each character, scene and prop.
// Host and cloud keep their items with the same code.
import { randomUUID } from 'node:crypto'
import { sha256Of } from '@main/support/file-digests'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { defineCodec, integer, list, text, textOr, times } from '@main/workspace/rows/codec'
import { insertFreeRow, insertRow, selectRow, statement, updateRow } from '@main/workspace/rows/statements'
import {
  canTransitionTeamProductionWorkItem,
  isReviewStatus,
  mayReview,
  type TeamProductionActor,
  type TeamProductionWorkItem,
} from '@shared/cloud-sync/production'
import { nowIso } from '@shared/values'

export const WORK_ITEMS = { name: 'team_production_work_items', key: ['project_id', 'id'] }

/** One item for each. */
export const WORK_ITEM_TARGETS = { ...WORK_ITEMS, key: ['project_id', 'stage', 'target_type', 'target_id'] }

export const workItemCodec = defineCodec<TeamProductionWorkItem>({
  id: text,
  projectId: text,
  chapterId: text,
  stage: textOr('script'),
  targetType: textOr('chapter'),
  targetId: text,
  title: text,
  assigneeUserId: text,
  assigneeName: text,
  status: textOr('todo'),
  baseRevision: integer,
  inputVersions: list,
  staleInputCount: integer,
  createdBy: text,
  ...times,
})

type Seed = Pick<
  TeamProductionWorkItem,
  'id' | 'projectId' | 'chapterId' | 'stage' | 'targetType' | 'targetId' | 'title'
>

interface Named {
  id: string
  name: string
}

/** What of a project can be worked on. */
export interface ProductionTargets {
  projectKind: string
  chapters: readonly { id: string; title: string }[]
  characters: readonly Named[]
  sceneLocations: readonly Named[]
  propItems: readonly Named[]
}

const EPISODE_STAGES = [
  ['script', 'chapter', '剧本编辑'],
  ['split', 'chapter_parallel_document', '剧本拆解'],
  ['canvas', 'canvas_episode', '画布视频'],
  ['final_review', 'final_review', '最终审片'],
] as const

const ASSET_KINDS = [
  ['characters', 'character', '角色'],
  ['sceneLocations', 'scene_location', '场景'],
  ['propItems', 'prop_item', '道具'],
] as const

function stableId(parts: readonly string[]): string {
  return `work-${sha256Of(JSON.stringify(parts)).slice(0, 40)}`
}

export function workItemSeeds(projectId: string, targets: ProductionTargets): Seed[] {
  if (targets.projectKind !== 'short-drama') return []
  const seed = (chapterId: string, stage: string, targetType: string, targetId: string, title: string): Seed => {
    const id = stableId([projectId, stage, targetType, targetId])
    return { id, projectId, chapterId, stage, targetType, targetId, title }
  }
  const ofEpisodes = targets.chapters.flatMap(({ id, title }) =>
    EPISODE_STAGES.map(([stage, type, label]) => seed(id, stage, type, id, `${title || '未命名分集'} · ${label}`)),
  )
  const ofAssets = ASSET_KINDS.flatMap(([records, type, label]) =>
    targets[records].map(({ id, name }) => seed('', 'asset', type, id, `${label}资产 · ${name || `未命名${label}`}`)),
  )
  return [...ofEpisodes, ...ofAssets]
}

/** Items whose target has gone stay. Answers the number of seeds. */
export function synchronizeTeamProductionWorkItems(
  db: SqliteDatabase,
  projectId: string,
  targets: ProductionTargets,
  time = nowIso(),
): number {
  const seeds = workItemSeeds(projectId, targets)
  const upsert = statement(
    db,
    `INSERT INTO team_production_work_items
      (id, project_id, chapter_id, stage, target_type, target_id, title, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT (project_id, stage, target_type, target_id) DO UPDATE
      SET chapter_id = excluded.chapter_id, title = excluded.title
      WHERE chapter_id <> excluded.chapter_id OR title <> excluded.title`,
  )
  inTransaction(db, () => {
    for (const { id, chapterId, stage, targetType, targetId, title } of seeds) {
      upsert.run(id, projectId, chapterId, stage, targetType, targetId, title, time, time)
    }
  })
  return seeds.length
}

export function readWorkItems(db: SqliteDatabase, projectId: string): TeamProductionWorkItem[] {
  const sql = 'SELECT * FROM team_production_work_items WHERE project_id = ? ORDER BY chapter_id, stage, title'
  return statement(db, sql).all(projectId).map(workItemCodec.fromRow)
}

export function readWorkItem(db: SqliteDatabase, projectId: string, id: string): TeamProductionWorkItem | undefined {
  const row = selectRow(db, WORK_ITEMS, { project_id: projectId, id })
  return row && workItemCodec.fromRow(row)
}

export function requireWorkItem(db: SqliteDatabase, projectId: string, id: string): TeamProductionWorkItem {
  const item = readWorkItem(db, projectId, id)
  if (!item) throw new Error('团队制作工作单不存在')
  return item
}

type NewWorkItem = Omit<Seed, 'id'> & Pick<TeamProductionWorkItem, 'inputVersions' | 'createdBy'>

/** One target has one item: it is answered when it is here already. */
export function addWorkItem(db: SqliteDatabase, item: NewWorkItem, time = nowIso()): TeamProductionWorkItem {
  const { projectId, stage, targetType, targetId } = item
  const row = workItemCodec.toRow({
    ...item,
    id: stableId([projectId, stage, targetType, targetId]),
    assigneeUserId: '',
    assigneeName: '',
    status: 'todo',
    baseRevision: 0,
    staleInputCount: 0,
    createdAt: time,
    updatedAt: time,
  })
  insertFreeRow(db, WORK_ITEMS, row)
  return workItemCodec.fromRow(selectRow(db, WORK_ITEM_TARGETS, row) ?? row)
}

interface WorkItemUpdate {
  projectId: string
  workItemId: string
  status?: string
  /** '' for nobody. */
  assigneeUserId?: string
  assigneeName?: string
  actor: Pick<TeamProductionActor, 'id' | 'name' | 'role'>
}

export function updateLocalTeamProductionWorkItem(
  db: SqliteDatabase,
  { projectId, workItemId, actor, ...update }: WorkItemUpdate,
  time = nowIso(),
): TeamProductionWorkItem {
  return inTransaction(db, () => {
    const current = requireWorkItem(db, projectId, workItemId)
    const { status = current.status, assigneeUserId = current.assigneeUserId } = update
    if (isReviewStatus(status)) {
      if (current.stage !== 'final_review') throw new Error('只有最终审片工作单可以进入审片决策状态')
      if (!mayReview(actor)) throw new Error('只有 Reviewer、Admin 或 Owner 可以开始或执行最终审片')
    }
    if (!canTransitionTeamProductionWorkItem(current.status, status)) {
      throw new Error(`不允许从 ${current.status} 切换到 ${status}`)
    }
    updateRow(db, WORK_ITEMS, {
      project_id: projectId,
      id: workItemId,
      status,
      assignee_user_id: assigneeUserId,
      assignee_name: update.assigneeName ?? current.assigneeName,
      created_by: current.createdBy || actor.id,
      updated_at: time,
    })
    const payload = { previousStatus: current.status, status, assigneeUserId }
    recordActivity(db, { projectId, eventType: 'work_item_changed', actor, targetId: workItemId, payload }, time)
    return requireWorkItem(db, projectId, workItemId)
  })
}

type Sought = Pick<TeamProductionWorkItem, 'stage' | 'targetType'> & { targetId?: string; chapterId?: string }

/** Which items a lease of the resource lets one edit. An id that is absent or empty matches any. */
function itemsOfResourceKey(resourceKey: string): Sought | undefined {
  const [kind, id, third, fourth] = resourceKey.split(':')
  if (kind === 'chapter' && third === 'main') {
    return { stage: 'script', targetType: 'chapter', targetId: id, chapterId: id }
  }
  if (kind === 'asset' && id && fourth === 'images') return { stage: 'asset', targetType: id, targetId: third }
  if (kind === 'canvas') return { stage: 'canvas', targetType: 'canvas_episode', targetId: id, chapterId: id }
  if (kind === 'review') return { stage: 'final_review', targetType: 'final_review', targetId: id, chapterId: id }
  if (kind === 'parallel') return { stage: 'split', targetType: 'chapter_parallel_document', chapterId: id }
  return undefined
}

export function isItemOfResourceKey(item: TeamProductionWorkItem, resourceKey: string): boolean {
  const sought = itemsOfResourceKey(resourceKey)
  return (
    item.stage === sought?.stage &&
    item.targetType === sought.targetType &&
    (!sought.targetId || item.targetId === sought.targetId) &&
    (!sought.chapterId || item.chapterId === sought.chapterId)
  )
}

/** The one changed last when there are several. */
export function localWorkItemForResourceKey(
  db: SqliteDatabase,
  projectId: string,
  resourceKey: string,
): TeamProductionWorkItem | undefined {
  const sought = itemsOfResourceKey(resourceKey)
  if (!sought) return undefined
  const { stage, targetType, targetId = '', chapterId = '' } = sought
  const row = statement(
    db,
    `SELECT * FROM team_production_work_items WHERE project_id = ? AND stage = ? AND target_type = ?
      AND ? IN ('', target_id) AND ? IN ('', chapter_id) ORDER BY updated_at DESC LIMIT 1`,
  ).get(projectId, stage, targetType, targetId, chapterId)
  return row && workItemCodec.fromRow(row)
}

export interface Activity {
  projectId: string
  eventType: 'work_item_changed' | 'revision_published'
  actor: Pick<TeamProductionActor, 'id' | 'name'>
  targetId: string
  payload: object
}

export function recordActivity(db: SqliteDatabase, activity: Activity, time = nowIso()): void {
  const { projectId, eventType, actor, targetId, payload } = activity
  insertRow(
    db,
    { name: 'team_production_activity', key: ['id'] },
    {
      id: randomUUID(),
      project_id: projectId,
      event_type: eventType,
      actor_user_id: actor.id,
      actor_name: actor.name,
      target_id: targetId,
      payload_json: JSON.stringify(payload),
      created_at: time,
    },
  )
}
