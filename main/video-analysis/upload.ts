import { createReadStream } from 'node:fs'
import http, { type IncomingMessage } from 'node:http'
import https from 'node:https'
import type { CloudClient } from '@main/cloud/client'
import { sha256Of } from '@main/support/file-digests'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { asRecord, parseJson, trimmedText } from '@shared/values'
import type { PickedVideoFile, VideoUploadReceipt } from '@shared/video-analysis/types'

const UPLOAD_PATH = '/api/desktop/video-analysis/direct-upload'
const VIDEO_ANALYSIS_UPLOAD_IDLE_TIMEOUT_MS = 5 * 60_000
const VIDEO_ANALYSIS_UPLOAD_TIMEOUT_MS = 2 * 3600_000
const READ_ANSWER_BYTES = 8000

export type UploadCloud = Pick<CloudClient, 'ensureDuskmereSession' | 'authHeaders' | 'assertCloudPresent'>

export interface UploadPlace {
  archiveId: string
  projectId: string
}

export interface UploadLimits {
  idleMs?: number
  totalMs?: number
}

async function readBeginning(answer: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = []
  let size = 0
  try {
    for await (const chunk of answer) {
      if (size < READ_ANSWER_BYTES) chunks.push(chunk)
      size += chunk.length
    }
  } catch {
    return ''
  }
  return Buffer.concat(chunks).subarray(0, READ_ANSWER_BYTES).toString().trim()
}

/** The file goes from the disk to the cloud piece by piece, and is never held whole. */
async function send(file: PickedVideoFile, url: URL, headers: Record<string, string>, limits: UploadLimits) {
  const { fileName, filePath, size } = file
  const { idleMs = VIDEO_ANALYSIS_UPLOAD_IDLE_TIMEOUT_MS, totalMs = VIDEO_ANALYSIS_UPLOAD_TIMEOUT_MS } = limits
  const request = (url.protocol === 'http:' ? http : https).request(url, { method: 'POST', headers, agent: false })
  const abort = (reason: string) => request.destroy(new Error(`${fileName} ${reason}`))
  request.setTimeout(idleMs, () => abort('上传连接连续 5 分钟无网络活动，已中止，请检查网络后重试。'))
  const timer = setTimeout(() => abort('上传超时，请检查网络后重试。'), totalMs)
  const source = createReadStream(filePath, { end: size - 1 })
  try {
    const answer = await new Promise<IncomingMessage>((resolve, reject) => {
      const failRead = (reason: string) => reject(new Error(`${fileName} 读取本地视频失败：${reason}`))
      request.once('response', resolve)
      request.on('error', (error) => reject(new Error(`${fileName} 上传到云端对象存储失败：${error.message}`)))
      source.on('error', (error) => failRead(error.message))
      // The cloud would wait for the rest for ever.
      source.once('end', () => source.bytesRead < size && failRead('文件在上传时变短了'))
      source.pipe(request)
    })
    return { status: answer.statusCode ?? 0, text: await readBeginning(answer) }
  } finally {
    clearTimeout(timer)
    source.destroy()
    request.destroy()
  }
}

export async function uploadFileToCloudDirect(
  cloud: UploadCloud,
  file: PickedVideoFile,
  { archiveId, projectId }: UploadPlace,
  limits: UploadLimits = {},
): Promise<VideoUploadReceipt> {
  const { filePath, fileName, size, mimeType } = file
  const session = await cloud.ensureDuskmereSession()
  const query = new URLSearchParams({
    ...(archiveId && { archiveId }),
    ...(projectId && { projectId }),
    fileName,
    size: String(size),
    mimeType,
  })
  const address = `${session.cloudBaseUrl}${UPLOAD_PATH}?${query}`
  if (!URL.canParse(address)) throw new Error(`${fileName} 的云端上传地址格式无效。`)
  secureServiceUrl(address, '视频上传')
  const headers = { ...cloud.authHeaders(session), 'Content-Type': mimeType, 'Content-Length': String(size) }

  await cloud.assertCloudPresent(session.cloudBaseUrl)
  const { status, text } = await send(file, new URL(address), headers, limits)
  if (status < 200 || status > 299) {
    throw new Error(`${fileName} 上传到云端对象存储失败：HTTP ${status}${text && ` ${text}`}`)
  }
  const answer = parseJson(text)
  if (answer === undefined) throw new Error(`${fileName} 上传到云端失败：云端的回答无法识别`)
  const upload = asRecord(asRecord(answer).upload)
  const objectKey = trimmedText(upload.objectKey)
  if (!objectKey) throw new Error(`${fileName} 上传到云端失败：缺少对象存储 Key`)
  const fileHash = sha256Of(`${filePath}:${size}`)
  return { ...file, uploadId: trimmedText(upload.uploadId), objectKey, fileHash }
}
