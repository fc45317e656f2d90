import { createHash } from 'node:crypto'
import { open } from 'node:fs/promises'
import { readLimitedBody } from '@main/support/download'
import {
  IP_FEED_MAX_BYTES,
  type IpCloudFeed,
  type IpCloudFile,
  type IpSeedFile,
  ipFeedUrl,
  parseIpCloudFeed,
} from '@shared/ip-monitor/feed'

const MAX_CATALOGUE_BYTES = 1024 * 1024

export type HttpGet = (url: string, init: RequestInit) => Promise<Response>

/** A GET that carries nothing of the account and follows nobody elsewhere. */
async function get(http: HttpGet, url: string, signal: AbortSignal, failure: (status: number) => string) {
  const response = await http(url, {
    signal,
    redirect: 'error',
    credentials: 'omit',
    // The length and the digest are those of the file as it is stored.
    headers: { 'accept-encoding': 'identity', 'cache-control': 'no-cache' },
  }).catch((error: unknown) => {
    signal.throwIfAborted()
    throw new Error('云端 IP 日报连接失败，请检查网络后重试；本机日报保留', { cause: error })
  })
  if (response.ok && response.body) return response
  await response.body?.cancel()
  throw new Error(failure(response.status))
}

export async function readIpCloudFeed(
  origin: string,
  seed: IpSeedFile | undefined,
  http: HttpGet,
  signal: AbortSignal,
): Promise<IpCloudFeed> {
  const failure = (status: number) => `云端 IP 目录读取失败（HTTP ${status}），本机日报保留`
  const response = await get(http, ipFeedUrl(origin), signal, failure)
  const limit = { maxBytes: MAX_CATALOGUE_BYTES, tooLargeMessage: '云端 IP 目录过大' }
  const body = await readLimitedBody(response, limit)
  return parseIpCloudFeed(JSON.parse(body.toString()), origin, seed)
}

/** Writes a new file, and throws unless it has the length and the digest that the catalogue names. */
export async function downloadIpCloudFile(
  { url, bytes, sha256 }: IpCloudFile,
  path: string,
  http: HttpGet,
  signal: AbortSignal,
): Promise<void> {
  const response = await get(http, url, signal, (status) => `云端 IP 数据下载失败（HTTP ${status}）`)
  const declared = response.headers.get('content-length')
  if (declared !== null && Number(declared) !== bytes) {
    await response.body?.cancel()
    throw new Error('云端 IP 文件长度不匹配')
  }
  const file = await open(path, 'wx')
  try {
    const hash = createHash('sha256')
    let received = 0
    for await (const chunk of response.body ?? []) {
      received += chunk.length
      if (received > Math.min(bytes, IP_FEED_MAX_BYTES)) throw new Error('云端 IP 文件过大')
      hash.update(chunk)
      await file.writeFile(chunk)
    }
    if (received !== bytes || hash.digest('hex') !== sha256) throw new Error('云端 IP 文件校验失败，未修改日报')
  } finally {
    await file.close()
  }
}
