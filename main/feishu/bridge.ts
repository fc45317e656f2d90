// The studio never speaks to Feishu, only to the cloud's bridge. What that answers is outside input.
import { describeErrorPage } from '@main/cloud/answers'
import type { CloudFetch } from '@main/cloud/fetch'
import {
  type FeishuAuthResult,
  type FeishuAuthSession,
  type FeishuPublishCounts,
  type FeishuPublishingStatus,
  type FeishuPublishJob,
  PUBLISH_COUNTS,
} from '@shared/feishu/types'
import { asRecord, finiteNumber, isRecord, parseJson, recordList, scalarText, trimmedText } from '@shared/values'

export async function parseDesktopFeishuResponse(response: Response, fallback: string): Promise<unknown> {
  const text = await response.text()
  const body = parseJson(text)
  if (response.ok) return body
  const { error, message } = asRecord(body)
  const said =
    trimmedText(asRecord(error).message) || trimmedText(message) || describeErrorPage(response, text) || text.trim()
  throw new Error(said || `${fallback}（HTTP ${response.status}）`)
}

function readAuthSession(value: unknown): FeishuAuthSession {
  const { status, connected, permissionStatus, message } = asRecord(value)
  return {
    status: trimmedText(status),
    connected: connected === true,
    permissionStatus: trimmedText(permissionStatus),
    message: trimmedText(message),
  }
}

function readJob(value: unknown): FeishuPublishJob | null {
  const { id, status, stage, errorMessage, result } = asRecord(value)
  if (!scalarText(id)) return null
  const tables = recordList(asRecord(result).tables).map((table) => {
    const counts: FeishuPublishCounts = { created: 0, updated: 0, skipped: 0, softDeleted: 0, imageFailed: 0 }
    for (const name of PUBLISH_COUNTS) counts[name] = finiteNumber(table[name]) ?? 0
    return counts
  })
  return {
    id: scalarText(id),
    status: trimmedText(status),
    stage: trimmedText(stage) || trimmedText(status),
    ...(trimmedText(errorMessage) && { errorMessage: trimmedText(errorMessage) }),
    ...(isRecord(result) && { result: { tables } }),
  }
}

function readStatus(value: unknown): FeishuPublishingStatus {
  const { enabled, message, binding, latestJob } = asRecord(value)
  return {
    enabled: enabled === true,
    message: trimmedText(message),
    binding: isRecord(binding) ? { id: scalarText(binding.id), baseUrl: trimmedText(binding.baseUrl) } : null,
    latestJob: readJob(latestJob),
  }
}

export type FeishuBridge = ReturnType<typeof createFeishuBridge>

export function createFeishuBridge(cloudFetch: CloudFetch, signal: AbortSignal) {
  const segment = encodeURIComponent

  async function call(method: string, path: string, fallback: string, body?: unknown): Promise<unknown> {
    const headers = { 'Content-Type': 'application/json; charset=utf-8' }
    const content = body === undefined ? {} : { headers, body: JSON.stringify(body) }
    const response = await cloudFetch(`/api/desktop/feishu/${path}`, { method, signal, ...content })
    return parseDesktopFeishuResponse(response, fallback)
  }

  async function callForJob(method: string, path: string, fallback: string, body?: unknown) {
    const job = readJob(asRecord(await call(method, `publish-jobs${path}`, fallback, body)).job)
    if (!job) throw new Error(fallback)
    return job
  }

  return {
    getDesktopFeishuAuthSession: async () => readAuthSession(await call('GET', 'auth/session', '读取飞书授权状态失败')),
    logoutDesktopFeishuAuth: () => call('POST', 'auth/logout', '解除飞书授权失败'),
    async startDesktopFeishuAuth(request: { projectId?: string; sourceUrl?: string; forceReauthorize: boolean }) {
      const { authRequestId, authorizeUrl } = asRecord(await call('POST', 'auth/start', '发起飞书授权失败', request))
      return { authRequestId: scalarText(authRequestId), authorizeUrl: trimmedText(authorizeUrl) }
    },
    async getDesktopFeishuAuthResult(authRequestId: string): Promise<FeishuAuthResult> {
      const path = `auth/result?authRequestId=${segment(authRequestId)}`
      const { status, authSession, message } = asRecord(await call('GET', path, '读取飞书授权结果失败'))
      const session = isRecord(authSession) && { authSession: readAuthSession(authSession) }
      return { status: trimmedText(status), message: trimmedText(message), ...session }
    },

    getFeishuPublishingStatus: async (projectId: string) =>
      readStatus(await call('GET', `publishing/status?projectId=${segment(projectId)}`, '读取飞书绑定状态失败')),
    saveFeishuPublishingBinding: async (projectId: string, projectTitle: string, baseUrl: string) =>
      readStatus(
        await call('PUT', `bindings/${segment(projectId)}`, '连接飞书制作协作表失败', { baseUrl, projectTitle }),
      ),
    deleteFeishuPublishingBinding: (projectId: string) =>
      call('DELETE', `bindings/${segment(projectId)}`, '解除飞书绑定失败'),

    createJob: (job: object) => callForJob('POST', '', '创建飞书发布任务失败', job),
    signUpload: async (jobId: string, { assetKey, fileName }: { assetKey: string; fileName: string }) =>
      asRecord(
        await call('POST', `publish-jobs/${segment(jobId)}/assets/sign-upload`, `准备上传 ${fileName} 失败`, {
          assetKey,
        }),
      ),
    commitJob: (jobId: string) => callForJob('POST', `/${segment(jobId)}/commit`, '提交飞书发布任务失败'),
    readJob: (jobId: string) => callForJob('GET', `/${segment(jobId)}`, '读取飞书发布进度失败'),

    resolveDesktopFeishuAssetSync: (sourceUrl: string, projectId?: string) =>
      call(
        'POST',
        `asset-sync/resolve${projectId ? `?projectId=${segment(projectId)}` : ''}`,
        '解析飞书资产库链接失败',
        { sourceUrl },
      ),
    runDesktopFeishuAssetSync: (config: unknown) => call('POST', 'asset-sync/run', '读取飞书资产数据失败', { config }),
    async resolveDesktopFeishuAssetMediaUrl(fileToken: string, authorizationUrl?: string): Promise<string> {
      const answer = await call('POST', 'asset-sync/media-url', '获取飞书附件下载地址失败', {
        fileToken,
        authorizationUrl,
      })
      const url = trimmedText(asRecord(answer).url)
      if (!url) throw new Error('飞书附件暂时无法下载，请稍后重试')
      return url
    },
  }
}
