import { selectRow, statement } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import type { RequestOf } from '@shared/channels'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import { readVolumeTitles } from '@shared/cloud-sync/volume-titles'
import type { CloudProjectRecord } from '@shared/cloud-sync/wire'
import { isProjectId } from '@shared/projects/id'
import { asText, trimmedText } from '@shared/values'
import { fetchAllCloudWorkspaceProjectChanges } from '../all-changes'
import { backUpBeforeCloudSync } from '../backup'
import type { CloudSyncContext } from '../context'
import { noteListOrderOfCloud } from '../entities/list-order'
import { parentsOf } from '../entities/rows'
import { applyWorkspaceEntityPatches } from '../pull/apply'
import { readMakers } from '../pull/maker'
import { tellNews } from '../pull/news'
import { keepOrphans } from '../pull/orphans'
import { localizeCloudProject, pullCloudChangesForBoundProject } from '../pull/pull'
import { noteUnread } from '../pull/unread'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { notePublishedBook } from '../state/own-texts'
import { markProjectImported, markProjectPulled } from '../state/settled'
import { recordWorkspaceSyncSnapshot } from '../state/snapshots'
import { readCloudProjects } from './previews'
import { assertMayJoin } from './same-work'

const ID_TAKEN = '本机另一部作品与这部云端作品编号相同，因此没有打开'

interface OpenedProject {
  localProjectId: string
  /** Entity keys of the records that could not be written, but for what belongs to something that was deleted. */
  skippedEntities: string[]
}

const bindingOf = ({ cloudProjectId, ownerType, ownerId }: CloudProjectRecord) => ({
  cloudProjectId,
  ownerType,
  ownerId,
})

/** Reads the whole project, and writes and binds it at once: after a failure nothing of it is here. */
async function takeProject(context: CloudSyncContext, project: CloudProjectRecord): Promise<OpenedProject> {
  const { client, workspace } = context
  const { cloudProjectId, localProjectId, ownerType } = project
  const changes = await fetchAllCloudWorkspaceProjectChanges(client, { cloudProjectId, ownerType })
  const { listOrder, volumeTitles } = changes.projects.find((entry) => entry.cloudProjectId === cloudProjectId) ?? {}
  const makerOf = await readMakers(context, await workspace.ensureWorkspaceDb(), project, 0, changes)
  return workspace.writeRecords((db) => {
    // It may have been deleted here before; as long as that stands, no save would keep it.
    statement(db, 'DELETE FROM deleted_local_projects WHERE id = ?').run(localProjectId)
    const entities = localizeCloudProject(db, workspace.dataDirectory, localProjectId, cloudProjectId, changes)
    const notice = tellNews(db, localProjectId, noteUnread(db, entities))
    // What comes is written as a team's or as an author's own.
    const pulled = { ...bindingOf(project), localProjectId, revision: changes.nextRevision, cursor: changes.nextCursor }
    markProjectPulled(db, { ...pulled, syncedEntities: [] })
    const { skipped, patch } = applyWorkspaceEntityPatches(
      db,
      {
        localProjectId,
        cloudProjectId,
        revision: changes.nextRevision,
        entities,
        ...(listOrder && { listOrder }),
        volumeTitles: readVolumeTitles(volumeTitles),
      },
      (syncedEntities) => markProjectPulled(db, { ...pulled, syncedEntities }),
    )
    // Without it, what is moved here next would count as the cloud's.
    if (listOrder) noteListOrderOfCloud(db, localProjectId, listOrder)
    keepOrphans(db, skipped)
    // Whoever goes on at a new computer has published from another.
    const own = entities.filter(({ entityId }) => makerOf?.(entityId)?.isAuthor)
    notePublishedBook(db, localProjectId, own)
    if (!selectRow(db, TABLES.projects, { id: localProjectId }))
      throw new Error('云端作品没有传完整，没有打开。请上传它的队友再同步一次')
    const deleted = new Set(entities.filter((entity) => entity.deleted).map(entityKey))
    const isMissed = (entity: WorkspaceCloudEntity) =>
      !parentsOf(entity).some((parent) => deleted.has(entityKey(parent)))
    return {
      localProjectId,
      skippedEntities: skipped.filter(isMissed).map(entityKey),
      patches: [{ ...patch, ...(notice && { notice }) }],
    }
  })
}

/** The project is here under the same id, from before it was in the cloud or from another machine's copy. */
async function joinProject(
  context: CloudSyncContext,
  project: CloudProjectRecord,
  isConfirmed: boolean,
): Promise<OpenedProject> {
  const { cloudProjectId, localProjectId } = project
  await assertMayJoin(context, project, { isConfirmed, otherWork: ID_TAKEN })
  await backUpBeforeCloudSync(context)
  await context.workspace.inTurn((db) => {
    recordWorkspaceSyncSnapshot(db, localProjectId)
    markProjectImported(db, localProjectId, { ...bindingOf(project), revision: 0, cursor: '' })
  })
  await pullCloudChangesForBoundProject(context, cloudProjectId)
  return { localProjectId, skippedEntities: [] }
}

/** Opens a project of the cloud on this machine, under the id that the cloud has recorded: paths and ids then agree everywhere. */
export async function openCloudProject(
  context: CloudSyncContext,
  request: RequestOf<'pullWorkspaceCloudProject'>,
): Promise<OpenedProject> {
  const cloudProjectId = trimmedText(request.cloudProjectId)
  if (!cloudProjectId) throw new Error('缺少云端作品 ID')
  const projects = await readCloudProjects(context, { ownerType: request.ownerType })
  const project = projects.find((entry) => entry.cloudProjectId === cloudProjectId)
  if (!project) throw new Error('未找到可同步的云端作品')

  const db = await context.workspace.ensureWorkspaceDb()
  const bound = statement(
    db,
    `SELECT local_project_id AS id FROM cloud_sync_projects JOIN projects ON projects.id = local_project_id
      WHERE cloud_project_id = ?`,
  ).get(cloudProjectId)
  const localProjectId = asText(bound?.id) || project.localProjectId
  if (!isProjectId(localProjectId)) throw new Error(ID_TAKEN)
  return context.withWorkspaceCloudProjectOperationLock(localProjectId, async () => {
    const binding = readWorkspaceCloudProjectBinding(db, localProjectId)
    const isHere = selectRow(db, TABLES.projects, { id: localProjectId }) !== undefined
    if (isHere && binding && binding.cloudProjectId !== cloudProjectId) {
      throw new Error(ID_TAKEN)
    }
    if (!isHere) return takeProject(context, project)
    if (!binding) return joinProject(context, project, request.joinConfirmed === true)
    // A paused one opens as it is.
    if (binding.syncMode === 'active') await pullCloudChangesForBoundProject(context, cloudProjectId)
    return { localProjectId, skippedEntities: [] }
  })
}
