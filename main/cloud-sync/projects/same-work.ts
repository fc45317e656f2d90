import { projectCodec } from '@main/workspace/rows/projects'
import { selectRow, statement } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { JOIN_UNCONFIRMED, TITLE_UNCONFIRMED } from '@shared/cloud-sync/binding'
import { entityKey } from '@shared/cloud-sync/entity-types'
import type { CloudProjectRecord } from '@shared/cloud-sync/wire'
import { trimmedText } from '@shared/values'
import { fetchAllCloudWorkspaceProjectChanges } from '../all-changes'
import type { CloudSyncContext } from '../context'
import { readStoredRecords } from '../entities/stored-records'
import { hasSent } from '../state/sent'

const TELLING_TYPES = ['chapter', 'outline_item', 'character', 'scene_location', 'prop_item', 'worldview_entry']

/**
 * Copies of one work have records in common, or at least the title. Whoever has seen the id of a private work can give it
 * to another, with which that must not be joined.
 */
async function isSameWork({ client, workspace }: CloudSyncContext, project: CloudProjectRecord): Promise<boolean> {
  const { cloudProjectId, localProjectId, ownerType, title } = project
  const [row, records] = await workspace.inTurn((db) => [
    selectRow(db, TABLES.projects, { id: localProjectId }),
    readStoredRecords(db, localProjectId, new Map(TELLING_TYPES.map((type) => [type, undefined]))),
  ])
  if (records.length === 0 || trimmedText(row?.title) === trimmedText(title)) return true
  const { entities } = await fetchAllCloudWorkspaceProjectChanges(client, { cloudProjectId, ownerType })
  const known = new Set(entities.map(entityKey))
  return records.some((record) => known.has(entityKey(record)))
}

/** This machine has brought it there, though it may not have heard the answer, or was bound to it before. */
async function isKnownToBeJoined(
  { cloud, workspace }: CloudSyncContext,
  project: CloudProjectRecord,
): Promise<boolean> {
  const { cloudProjectId, localProjectId, publisherUserId } = project
  const session = await cloud.getDuskmerePublicSession()
  const db = await workspace.ensureWorkspaceDb()
  const former = statement(db, 'SELECT cloud_project_id AS id FROM cloud_sync_projects WHERE local_project_id = ?')
  if (former.get(localProjectId)?.id === cloudProjectId) return true
  return publisherUserId !== '' && publisherUserId === session?.user.id && hasSent(db, localProjectId)
}

/**
 * Once joined, the work of this machine is the team's. Titles and ids are no secret, so what a teammate offers under them
 * takes a private work along only when its author agrees.
 */
export async function assertMayJoin(
  context: CloudSyncContext,
  project: CloudProjectRecord,
  { isConfirmed, otherWork }: { isConfirmed: boolean; otherWork: string },
): Promise<void> {
  if (!(await isSameWork(context, project))) throw new Error(otherWork)
  if (isConfirmed || project.ownerType !== 'team' || (await isKnownToBeJoined(context, project))) return
  const db = await context.workspace.ensureWorkspaceDb()
  const title = trimmedText(selectRow(db, TABLES.projects, { id: project.localProjectId })?.title)
  const message =
    `本机的“${title}”还没有加入团队，而团队云里的“${project.title}”看来是同一部作品。` +
    '合并后，团队成员会看到本机这部作品的资料。'
  throw Object.assign(new Error(message), { code: JOIN_UNCONFIRMED })
}

/**
 * An archive makes a work under another id. Once uploaded, it would stand beside the one that the team goes on with, which
 * may have another title by now.
 */
export async function assertNoNamesake(
  { workspace }: CloudSyncContext,
  projectId: string,
  works: readonly CloudProjectRecord[],
): Promise<void> {
  const row = selectRow(await workspace.ensureWorkspaceDb(), TABLES.projects, { id: projectId })
  const { title, formerIds = [] } = projectCodec.fromRow(row ?? {})
  const known = works.find(
    (work) =>
      work.ownerType === 'team' &&
      (trimmedText(work.title) === title.trim() || formerIds.includes(work.localProjectId)),
  )
  if (!known) return
  const message =
    `团队云里已有一部“${known.title}”。如果是同一部作品，请取消，到“团队云作品”里打开它，和队友写同一份。` +
    '继续的话，本机这部会作为另一部作品上传。'
  throw Object.assign(new Error(message), { code: TITLE_UNCONFIRMED })
}
