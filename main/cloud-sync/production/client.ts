import type { CloudFetch } from '@main/cloud/fetch'
import { WORKSPACE_SYNC_PATH } from '@main/cloud/transport/routing'
import { readCloudJson } from '../answers'

/** The cloud's service for the work of a team on one project. */
export function createTeamProductionClient(cloudFetch: CloudFetch) {
  const projectPath = (cloudProjectId: string) =>
    `${WORKSPACE_SYNC_PATH}projects/${encodeURIComponent(cloudProjectId)}/collaboration`

  return {
    /** Who is who in the project, the signed-in user among them, and its work. */
    fetchCloudTeamProductionBoard: async (cloudProjectId: string) =>
      readCloudJson(await cloudFetch(`${projectPath(cloudProjectId)}/board`), '读取团队制作台失败'),
  }
}
