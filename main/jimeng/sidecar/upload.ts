// The account's own storage: a generation can only refer to what lies there. Every upload is told where to go, puts its
// bytes there and confirms them, with credentials that are used once.
import { crc32 } from 'node:zlib'
import {
  asList,
  asRecord,
  asText,
  errorMessage,
  finiteNumber,
  isRecord,
  parseJson,
  recordList,
  scalarText,
} from '@shared/values'
import { readUploadCredentials, signAwsRequest, type UploadCredentials } from './aws-signature'
import { JimengError } from './error'
import { type MaterialLimit, readJimengMediaSource } from './material'
import { jimengRequest } from './requests'
import { jimengSettings } from './settings'
import { OWN_CONNECTION } from './web-client'

interface UploadedImage {
  image_uri: string
  uri: string
}

export interface UploadedMedium {
  vid: string
  width: number
  height: number
  /** In milliseconds. */
  duration: number
  fps: number
}

const MIB = 1024 * 1024
const PIECE_BYTES = 64 * 1024
const IMAGE_DATA = /^data:image\/[\w.+-]+;base64,/i
const IMAGE_TOKEN_PATH = '/mweb/v1/get_upload_token?aid=513695&da_version=3.2.2&aigc_features=app_lip_sync'

const IMAGE_LIMIT: MaterialLimit = {
  maxBytes: 100 * MIB,
  tooLargeError: () => new JimengError('FILE_TOO_LARGE', '参考图超过 100MB 限制'),
}
const mediaLimit = (maxBytes: number, kind: string): MaterialLimit => ({
  maxBytes,
  tooLargeError: () => new JimengError('MEDIA_TOO_LARGE', `${kind}素材体积超限`),
})
const MEDIA_LIMITS = { video: mediaLimit(50 * MIB - 1, '视频'), audio: mediaLimit(15 * MIB - 1, '音频') }

interface Answer {
  ok: boolean
  status: number
  body: Record<string, unknown>
}

/** One of the two services that store uploads. */
interface UploadService {
  name: 'imagex' | 'vod'
  endpoint: string
  credentials: UploadCredentials
  headers?: Record<string, string>
}

/** Where the bytes of one upload go. */
interface UploadPlace {
  host: string
  storeUri: string
  authorization: string
  sessionKey: string
}

const firstOf = (list: unknown) => recordList(list)[0] ?? {}

const randomText = (length: number) =>
  Array.from({ length }, () => Math.floor(Math.random() * 36).toString(36)).join('')

async function call(
  url: URL,
  { headers, ...init }: RequestInit & { headers: Record<string, string> },
): Promise<Answer> {
  try {
    const response = await fetch(url, { ...init, headers: { ...headers, ...OWN_CONNECTION } })
    return { ok: response.ok, status: response.status, body: asRecord(parseJson(await response.text())) }
  } catch (error) {
    throw new JimengError('UPLOAD_FAILED', `上传素材时连接中断 (${errorMessage(error)})`, { cause: error })
  }
}

function ask(service: UploadService, method: 'GET' | 'POST', query: Record<string, string | number>, data?: object) {
  const url = new URL('/', service.endpoint)
  for (const [key, value] of Object.entries(query)) url.searchParams.set(key, String(value))
  const body = data && JSON.stringify(data)
  const signature = signAwsRequest(service.credentials, service.name, method, url, body)
  const contentType = body && { 'Content-Type': 'application/json' }
  return call(url, { method, body, headers: { ...service.headers, ...contentType, ...signature } })
}

/** A body in one piece must be through within 5 minutes. In pieces it has as long as it gets on. */
function inPieces(bytes: Buffer): Blob {
  const starts = Array.from({ length: Math.ceil(bytes.length / PIECE_BYTES) }, (_, index) => index * PIECE_BYTES)
  return new Blob(starts.map((start) => bytes.subarray(start, start + PIECE_BYTES)))
}

function sendBytes({ host, storeUri, authorization }: UploadPlace, bytes: Buffer, headers: Record<string, string>) {
  return call(new URL(`https://${host}/upload/v1/${storeUri}`), {
    method: 'POST',
    headers: { ...headers, Authorization: authorization, 'Content-Type': 'application/octet-stream' },
    body: inPieces(bytes),
  })
}

function placeOf(uploadHost: unknown, storeInfos: unknown, key: unknown): UploadPlace | undefined {
  const { StoreUri, Auth } = firstOf(storeInfos)
  const [host, storeUri, authorization, sessionKey] = [uploadHost, StoreUri, Auth, key].map((value) => asText(value))
  return host && storeUri && authorization && sessionKey ? { host, storeUri, authorization, sessionKey } : undefined
}

/** The error that an upload service reports, in one of three places. */
const reportedError = ({ body }: Answer) =>
  asRecord([body.ResponseMetadata, body.Response, body['Response ']].map((part) => asRecord(part).Error).find(isRecord))

const imageError = (code: string, failure: string, answer: Answer) =>
  new JimengError(code, scalarText(reportedError(answer).Message) || failure)

function vodResponseError(code: string, failure: string, answer: Answer): JimengError {
  const { Code, CodeN, Message, message } = reportedError(answer)
  const parts = [scalarText(Code) || scalarText(CodeN), scalarText(Message) || scalarText(message)]
  const detail = parts.filter(Boolean).join(' - ') || (answer.ok ? '' : `HTTP ${answer.status}`)
  return new JimengError(code, detail ? `${failure}: ${detail}` : failure)
}

async function readImage(source: string, localMediaAccessToken?: string): Promise<Buffer> {
  if (!IMAGE_DATA.test(source)) {
    return (await readJimengMediaSource(source, IMAGE_LIMIT, localMediaAccessToken)).bytes
  }
  const bytes = Buffer.from(source.replace(IMAGE_DATA, ''), 'base64')
  if (bytes.length > IMAGE_LIMIT.maxBytes) throw IMAGE_LIMIT.tooLargeError()
  return bytes
}

/** The source is base64 image data, an address or a path. */
export async function uploadFile(
  sessionId: string,
  source: string,
  localMediaAccessToken?: string,
): Promise<UploadedImage> {
  const bytes = await readImage(source, localMediaAccessToken)
  const credentials = readUploadCredentials(
    await jimengRequest('POST', IMAGE_TOKEN_PATH, sessionId, { data: { scene: 2 } }),
  )
  if (!credentials) throw new JimengError('UPLOAD_AUTH_FAILED', '获取上传凭证失败，账号可能已掉线')
  const service: UploadService = { name: 'imagex', endpoint: jimengSettings().imageUploadUrl, credentials }
  const file = { FileSize: bytes.length, ServiceId: 'fw6o325nnd', Version: '2018-08-01' }

  const applied = await ask(service, 'GET', { Action: 'ApplyImageUpload', ...file, s: randomText(11) })
  const { UploadHosts, StoreInfos, SessionKey } = asRecord(asRecord(applied.body.Result).UploadAddress)
  const place = placeOf(asList(UploadHosts)[0], StoreInfos, SessionKey)
  if (!place) throw imageError('UPLOAD_APPLY_FAILED', '上传凭证申请失败', applied)

  const sent = await sendBytes(place, bytes, { 'Content-Crc32': crc32(bytes).toString(16) })
  if (sent.body.code !== 2000) throw new JimengError('UPLOAD_FAILED', scalarText(sent.body.message) || '上传文件失败')

  const data = { SessionKey: place.sessionKey }
  const committed = await ask(service, 'POST', { Action: 'CommitImageUpload', ...file }, data)
  const uri = asText(firstOf(asRecord(committed.body.Result).Results).Uri)
  if (!uri) throw imageError('UPLOAD_COMMIT_FAILED', '上传提交失败', committed)
  return { image_uri: uri, uri }
}

/** The source is an address or a path. */
export async function uploadMediaFile(
  sessionId: string,
  source: string,
  type: 'video' | 'audio',
  localMediaAccessToken?: string,
): Promise<UploadedMedium> {
  const { bytes, fileName } = await readJimengMediaSource(source, MEDIA_LIMITS[type], localMediaAccessToken)
  if (!bytes.length) throw new JimengError('MEDIA_EMPTY', '参考素材为空')
  const token = await jimengRequest('POST', '/mweb/v1/get_upload_token', sessionId, { data: { scene: 1 } })
  const credentials = readUploadCredentials(token)
  if (!credentials) throw new JimengError('UPLOAD_AUTH_FAILED', '获取 VOD 上传凭证失败')
  const { baseUrl, videoUploadUrl } = jimengSettings()
  const headers = { Origin: baseUrl, Referer: `${baseUrl}/` }
  const service: UploadService = { name: 'vod', endpoint: videoUploadUrl, credentials, headers }
  const space = { Version: '2020-11-19', SpaceName: asText(asRecord(token).space_name) || 'dreamina' }

  const applied = await ask(service, 'GET', {
    Action: 'ApplyUploadInner',
    ...space,
    // The service has one kind for sounds, too.
    FileType: 'video',
    IsInner: 1,
    FileSize: bytes.length,
    s: randomText(10),
  })
  const node = firstOf(asRecord(asRecord(applied.body.Result).InnerUploadAddress).UploadNodes)
  const place = placeOf(node.UploadHost, node.StoreInfos, node.SessionKey)
  if (!applied.ok || !place) throw vodResponseError('UPLOAD_APPLY_FAILED', '申请 VOD 上传地址失败', applied)

  const checksum = crc32(bytes).toString(16).padStart(8, '0')
  const sent = await sendBytes(place, bytes, { ...headers, 'Content-CRC32': checksum })
  if (!sent.ok || sent.body.code !== 2000) {
    const detail = scalarText(sent.body.message) || scalarText(sent.body.code) || `HTTP ${sent.status}`
    throw new JimengError('UPLOAD_FAILED', `${fileName} 上传失败: ${detail}`)
  }

  const data = { SessionKey: place.sessionKey, Functions: [] }
  const committed = await ask(service, 'POST', { Action: 'CommitUploadInner', ...space }, data)
  const { Vid, VideoMeta } = firstOf(asRecord(committed.body.Result).Results)
  const vid = asText(Vid)
  if (!committed.ok || !vid) throw vodResponseError('UPLOAD_COMMIT_FAILED', `${fileName} 上传确认失败`, committed)
  const { Width, Height, Duration, Fps } = asRecord(VideoMeta)
  return {
    vid,
    width: finiteNumber(Width) ?? 0,
    height: finiteNumber(Height) ?? 0,
    duration: Math.round((finiteNumber(Duration) ?? 0) * 1000),
    fps: finiteNumber(Fps) ?? 0,
  }
}
