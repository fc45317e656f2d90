/*
 * Reads one piece of media into memory, from a web address or from a path on this machine, and
 * gives it a file name. Addresses go over HTTPS, with redirects checked hop by hop, or over plain
 * HTTP to this machine, which alone receives the access token. Both ways read through the caller's
 * limit, and the caller also supplies the error for media that are too large.
 */
import { randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { basename, resolve } from 'node:path'
import { readLimited } from '@main/support/download'
import { isLoopbackUrl } from '@shared/cloud/service-url'
import { errorCode, errorMessage } from '@shared/values'
import { JimengError } from './error'

export interface Material {
  bytes: Buffer
  fileName: string
}

export interface MaterialLimit {
  maxBytes: number
  tooLargeError(): JimengError
}

const MAX_REDIRECTS = 5
const LOCAL_HOSTS = ['127.0.0.1', 'localhost', '[::1]']

const isLocal = (url: URL) => url.protocol === 'http:' && LOCAL_HOSTS.includes(url.hostname)
const refuseAddress = (message: string) => new JimengError('MEDIA_URL_NOT_ALLOWED', message)

/**
 * Redirects are followed by hand so that each target passes the check below before it is
 * requested. Five hops are followed; a sixth redirect comes back as it is, and fetchMaterial fails
 * it because a 3xx status is not ok.
 */
async function openRemote(url: URL, redirectsLeft = MAX_REDIRECTS): Promise<Response> {
  const response = await fetch(url, { headers: { 'User-Agent': 'Mozilla/5.0' }, redirect: 'manual' })
  const location = response.headers.get('location')
  if (response.status < 300 || response.status > 399 || !location || !redirectsLeft) return response
  // The unread body is dropped so that it does not hold the connection during the next hop.
  await response.body?.cancel()
  // A relative location is resolved against the current address.
  const next = new URL(location, url)
  // What the author's own machine serves is none of the remote host's business.
  if (next.protocol !== 'https:' || isLoopbackUrl(next.href)) throw refuseAddress('素材重定向到了不安全地址')
  return openRemote(next, redirectsLeft - 1)
}

/** The token opens the media of this machine's canvas, and goes nowhere else. */
function openLocal(url: URL, localMediaAccessToken?: string): Promise<Response> {
  const token = localMediaAccessToken && { 'X-VQ-Canvas-Token': localMediaAccessToken }
  // A redirect is not followed, so the token stays with this address; the 3xx answer then counts
  // as a failed download.
  return fetch(url, { headers: { 'User-Agent': 'Mozilla/5.0', ...token }, redirect: 'manual' })
}

const downloadFailed = (detail: string) => new JimengError('MEDIA_DOWNLOAD_FAILED', `素材下载失败: ${detail}`)

async function fetchMaterial(url: URL, limit: MaterialLimit, localMediaAccessToken?: string): Promise<Material> {
  if (url.protocol !== 'https:' && !isLocal(url)) throw refuseAddress('远程素材必须使用 HTTPS')
  try {
    const response = await (isLocal(url) ? openLocal(url, localMediaAccessToken) : openRemote(url))
    if (!response.ok) {
      await response.body?.cancel()
      throw downloadFailed(`HTTP ${response.status}`)
    }
    const bytes = await readLimited(response.body ?? [], limit.maxBytes, limit.tooLargeError)
    // The query plays no part in the name: "/a/b.png?x=1" gives "b.png", and a bare "/" gives a
    // random name.
    return { bytes, fileName: basename(url.pathname) || `${randomUUID()}.bin` }
  } catch (error) {
    // A JimengError keeps its own code; others, such as a broken connection, become
    // MEDIA_DOWNLOAD_FAILED.
    throw error instanceof JimengError ? error : downloadFailed(errorMessage(error))
  }
}

/** From an address, or from a path on this machine. */
export async function readJimengMediaSource(
  source: string,
  limit: MaterialLimit,
  localMediaAccessToken?: string,
): Promise<Material> {
  if (/^https?:\/\//i.test(source)) return fetchMaterial(new URL(source), limit, localMediaAccessToken)
  const path = resolve(source)
  try {
    const bytes = await readLimited(createReadStream(path), limit.maxBytes, limit.tooLargeError)
    return { bytes, fileName: basename(path) }
  } catch (error) {
    // Only a missing file gets a code of its own. Other read errors pass unchanged.
    throw errorCode(error) === 'ENOENT' ? new JimengError('FILE_NOT_FOUND', `文件不存在: ${path}`) : error
  }
}
