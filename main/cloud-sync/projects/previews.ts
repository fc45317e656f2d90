import { statement } from '@main/workspace/rows/statements'
import type { CloudProjectPreview } from '@shared/cloud/project-sync'
import { normalizeCloudWorkspaceOwnerType } from '@shared/cloud-sync/binding'
import type { CloudProjectRecord } from '@shared/cloud-sync/wire'
import { asText, finiteNumber, recordList, trimmedText } from '@shared/values'
import type { BootstrapRequest } from '../client'
import type { CloudSyncContext } from '../context'

/** The cloud projects that the account sees: its own, or those of its active team. */
export async function readCloudProjects(
  { cloud, client }: Pick<CloudSyncContext, 'cloud' | 'client'>,
  { ownerType, includeArchived = false }: BootstrapRequest,
): Promise<CloudProjectRecord[]> {
  const requested = ownerType && normalizeCloudWorkspaceOwnerType(ownerType)
  const teamId = await cloud.activeWorkspaceTeamId()
  if (requested !== 'personal' && !teamId) return []
  const asked = requested ?? 'team'
  const answer = await client.bootstrapCloudWorkspaceSync({ ownerType: asked, includeArchived })
  return recordList(answer.projects)
    .map((project) => ({
      cloudProjectId: trimmedText(project.cloudProjectId),
      localProjectId: trimmedText(project.localProjectId),
      ownerType: normalizeCloudWorkspaceOwnerType(project.ownerType),
      ownerId: asText(project.ownerId),
      publisherUserId: asText(project.publisherUserId),
      lastPushedById: asText(project.lastPushedById),
      title: asText(project.title),
      projectKind: asText(project.projectKind),
      revision: finiteNumber(project.revision) ?? 0,
      updatedAt: asText(project.updatedAt),
      deletedAt: asText(project.deletedAt) || null,
    }))
    .filter((project) => project.cloudProjectId && Boolean(project.deletedAt) === includeArchived)
    .filter((project) => project.ownerType !== 'team' || project.ownerId === teamId)
}

/** How the account's cloud projects relate to those on this machine. */
export async function readCloudProjectPreviews(
  context: CloudSyncContext,
  request: BootstrapRequest,
): Promise<CloudProjectPreview[]> {
  const projects = await readCloudProjects(context, request)
  const db = await context.workspace.ensureWorkspaceDb()
  const bound = statement(db, 'SELECT local_project_id AS id FROM cloud_sync_projects WHERE cloud_project_id = ?')
  const local = statement(db, 'SELECT 1 FROM projects WHERE id = ?')
  return projects.map((project) => {
    const boundLocalProjectId = asText(bound.get(project.cloudProjectId)?.id)
    return {
      ...project,
      isBound: boundLocalProjectId !== '',
      isLocalProjectPresent: local.get(project.localProjectId) !== undefined,
      boundLocalProjectId,
    }
  })
}
