import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { selectRow, statement } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import type { WorkspaceStore } from '@main/workspace/store'
import {
  assertSyncActive,
  requiresExplicitCanonicalChapterSync,
  type WorkspaceCloudProjectBinding,
} from '@shared/cloud-sync/binding'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { type EntityTarget, entityKey } from '@shared/cloud-sync/entity-types'
import { readVolumeTitles } from '@shared/cloud-sync/volume-titles'
import type { CloudListOrder, CloudWorkspaceProjectChanges } from '@shared/cloud-sync/wire'
import { asText, isSameValue, nowIso } from '@shared/values'
import { fetchAllCloudWorkspaceProjectChanges } from '../all-changes'
import { completeCanonicalChapterBaselineRepair, hasMissingCanonicalChapterSyncBaselines } from '../chapters/baselines'
import { emitCanonicalChapterSyncStatus } from '../chapters/status'
import type { CloudSyncContext } from '../context'
import { applyRemoteWorkspaceImageDeletionDeltas } from '../deleted-images/journal'
import { dropUnreachableImages } from '../deleted-images/unreachable'
import { createLentCheck } from '../entities/lent-documents'
import { readListOrderOfCloud } from '../entities/list-order'
import {
  entitiesForCloudProject,
  localizeCloudEntityForProject,
  readGlobalIdMaps,
  remoteLocalProjectId,
} from '../entities/localize'
import { toEntity } from '../entities/model'
import { dataFileExists } from '../files/candidates'
import { createPrivateFileCheck } from '../files/private-files'
import { dropImagesFromWaitingOperations } from '../images/operations'
import { noteAgreedOfOlderProject, noteAgreedPayloads, readAgreedPayload } from '../state/agreed'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import {
  closePublishedConflicts,
  forgetLostRevisions,
  readKnownRevision,
  recordCloudWorkspaceConflicts,
  recordOpenChapterConflict,
} from '../state/conflicts'
import { markProjectSyncHealthy } from '../state/project-marks'
import { forgetSent } from '../state/sent'
import { markBoundProjectPulled, markWorkspaceEntitiesSynced } from '../state/settled'
import { applyWorkspaceEntityPatches } from './apply'
import { readBlankTwins } from './episode-items'
import { logLostTies } from './lost-ties'
import { readMakers } from './maker'
import { type MergeConflict, type MergeSources, mergeBoundCloudWorkspaceProject } from './merge'
import { newsOfName } from './namesakes'
import { type PullNews, tellNews } from './news'
import { keepOrphans, takeOrphans } from './orphans'
import { createPagePatch } from './page-patch'
import { logReplacedRecord } from './replaced-record'
import { keepDeletedChapters, keepReplacedTexts } from './replaced-text'
import { withTiesOfReturned } from './returned-ties'
import { isReadable, noteUnread, withUnread } from './unread'

export interface PullOptions {
  /** Instead of the revision and cursor up to which the project has been read. */
  sinceRevision?: number
  cursor?: string
  /** Only these records: the project's own position then stays where it is. */
  targetedEntities?: readonly EntityTarget[]
  /** All that the cloud has of the project, when it has been read already. */
  prefetchedProjects?: CloudWorkspaceProjectChanges
  /**
   * The changes are all that the cloud has. Answers deletions for what only this machine has, or throws the reason why
   * the cloud's word must not be taken.
   */
  completeSnapshot?(db: SqliteDatabase, remote: readonly WorkspaceCloudEntity[]): WorkspaceCloudEntity[]
}

interface PullResult {
  applied: number
  appliedEntityKeys: string[]
  skipped: number
  /** How many of the applied ones stem from `completeSnapshot`. */
  removedLocalEntities: number
  conflicts: MergeConflict[]
  /** Where the project stands now. */
  nextCursor: string
  nextRevision: number
}

/** The local project that is bound to the cloud project. Fails while the user keeps it on this machine. */
export function findBoundProject(db: SqliteDatabase, cloudProjectId: string): WorkspaceCloudProjectBinding {
  const sql = `SELECT local_project_id FROM cloud_sync_projects JOIN projects ON id = local_project_id
    WHERE cloud_project_id = ? AND cloud_project_id <> ''`
  const row = statement(db, sql).get(cloudProjectId)
  const binding = row && readWorkspaceCloudProjectBinding(db, cellText(row.local_project_id))
  if (!binding) throw new Error('该云端作品尚未绑定本机')
  assertSyncActive(binding)
  return binding
}

/** A team's plans stay on their machines: a chapter that is here goes on telling its own item, whatever comes with it. */
function withOwnLink(
  db: SqliteDatabase,
  chapter: WorkspaceCloudEntity,
  plan: ReadonlySet<string>,
  isTeam: boolean,
): WorkspaceCloudEntity {
  const payload = payloadRecord(chapter)
  if (chapter.entityType !== 'chapter' || !payload) return chapter
  // One that was tied in the author's own cloud, and is so no more, he has untied.
  const isTold = () => plan.has(asText(payload.outlineItemId)) || readAgreedPayload(db, chapter, [])?.outlineItemId
  if (!isTeam && isTold()) return chapter
  const { projectId, entityId: id } = chapter
  const held = cellText(selectRow(db, TABLES.chapters, { project_id: projectId, id })?.outline_item_id)
  return plan.has(held) ? toEntity({ ...chapter, payload: { ...payload, outlineItemId: held } }) : chapter
}

/** The records of a cloud project in their local form, each with the hash that it has in the cloud. */
export function localizeCloudProject(
  db: SqliteDatabase,
  dataDirectory: string,
  localProjectId: string,
  cloudProjectId: string,
  changes: CloudWorkspaceProjectChanges,
): WorkspaceCloudEntity[] {
  const project = changes.projects.find((entry) => entry.cloudProjectId === cloudProjectId)
  if (!project) return []
  const entities = entitiesForCloudProject(project, changes.entities)
  const remoteProjectId = remoteLocalProjectId(project, entities)
  const isPrivateFile = createPrivateFileCheck(db, dataDirectory, { localProjectId, remoteProjectId }, entities)
  const idMaps = readGlobalIdMaps(db, localProjectId, entities, isPrivateFile, project.ownerType === 'personal')
  const localization = { localProjectId, remoteProjectId, isPrivateFile, ...idMaps }
  const isLent = createLentCheck(db, localProjectId, idMaps)
  const isTeam = project.ownerType === 'team'
  const plan = new Set([
    ...entities.flatMap(({ entityType, entityId }) => (entityType === 'outline_item' ? entityId : [])),
    ...statement(db, 'SELECT id FROM outline_items WHERE project_id = ?')
      .all(localProjectId)
      .map(({ id }) => cellText(id)),
  ])
  return entities.flatMap((entity) => {
    if (isLent(entity)) return []
    const localized = withOwnLink(db, localizeCloudEntityForProject(entity, localization), plan, isTeam)
    return { ...localized, remotePayloadHash: entity.payloadHash || localized.payloadHash }
  })
}

const isNewOrder = (db: SqliteDatabase, projectId: string, listOrder: CloudListOrder) =>
  !isSameValue(readListOrderOfCloud(db, projectId), listOrder)

/** Writes what the cloud has told of a bound project. Inside the transaction of `writeRecords`. */
function takeIn(
  db: SqliteDatabase,
  { dataDirectory, steps }: Pick<WorkspaceStore, 'dataDirectory' | 'steps'>,
  cloudProjectId: string,
  changes: CloudWorkspaceProjectChanges,
  { targetedEntities = [], completeSnapshot }: PullOptions,
  {
    isFromTheBeginning,
    ...known
  }: { isFromTheBeginning: boolean } & Pick<MergeSources, 'makerOf' | 'workedChapterIds'>,
) {
  // It may have been deleted or bound to another cloud project while the cloud was read.
  const binding = findBoundProject(db, cloudProjectId)
  const { localProjectId } = binding
  const project = changes.projects.find((entry) => entry.cloudProjectId === cloudProjectId)
  const revision = changes.nextRevision || project?.revision || binding.cloudRevision
  const remote = localizeCloudProject(db, dataDirectory, localProjectId, cloudProjectId, changes)
  const removed = completeSnapshot?.(db, remote) ?? []
  const deletedImages = changes.imageDeletions.filter(({ status }) => status !== 'restored')
  dropImagesFromWaitingOperations(
    db,
    localProjectId,
    deletedImages.map(({ localPath }) => localPath),
  )
  // An answer that was overtaken must not make the project read the same again, nor one that leaves it out skip any.
  const advanceProjectRevision = !!project && targetedEntities.length === 0 && revision >= binding.cloudRevision
  const orphans = advanceProjectRevision ? takeOrphans(db, localProjectId, remote) : []
  noteAgreedOfOlderProject(db, localProjectId)
  const merge = mergeBoundCloudWorkspaceProject(db, {
    binding,
    remote: [...remote.filter(isReadable), ...orphans],
    revision,
    isAwaited: steps.isAwaited,
    ...known,
  })
  recordCloudWorkspaceConflicts(
    db,
    merge.conflicts.filter(({ isOpen }) => !isOpen),
    { isPulling: true },
  )
  for (const conflict of merge.conflicts) if (conflict.isOpen) recordOpenChapterConflict(db, conflict)
  const replaced = merge.replaced.filter((record) => logReplacedRecord(db, localProjectId, record))
  markWorkspaceEntitiesSynced(db, localProjectId, revision, merge.confirmed, nowIso())
  const isDraft = (entity: WorkspaceCloudEntity) =>
    merge.preserveLocalDirtyEntityKeys.has(entityKey(entity)) || merge.keepLocalDirtyEntityKeys.has(entityKey(entity))
  const agreeing = merge.standing.filter((entity) => !isDraft(entity))
  closePublishedConflicts(db, localProjectId, [...merge.confirmed, ...agreeing])
  const settled = new Set(merge.conflicts.filter(({ isOpen }) => !isOpen).map(entityKey))
  // A team's text comes seldom, and from others.
  const isPublished = ({ entityType }: WorkspaceCloudEntity) =>
    entityType === 'chapter' && requiresExplicitCanonicalChapterSync(binding)
  const kept = keepReplacedTexts(
    db,
    localProjectId,
    merge.incoming.filter((entity) => isPublished(entity) || settled.has(entityKey(entity))),
  )
  const news: PullNews[] = [
    ...merge.news,
    ...noteUnread(db, remote),
    ...merge.incoming.flatMap((card) => newsOfName(db, card, binding.ownerType)),
    ...logLostTies(db, localProjectId, [...merge.incoming, ...removed]),
    ...replaced.map(({ payload }) => ({ kind: 'replaced', payload }) as const),
  ]
  const listOrder = project?.listOrder
  const {
    applied,
    skipped,
    news: ofArrangement,
    patch,
  } = applyWorkspaceEntityPatches(
    db,
    {
      localProjectId,
      cloudProjectId,
      revision,
      entities: [...merge.incoming, ...removed, ...readBlankTwins(db, localProjectId, merge.incoming)],
      ...(listOrder && isNewOrder(db, localProjectId, listOrder) && { listOrder }),
      volumeTitles: readVolumeTitles(project?.volumeTitles),
      leavesEpisode: merge.keptChapterIds.length > 0,
    },
    (written) => {
      markBoundProjectPulled(db, {
        localProjectId,
        cloudProjectId,
        revision,
        cursor: changes.nextCursor || changes.cursor,
        appliedEntities: [...written, ...merge.standing],
        preserveDirtyEntityKeys: merge.preserveLocalDirtyEntityKeys,
        keepLocalDirtyEntityKeys: merge.keepLocalDirtyEntityKeys,
        advanceProjectRevision,
      })
      noteAgreedPayloads(
        db,
        localProjectId,
        remote.filter((entity) => merge.keepLocalDirtyEntityKeys.has(entityKey(entity))),
      )
      // Before the episodes are counted: a copy is none of them.
      kept.push(...keepDeletedChapters(db, localProjectId, merge.keptChapterIds))
    },
  )
  // By now they may have other numbers.
  const disputed = merge.conflicts.flatMap(({ isOpen, entityId: id, remotePayload, remoteDeleted }): PullNews[] => {
    const payload = selectRow(db, TABLES.chapters, { project_id: localProjectId, id }) ?? remotePayload
    return isOpen ? [{ kind: remoteDeleted ? 'abandoned' : 'disputed', payload }] : []
  })
  const notice = tellNews(db, localProjectId, [...disputed, ...news, ...ofArrangement])
  forgetSent(db, localProjectId, remote)
  if (advanceProjectRevision) keepOrphans(db, skipped)
  applyRemoteWorkspaceImageDeletionDeltas(db, localProjectId, changes.imageDeletions)
  const shortened = dropUnreachableImages(db, localProjectId, changes.imageDeletions, dataFileExists(dataDirectory))
  if (isFromTheBeginning) completeCanonicalChapterBaselineRepair(db, localProjectId, revision)
  markProjectSyncHealthy(db, localProjectId)
  const hasNews = notice || patch.changes.length > 0 || Object.keys(patch.listOrder ?? {}).length > 0
  const { lastPulledCursor, cloudRevision } = findBoundProject(db, cloudProjectId)
  const result: PullResult = {
    applied: applied.length,
    appliedEntityKeys: applied.map(entityKey),
    skipped: skipped.length,
    removedLocalEntities: removed.length,
    conflicts: merge.conflicts,
    nextCursor: lastPulledCursor,
    nextRevision: cloudRevision,
  }
  const patches = [...kept, ...(shortened.length > 0 ? [createPagePatch(db, localProjectId, shortened)] : [])]
  return { result, patches: hasNews ? [{ ...patch, ...(notice && { notice }) }, ...patches] : patches }
}

/**
 * Reads the changes of the cloud into the project that is bound to it. Whatever wants the cloud's version comes this way.
 * It takes no lock; a later answer that was written first is not undone.
 */
export async function pullCloudChangesForBoundProject(
  context: Pick<CloudSyncContext, 'workspace' | 'guards' | 'client' | 'channels' | 'cloud'>,
  cloudProjectId: string,
  options: PullOptions = {},
): Promise<PullResult> {
  const { workspace, guards, client, channels } = context
  const db = await workspace.ensureWorkspaceDb()
  const binding = findBoundProject(db, cloudProjectId)
  await guards.assertCanUseBoundWorkspaceCloudProject(db, binding.localProjectId, '拉取团队云端变更')
  const { targetedEntities = [], prefetchedProjects } = options
  const lacksBaselines =
    targetedEntities.length === 0 && hasMissingCanonicalChapterSyncBaselines(db, binding.localProjectId)
  const from = lacksBaselines
    ? { sinceRevision: 0, cursor: '' }
    : {
        sinceRevision: options.sinceRevision ?? binding.cloudRevision,
        cursor: options.cursor ?? binding.lastPulledCursor,
      }
  const knownRevision = readKnownRevision(db, binding.localProjectId)
  const fetch = () =>
    fetchAllCloudWorkspaceProjectChanges(client, {
      cloudProjectId,
      ownerType: binding.ownerType,
      ...from,
      targetedEntities,
    })
  const changes =
    prefetchedProjects ??
    (await withTiesOfReturned(client, db, binding, await withUnread(client, db, binding, await fetch())))
  if (!prefetchedProjects && (changes.isRestored || changes.nextRevision < knownRevision)) {
    await workspace.inTurn((current) => forgetLostRevisions(current, binding.localProjectId))
    return pullCloudChangesForBoundProject(context, cloudProjectId)
  }
  const isFromTheBeginning = lacksBaselines && !prefetchedProjects
  const makerOf = await readMakers(context, db, binding, binding.cloudRevision, changes)
  const deletesChapter = changes.entities.some(({ entityType, deleted }) => deleted && entityType === 'chapter')
  const workedChapterIds = deletesChapter ? await workspace.steps.readWorkedChapters(binding.localProjectId) : []
  const { result } = await workspace.writeRecords((current) =>
    takeIn(current, workspace, cloudProjectId, changes, options, { isFromTheBeginning, makerOf, workedChapterIds }),
  )
  for (const { isOpen, projectId, entityId } of result.conflicts) {
    if (isOpen) emitCanonicalChapterSyncStatus(channels, db, projectId, entityId)
  }
  return result
}
