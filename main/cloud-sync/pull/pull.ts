import type { SqliteDatabase } from '@main/support/sqlite'
import { keepChapterVersion, readStoredChapter } from '@main/workspace/chapters'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import type { WorkspaceCloudProjectBinding } from '@shared/cloud-sync/binding'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import type { CloudListOrder, CloudWorkspaceProjectChanges } from '@shared/cloud-sync/wire'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { asText, isSameValue, nowIso, parseJson } from '@shared/values'
import { fetchAllCloudWorkspaceProjectChanges } from '../all-changes'
import type { EntityTarget } from '../client'
import type { CloudSyncContext } from '../context'
import {
  entitiesForCloudProject,
  localizeCloudEntityForProject,
  readGlobalIdMaps,
  remoteLocalProjectId,
} from '../entities/localize'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { recordCloudWorkspaceConflicts, recordOpenChapterConflict } from '../state/conflicts'
import { markProjectSyncHealthy } from '../state/project-marks'
import { markBoundProjectPulled } from '../state/settled'
import { applyWorkspaceEntityPatches } from './apply'
import { type MergeConflict, mergeBoundCloudWorkspaceProject } from './merge'
import { createPagePatch } from './page-patch'

export interface PullOptions {
  /** Instead of the revision and cursor up to which the project has been read. */
  sinceRevision?: number
  cursor?: string
  /** Only these records: the project's own position then stays where it is. */
  targetedEntities?: readonly EntityTarget[]
  /** Changes that have been read already. */
  prefetchedProjects?: CloudWorkspaceProjectChanges
}

export interface PullResult {
  applied: number
  appliedEntityKeys: string[]
  skipped: number
  conflicts: MergeConflict[]
  /** Where the project stands now. */
  nextCursor: string
  nextRevision: number
}

/** The local project that is bound to the cloud project. */
export function findBoundProject(db: SqliteDatabase, cloudProjectId: string): WorkspaceCloudProjectBinding {
  const sql = `SELECT local_project_id FROM cloud_sync_projects JOIN projects ON id = local_project_id
    WHERE cloud_project_id = ? AND cloud_project_id <> ''`
  const row = statement(db, sql).get(cloudProjectId)
  const binding = row && readWorkspaceCloudProjectBinding(db, cellText(row.local_project_id))
  if (!binding) throw new Error('该云端作品尚未绑定本机')
  return binding
}

/** The records of a cloud project in their local form, each with the hash that it has in the cloud. */
export function localizeCloudProject(
  db: SqliteDatabase,
  localProjectId: string,
  cloudProjectId: string,
  changes: CloudWorkspaceProjectChanges,
): WorkspaceCloudEntity[] {
  const project = changes.projects.find((entry) => entry.cloudProjectId === cloudProjectId)
  if (!project) return []
  const entities = entitiesForCloudProject(project, changes.entities)
  const localization = {
    localProjectId,
    remoteProjectId: remoteLocalProjectId(project, entities),
    ...readGlobalIdMaps(db, localProjectId, entities),
  }
  return entities.map((entity) => {
    const localized = localizeCloudEntityForProject(entity, localization)
    return { ...localized, remotePayloadHash: entity.payloadHash || localized.payloadHash }
  })
}

/** Where the cloud's text is about to replace another one that was written here, that one becomes a version. */
function keepReplacedTexts(db: SqliteDatabase, conflicts: readonly MergeConflict[]): string[] {
  return conflicts.flatMap(({ isOpen, entityType, entityId, projectId, remotePayload }) => {
    if (isOpen || entityType !== 'chapter') return []
    const chapter = readStoredChapter(db, projectId, entityId)
    const hasText = chapter && getChapterCharacterCount(chapter.content) > 0
    if (!hasText || chapter.content === asText(payloadRecord({ payload: remotePayload })?.content)) return []
    return [keepChapterVersion(db, projectId, chapter)]
  })
}

function isNewOrder(db: SqliteDatabase, projectId: string, listOrder: CloudListOrder): boolean {
  const sql = 'SELECT list_order_json FROM cloud_sync_projects WHERE local_project_id = ?'
  return !isSameValue(parseJson(statement(db, sql).get(projectId)?.list_order_json), listOrder)
}

/** Writes what the cloud has told of a bound project. Inside the transaction of `writeRecords`. */
function takeIn(
  db: SqliteDatabase,
  cloudProjectId: string,
  changes: CloudWorkspaceProjectChanges,
  isTargeted: boolean,
) {
  // It may have been deleted or bound to another cloud project while the cloud was read.
  const binding = findBoundProject(db, cloudProjectId)
  const { localProjectId } = binding
  const project = changes.projects.find((entry) => entry.cloudProjectId === cloudProjectId)
  const revision = changes.nextRevision || project?.revision || binding.cloudRevision
  const merge = mergeBoundCloudWorkspaceProject(db, {
    binding,
    remote: localizeCloudProject(db, localProjectId, cloudProjectId, changes),
    revision,
    imageOperations: new Map(),
    withImageOperation: (entity) => entity,
  })
  recordCloudWorkspaceConflicts(
    db,
    merge.conflicts.filter(({ isOpen }) => !isOpen),
    { isPulling: true },
  )
  for (const conflict of merge.conflicts) if (conflict.isOpen) recordOpenChapterConflict(db, conflict)
  const versions = keepReplacedTexts(db, merge.conflicts).map((entityId) => {
    return { op: 'upsert', entityType: 'chapter_version', entityId, updatedAt: nowIso() } as const
  })
  const listOrder = project?.listOrder
  const { applied, skipped, patch } = applyWorkspaceEntityPatches(
    db,
    {
      localProjectId,
      cloudProjectId,
      revision,
      entities: merge.incoming,
      ...(listOrder && isNewOrder(db, localProjectId, listOrder) && { listOrder }),
    },
    (written) =>
      markBoundProjectPulled(db, {
        localProjectId,
        cloudProjectId,
        revision,
        cursor: changes.nextCursor || changes.cursor,
        appliedEntities: [...written, ...merge.standing],
        preserveDirtyEntityKeys: merge.preserveLocalDirtyEntityKeys,
        keepLocalDirtyEntityKeys: merge.keepLocalDirtyEntityKeys,
        // An answer that was overtaken must not make the project read the same again.
        advanceProjectRevision: !isTargeted && revision >= binding.cloudRevision,
      }),
  )
  markProjectSyncHealthy(db, localProjectId)
  const kept = versions.length > 0 ? [createPagePatch(db, localProjectId, versions)] : []
  const hasNews = patch.changes.length > 0 || Object.keys(patch.listOrder ?? {}).length > 0
  const { lastPulledCursor, cloudRevision } = findBoundProject(db, cloudProjectId)
  const result: PullResult = {
    applied: applied.length,
    appliedEntityKeys: applied.map(entityKey),
    skipped: skipped.length,
    conflicts: merge.conflicts,
    nextCursor: lastPulledCursor,
    nextRevision: cloudRevision,
  }
  return { result, patches: hasNews ? [patch, ...kept] : kept }
}

/**
 * Reads the changes of the cloud into the project that is bound to it. Whatever wants the cloud's version comes this way.
 * It takes no lock; a later answer that was written first is not undone.
 */
export async function pullCloudChangesForBoundProject(
  context: Pick<CloudSyncContext, 'workspace' | 'guards' | 'client'>,
  cloudProjectId: string,
  options: PullOptions = {},
): Promise<PullResult> {
  const { workspace, guards, client } = context
  const db = await workspace.ensureWorkspaceDb()
  const binding = findBoundProject(db, cloudProjectId)
  await guards.assertCanUseBoundWorkspaceCloudProject(db, binding.localProjectId, '拉取团队云端变更')
  const { targetedEntities = [], prefetchedProjects } = options
  const changes =
    prefetchedProjects ??
    (await fetchAllCloudWorkspaceProjectChanges(client, {
      cloudProjectId,
      ownerType: binding.ownerType,
      sinceRevision: options.sinceRevision ?? binding.cloudRevision,
      cursor: options.cursor ?? binding.lastPulledCursor,
      targetedEntities,
    }))
  const { result } = await workspace.writeRecords((written) =>
    takeIn(written, cloudProjectId, changes, targetedEntities.length > 0),
  )
  return result
}
