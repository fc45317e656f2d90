import { errorMessage } from '@shared/values'
import { auditEpisodeStoryboard } from './audit'
import type { EpisodeAssetAuditReply, EpisodeAssetAuditRequest } from './audit-types'

function answer(request: EpisodeAssetAuditRequest): EpisodeAssetAuditReply {
  try {
    return { result: auditEpisodeStoryboard(request) }
  } catch (error) {
    return { error: `资产核对失败：${errorMessage(error, '未知错误')}` }
  }
}

self.onmessage = ({ data }: MessageEvent<EpisodeAssetAuditRequest>) => self.postMessage(answer(data))
