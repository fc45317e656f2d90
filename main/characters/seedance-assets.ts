// The video line takes a picture as a reference only after its provider has accepted it as an asset.
import { readFile } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import type { AssetFiles } from '@main/asset-files/files'
import { describeErrorPage, readJson } from '@main/cloud/answers'
import { cloudError } from '@main/cloud/errors'
import type { CloudFetch } from '@main/cloud/fetch'
import { assetMimeFromExtension } from '@main/support/media-types'
import { withTimeoutSignal } from '@main/support/timeout-signal'
import { fateOf } from '@shared/ai/fate'
import { delay } from '@shared/async/waits'
import type { CharacterAssetComplianceEntry } from '@shared/characters/types'
import {
  asRecord,
  errorMessage,
  isRecord,
  nowIso,
  parseJson,
  trimmedList,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import type { Insist } from './insist'

const VERDICT_TIMEOUT_MS = 120_000
const POLL_INTERVAL_MS = 2000
const REQUEST_TIMEOUT_MS = 120_000
const REFUSED_STATUSES = ['FAILED', 'EXPIRED', 'DELETED']
const CANVAS_API = '/api/desktop/canvas-pro/api'

const firstText = (...values: unknown[]) => trimmedList(values)[0] ?? ''
const complaintOf = ({ error, message }: UnknownRecord) => firstText(error, asRecord(error).message, message)

export async function validateSeedanceAssetWithRequest(input: {
  url: string
  name: string
  request(body: UnknownRecord): Promise<UnknownRecord>
  signal?: AbortSignal
}): Promise<CharacterAssetComplianceEntry> {
  const url = input.url.trim()
  if (!url) throw new Error('角色图片缺少可访问的素材 URL')
  let record = await input.request({ operation: 'upload', assetType: 'Image', url, name: input.name })
  const assetId = trimmedText(record.assetId)
  if (!assetId) throw new Error('Seedance 素材上传未返回 assetId')
  const deadline = Date.now() + VERDICT_TIMEOUT_MS
  for (;;) {
    const status = trimmedText(record.status).toUpperCase()
    const checked = { assetId, checkedAt: nowIso() }
    if (status === 'ACTIVE') return { status: 'active', ...checked }
    if (REFUSED_STATUSES.includes(status)) {
      return { status: 'failed', ...checked, errorMessage: trimmedText(record.errorMessage) || `素材状态为 ${status}` }
    }
    if (Date.now() >= deadline)
      return { status: 'processing', ...checked, errorMessage: '素材仍在处理中，请稍后刷新详情' }
    await delay(POLL_INTERVAL_MS, input.signal)
    record = await input.request({ operation: 'detail', assetId })
  }
}

export interface SeedanceAssetServices {
  cloudFetch: CloudFetch
  assets: Pick<AssetFiles, 'localFile'>
  /** Where the copy of a picture lies that the workspace's cloud has; nothing when it has none. */
  readSignedUrl(image: string): Promise<{ url: string } | undefined>
}

export function createSeedanceAssets(
  { cloudFetch, assets, readSignedUrl }: SeedanceAssetServices,
  signal: AbortSignal,
) {
  const options = { retryOnUnauthorized: true }
  const inTime = <T>(work: (limited: AbortSignal) => Promise<T>) =>
    withTimeoutSignal(REQUEST_TIMEOUT_MS, '云端素材接口请求超时', work, signal)

  async function requestAsset(body: UnknownRecord, signal: AbortSignal): Promise<UnknownRecord> {
    const init = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body), signal }
    const response = await cloudFetch('/api/desktop/seedance/assets', init, options)
    const text = await response.text()
    const answer = asRecord(parseJson(text))
    if (response.ok) return [answer.data, answer.result].find(isRecord) ?? answer
    const { status } = response
    const complaint = firstText(
      answer.message,
      answer.errorMessage,
      complaintOf(answer),
      describeErrorPage(response, text),
      text,
    )
    throw cloudError(complaint || `云端素材接口请求失败：${status}`, { status })
  }

  async function uploadLocalImageForPublicUrl(projectId: string, image: string, signal: AbortSignal): Promise<string> {
    const file = await assets.localFile(image)
    const bytes = await readFile(file)
    if (!bytes.length) throw new Error('本地图片为空')
    const fileName = basename(file)
    const body = new FormData()
    body.append('file', new Blob([new Uint8Array(bytes)], { type: assetMimeFromExtension(extname(file)) }), fileName)
    const headers = { 'x-seedance-local-project-id': projectId }

    const upload = await cloudFetch(
      `${CANVAS_API}/upload?filename=${encodeURIComponent(fileName)}`,
      { method: 'POST', headers, body, signal },
      options,
    )
    const uploaded = asRecord(await readJson(upload))
    const { status } = upload
    if (!upload.ok) throw cloudError(complaintOf(uploaded) || `云端图片上传失败：HTTP ${status}`, { status })
    const assetId = firstText(uploaded.assetId, uploaded.localPath, uploaded.path)
    if (!assetId) throw new Error('云端图片上传成功但未返回资产 ID')

    const read = await cloudFetch(
      `${CANVAS_API}/v2/assets/${encodeURIComponent(assetId)}`,
      { headers, signal },
      options,
    )
    const asset = asRecord(await readJson(read))
    const url = firstText(asset.objectUrl, asset.fetchUrl)
    if (!read.ok || !/^https:\/\//i.test(url)) throw new Error(complaintOf(asset) || '云端图片上传后未返回公网签名 URL')
    return url
  }

  async function resolveAssetUrl(projectId: string, image: string, insist: Insist): Promise<string> {
    if (/^https?:\/\//i.test(image)) return image
    const copy = await readSignedUrl(image).catch(() => undefined)
    if (copy) return copy.url
    const upload = () => inTime((limited) => uploadLocalImageForPublicUrl(projectId, image, limited))
    return insist(upload).catch((error) => {
      if (fateOf(error) === 'disowned') throw error
      throw new Error(`角色图片上传到团队云端后仍无法取得 Seedance 可访问 URL：${errorMessage(error, '上传失败')}`)
    })
  }

  return async function checkImage(projectId: string, image: string, name: string, insist: Insist) {
    // Each by itself: a picture that the provider has taken is not handed in again.
    const request = (body: UnknownRecord) => insist(() => inTime((limited) => requestAsset(body, limited)))
    const url = await resolveAssetUrl(projectId, image, insist)
    return validateSeedanceAssetWithRequest({ url, name, request, signal })
  }
}
