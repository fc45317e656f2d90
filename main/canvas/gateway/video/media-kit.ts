import { discardBody, readJson } from '@main/cloud/answers'
import type { CloudFetch } from '@main/cloud/fetch'
import type { Transport } from '@main/cloud/transport/request'
import { bareMimeType } from '@main/support/media-types'
import { asRecord, trimmedText } from '@shared/values'

const MEDIA_KIT = '/api/desktop/seedance/media-kit'
const MAX_VIDEO_BYTES = 100_000_000
const UPLOAD_TIMEOUT_MS = 120_000

export const MEDIA_KIT_STORAGE_SUFFIX = '.myqcloud.com'

export interface MediaKitDirectUploadInput {
  media: { bytes: Buffer; mimeType: string }
  projectId: string
  clientRequestId: string
  model: string
  operation: string
  cloudFetch: CloudFetch
  uploadFetch: Transport
  /** How the host names end under which the cloud signs its uploads. */
  storageSuffix: string
  /** Called right before the request that begins, and bills, the task. */
  onOrder(): void
}

function isAllowedUploadUrl(address: string, storageSuffix: string): boolean {
  if (!URL.canParse(address)) return false
  const { protocol, username, password, port, hostname } = new URL(address)
  return protocol === 'https:' && !username && !password && !port && hostname.endsWith(storageSuffix)
}

/** Uploads a video straight to the cloud's storage and has it processed. Answers what the cloud says of the task. */
export async function submitMediaKitDirectUpload(input: MediaKitDirectUploadInput): Promise<Response> {
  const { media, projectId, clientRequestId, model, operation, cloudFetch, uploadFetch, storageSuffix } = input
  const { bytes } = media
  const mimeType = bareMimeType(media.mimeType)
  if (bytes.length > MAX_VIDEO_BYTES) throw new Error('火山视频处理支持 100 MB 以内的视频')

  const send = (method: string, path: string, fields: Record<string, unknown>) =>
    cloudFetch(`${MEDIA_KIT}/${path}`, {
      method,
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ projectId, clientRequestId, model, operation, ...fields }),
    })

  const opened = await send('POST', 'input-upload', { sizeBytes: bytes.length, mimeType })
  if (!opened.ok) return opened
  const session = asRecord(await readJson(opened))
  if (asRecord(session.task).id) return Response.json(session)
  const sessionId = trimmedText(session.sessionId)
  const uploadUrl = trimmedText(session.uploadUrl)
  if (session.success !== true || !sessionId || session.method !== 'PUT' || !uploadUrl) {
    throw new Error('COS 上传凭证无效，请稍后重试')
  }
  if (!isAllowedUploadUrl(uploadUrl, storageSuffix)) throw new Error('COS 上传地址未获允许')

  async function upload(): Promise<void> {
    const signal = AbortSignal.timeout(UPLOAD_TIMEOUT_MS)
    const headers = { 'content-type': mimeType }
    const stored = await uploadFetch(uploadUrl, {
      method: 'PUT',
      headers,
      body: bytes,
      redirect: 'error',
      signal,
    }).catch((cause) => {
      throw new Error('COS 视频直传中断，请检查网络后重试', { cause })
    })
    await discardBody(stored)
    if (!stored.ok) throw new Error(`COS 视频直传失败（HTTP ${stored.status}），请重试`)
  }
  try {
    await upload()
  } catch (error) {
    await send('DELETE', 'input-upload', { sessionId }).then(discardBody, () => {})
    throw error
  }
  input.onOrder()
  return send('POST', 'tasks', { sessionId })
}
