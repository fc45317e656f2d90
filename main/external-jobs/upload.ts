import { openAsBlob } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { basename } from 'node:path'
import { unlessMissing } from '@main/support/missing'
import { asRecord, asText, isRecord, trimmedText, type UnknownRecord } from '@shared/values'
import { apiError, PlanASidecarError } from './errors'
import { DIRECT_VIDEO_UPLOAD_THRESHOLD } from './limits'
import type { PlanAOutboxEntry } from './outbox-entry'
import { extractResult, type ServiceReply, type ServiceRequests } from './service-requests'

const UPLOAD_PATH = '/api/vq-web/assets/upload'
/** The storage has nothing to do with the cookies of the backend. */
const NEVER_FORWARDED = ['cookie', 'cookie2', 'proxy-authorization']

type UploadKind = 'image' | 'audio' | 'video'

export interface UploadOptions {
  service: ServiceRequests
  /** The origin of the backend. */
  baseUrl: string
  sha256(path: string): Promise<string>
}

const kindOf = (mimeType: string): UploadKind =>
  mimeType.startsWith('image/') ? 'image' : mimeType.startsWith('audio/') ? 'audio' : 'video'

const unusable = (message: string) => apiError(message, { code: 'INVALID_UPLOAD_RESPONSE' })

const firstText = (...values: unknown[]) => values.map((value) => trimmedText(value)).find(Boolean)

const hasCredentials = ({ username, password, hash }: URL) => Boolean(username || password || hash)

/** The backend has no upload for large files, so the form takes them. */
function declinesLargeUploads(error: unknown): boolean {
  if (!(error instanceof PlanASidecarError)) return false
  const { status, code } = error
  return status === 405 || code === 'UNSUPPORTED_LARGE_UPLOAD' || (status === 400 && code === 'INVALID_PARAMS')
}

/** Where the bytes go, as the backend says. */
function signedAddress(value: string): string {
  if (!URL.canParse(value)) throw unusable('Server returned an invalid signed upload URL')
  const url = new URL(value)
  if (url.protocol !== 'https:' || hasCredentials(url)) throw unusable('Server returned an unsafe signed upload URL')
  return url.href
}

export type UploadOutput = (entry: PlanAOutboxEntry, signal: AbortSignal) => Promise<string>

/** Makes the function that brings the file of an entry to the backend and answers its media id. */
export function createUpload({ service, baseUrl, sha256 }: UploadOptions): UploadOutput {
  async function assertUnchanged({ outputPath, byteSize, sha256: expected }: PlanAOutboxEntry): Promise<void> {
    const unavailable = (how: string) =>
      apiError(`Pending upload output ${how} unavailable`, { code: 'LOCAL_OUTPUT_UNAVAILABLE', dispatched: false })
    const file = await unlessMissing(lstat(outputPath))
    if (!file) throw unavailable('is missing or')
    const isSame = file.isFile() && file.size === byteSize && (await sha256(outputPath)) === expected
    if (!isSame) throw unavailable('changed or is')
  }

  function completionPath(value: string): string {
    if (!URL.canParse(value, baseUrl)) throw unusable('Server returned an invalid media verification URL')
    const url = new URL(value, baseUrl)
    if (url.origin !== baseUrl || hasCredentials(url)) {
      throw unusable('Server returned an untrusted media verification URL')
    }
    return url.pathname + url.search
  }

  async function putToStorage(address: string, given: UnknownRecord, file: Blob, signal: AbortSignal): Promise<void> {
    const headers = new Headers({ 'content-type': file.type })
    for (const [name, value] of Object.entries(given)) {
      if (typeof value === 'string' && !NEVER_FORWARDED.includes(name.toLowerCase())) headers.set(name, value)
    }
    const { ok, status, body } = await service.send(address, {
      method: 'PUT',
      credentials: 'omit',
      headers,
      body: file,
      signal,
    })
    await body?.cancel().catch(() => {})
    if (!ok) throw apiError(`Signed media upload failed with HTTP ${status}`, { status, code: `HTTP_${status}` })
  }

  async function uploadMultipart(entry: PlanAOutboxEntry, file: Blob, signal: AbortSignal): Promise<ServiceReply> {
    const { projectId, mimeType, operationId } = entry
    const form = new FormData()
    form.append('file', file, basename(entry.outputPath))
    const fields = { projectId, sha256: entry.sha256, mimeType, kind: kindOf(mimeType), operationId }
    for (const [name, value] of Object.entries(fields)) form.append(name, value)
    const reply = await service.postForm(UPLOAD_PATH, form, { scope: { projectId }, signal })
    if (reply.parsed) return reply
    const details = { status: reply.status, code: 'INVALID_UPLOAD_RESPONSE' }
    throw apiError('Upload response was not valid JSON', details)
  }

  /** Answers nothing when the backend does not offer this. */
  async function uploadLargeVideo(
    entry: PlanAOutboxEntry,
    file: Blob,
    signal: AbortSignal,
  ): Promise<ServiceReply | undefined> {
    const { projectId, sha256, mimeType, byteSize, operationId } = entry
    const described = { projectId, sha256, mimeType, byteSize, kind: 'video', operationId }
    const options = { scope: { projectId }, signal }
    let prepared: ServiceReply
    try {
      prepared = await service.postJson(UPLOAD_PATH, { action: 'prepare', ...described }, options)
    } catch (error) {
      if (declinesLargeUploads(error)) return undefined
      throw error
    }
    const offer = extractResult(prepared.data)
    if (!isRecord(offer)) return undefined
    const uploadUrl = firstText(offer.uploadUrl, offer.signedUploadUrl, offer.signedUrl)
    // With an id and no address the backend has the very file already.
    if (!uploadUrl) return trimmedText(offer.mediaId) ? prepared : undefined
    const address = signedAddress(uploadUrl)
    const completeUrl = firstText(offer.completeUrl, offer.finalizeUrl, offer.verificationUrl)
    if (!completeUrl) throw unusable('Server did not provide a media verification endpoint')
    const path = completionPath(completeUrl)

    await putToStorage(address, asRecord(offer.uploadHeaders), file, signal)
    const uploadId = asText(offer.uploadId) || undefined
    return service.postJson(path, { action: 'complete', ...described, uploadId }, options)
  }

  return async (entry, signal) => {
    await assertUnchanged(entry)
    signal.throwIfAborted()
    const file = await openAsBlob(entry.outputPath, { type: entry.mimeType })
    const isLargeVideo = kindOf(entry.mimeType) === 'video' && entry.byteSize > DIRECT_VIDEO_UPLOAD_THRESHOLD
    const reply =
      (isLargeVideo && (await uploadLargeVideo(entry, file, signal))) || (await uploadMultipart(entry, file, signal))
    const mediaId = trimmedText(asRecord(extractResult(reply.data)).mediaId)
    if (mediaId) return mediaId
    const { status, parsed } = reply
    const details = { status, parsed, code: 'INVALID_UPLOAD_RESPONSE' }
    throw apiError('Upload response did not contain a verified mediaId', details)
  }
}
