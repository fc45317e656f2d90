import { failureText } from '@main/channels/envelope'
import { singleFlight } from '@main/cloud/session/single-flight'
import {
  evaluateWorkspaceCloudSyncContract,
  formatWorkspaceCloudSyncContractError,
  supportsChapterAssetAssociations,
  type WorkspaceCloudSyncContract,
} from '@shared/cloud-sync/contract'

export const CLOUD_WORKSPACE_CONTRACT_CACHE_MS = 5 * 60_000

/** What the cloud can do, and the guards that run before the first byte is written to it. `read` asks the cloud. */
export function createWorkspaceSyncContract(read: () => Promise<WorkspaceCloudSyncContract>) {
  let cached: { expiresAt: number; payload: WorkspaceCloudSyncContract } | undefined

  const readAnew = singleFlight(async () => {
    const payload = await read()
    cached = { expiresAt: Date.now() + CLOUD_WORKSPACE_CONTRACT_CACHE_MS, payload }
    return payload
  })

  const fetchCloudWorkspaceSyncContract = async (): Promise<WorkspaceCloudSyncContract> =>
    cached && cached.expiresAt > Date.now() ? cached.payload : readAnew()

  const contractOr = (refusal: string, fallback: string) =>
    fetchCloudWorkspaceSyncContract().catch((cause) => {
      throw new Error(refusal + failureText(cause, fallback), { cause })
    })

  return {
    fetchCloudWorkspaceSyncContract,

    /** Before imports, resets, uploads and publications. */
    async assertCloudWorkspaceSyncContractCompatible(): Promise<void> {
      const refusal = '无法确认团队云与当前桌面版本兼容，已在上传任何资源前安全停止。'
      const judgement = evaluateWorkspaceCloudSyncContract(await contractOr(refusal, '无法读取云端能力'))
      if (!judgement.compatible) throw new Error(formatWorkspaceCloudSyncContractError(judgement))
    },

    /** Before a patch that holds asset associations of chapters. */
    async assertChapterAssetAssociationCloudWriteCompatible(): Promise<void> {
      const answer = await contractOr('无法确认单集资产关联云端能力，关联仅保存在本机。', '')
      if (supportsChapterAssetAssociations(answer)) return
      throw new Error('云端尚未支持单集资产关联同步，当前关联仅保存在本机；请等待云端升级后重试。')
    },
  }
}
