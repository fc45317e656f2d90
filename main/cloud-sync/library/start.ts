import { requiresExplicitCanonicalChapterSync } from '@shared/cloud-sync/binding'
import { parseCloudAssetMediaReference } from '@shared/images/references'
import { finiteNumber, scalarText } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { createMediaMaterializer } from './materialize'
import { readCloudAssetMedium, readWorkspaceAssetLibrarySnapshot } from './tables'

/** The pictures that a team keeps in its cloud's library, as far as this machine knows them. */
export function startAssetLibrary(context: CloudSyncContext): void {
  const { channels, workspace } = context
  const { materializeCloudAssetLibraryMedia } = createMediaMaterializer(context)

  async function openTeamProject(projectId: string) {
    const db = await workspace.ensureWorkspaceDb()
    const binding = readWorkspaceCloudProjectBinding(db, projectId)
    return {
      db,
      cloudProjectId: binding && requiresExplicitCanonicalChapterSync(binding) ? binding.cloudProjectId : '',
    }
  }

  channels.handle('getWorkspaceCloudAssetLibrarySnapshot', async (request) => {
    const projectId = scalarText(request?.projectId)
    if (!projectId) throw new Error('缺少本地项目 ID')
    const { db, cloudProjectId } = await openTeamProject(projectId)
    if (!cloudProjectId) return { success: true, skipped: true, reason: 'not-team-bound' }
    return { success: true, projectId, cloudProjectId, snapshot: readWorkspaceAssetLibrarySnapshot(db, projectId) }
  })

  channels.handle('materializeAssetLibraryMedia', async (request) => {
    const names = ['projectId', 'cloudProjectId', 'cloudNodeId', 'cloudMediaId'] as const
    const [projectId, cloudProjectId, cloudNodeId, cloudMediaId] = names.map((name) => scalarText(request?.[name]))
    if (!projectId || !cloudProjectId || !cloudNodeId || !cloudMediaId) throw new Error('云资产媒体引用不完整')
    if ((await openTeamProject(projectId)).cloudProjectId !== cloudProjectId) {
      throw new Error('资产库仅适用于当前团队云项目')
    }
    const ids = { cloudProjectId, cloudNodeId, cloudMediaId }
    const materialized = await materializeCloudAssetLibraryMedia({
      ...ids,
      localProjectId: projectId,
      expectedSha256: scalarText(request.sha256),
      revision: finiteNumber(request.revision) ?? 0,
    })
    return { success: true, projectId, ...ids, ...materialized }
  })

  workspace.steps.add('asset-library', {
    async bringMedium(reference) {
      const { projectId, mediaId } = parseCloudAssetMediaReference(reference) ?? { projectId: '', mediaId: '' }
      const { db, cloudProjectId } = await openTeamProject(projectId)
      if (!cloudProjectId) throw new Error('团队云资产引用所属项目未绑定团队云')
      const medium = readCloudAssetMedium(db, projectId, mediaId)
      if (!medium) throw new Error('团队云资产已删除或不存在')
      const { localPath } = await materializeCloudAssetLibraryMedia({
        localProjectId: projectId,
        cloudProjectId,
        cloudNodeId: medium.assetNodeId,
        cloudMediaId: mediaId,
        expectedSha256: medium.sha256,
        revision: medium.revision,
      })
      return localPath
    },
  })
}
