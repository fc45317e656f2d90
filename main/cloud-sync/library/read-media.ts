import type { CloudClient } from '@main/cloud/client'
import { contentTypeOf, readLimitedBody } from '@main/support/download'
import { asRecord, asText, errorMessage, parseJson } from '@shared/values'
import { CloudWorkspaceHttpError, readCloudErrorDetails } from '../answers'

const MAX_MEDIUM_BYTES = 50 * 1024 * 1024
/** Base64 takes a third more. */
const MAX_REPLY_BYTES = 1.4 * MAX_MEDIUM_BYTES
const TOO_LARGE = '团队资产媒体超过 50 MB，无法下载'
/** So often may a reply only say where the medium is. */
const MAX_REPLIES = 3

type MediaCloud = Pick<CloudClient, 'duskmereCloudFetch' | 'duskmereFetchSignedUrl'>

interface MediumIdentity {
  /** The address that the library has for it; '' when it has none. */
  url: string
  cloudProjectId: string
  cloudMediaId: string
}

function assertCloudAssetLibraryMediaBytes(bytes: Buffer): Buffer {
  if (bytes.length === 0) throw new Error('团队资产媒体响应为空')
  if (bytes.length > MAX_MEDIUM_BYTES) throw new Error(TOO_LARGE)
  return bytes
}

/** From a signed address, or from a path on the cloud. */
async function readCloudAssetLibraryMediaBytes(
  cloud: MediaCloud,
  address: string,
  repliesLeft = MAX_REPLIES,
): Promise<Buffer> {
  const isAbsolute = /^https?:\/\//i.test(address)
  const response = isAbsolute
    ? await cloud.duskmereFetchSignedUrl(address, { method: 'GET' })
    : await cloud.duskmereCloudFetch(address.startsWith('/') ? address : `/${address}`)
  if (!response.ok) {
    const { status, statusText } = response
    const { code } = await readCloudErrorDetails(response)
    throw new CloudWorkspaceHttpError(`读取团队资产媒体失败：${status} ${statusText}`, { status, code })
  }
  const bytes = await readLimitedBody(response, { maxBytes: MAX_REPLY_BYTES, tooLargeMessage: TOO_LARGE })
  if (!contentTypeOf(response).endsWith('json')) return assertCloudAssetLibraryMediaBytes(bytes)

  const reply = asRecord(parseJson(bytes.toString()))
  const [, embedded] = /^data:[^,]*,(.*)$/s.exec(asText(reply.dataUrl)) ?? []
  const base64 = embedded ?? asText(reply.base64)
  if (base64) return assertCloudAssetLibraryMediaBytes(Buffer.from(base64, 'base64'))
  const next = asText(reply.signedUrl) || asText(reply.downloadUrl)
  if (!next || repliesLeft <= 1) throw new Error('团队资产媒体响应为空')
  return readCloudAssetLibraryMediaBytes(cloud, next, repliesLeft - 1)
}

/** A signed address lapses; the cloud then signs anew. */
export async function readCloudAssetLibraryMediaBytesByIdentity(
  cloud: MediaCloud,
  { url, cloudProjectId, cloudMediaId }: MediumIdentity,
): Promise<Buffer> {
  let first: unknown
  if (url.trim()) {
    try {
      return await readCloudAssetLibraryMediaBytes(cloud, url.trim())
    } catch (error) {
      first = error
    }
  }
  const [project, medium] = [cloudProjectId, cloudMediaId].map(encodeURIComponent)
  const stable = `/api/projects/${project}/asset-library/items/${medium}/download?signedUrl=1`
  try {
    return await readCloudAssetLibraryMediaBytes(cloud, stable)
  } catch (error) {
    if (!first) throw error
    const reasons = [first, error].map((reason) => errorMessage(reason))
    const message = `团队资产媒体原地址不可用（${reasons[0]}），重新签名下载也失败（${reasons[1]}）`
    if (!(error instanceof CloudWorkspaceHttpError)) throw new Error(message, { cause: error })
    // The cloud itself knows best whether the object is lost.
    throw new CloudWorkspaceHttpError(message, error)
  }
}
