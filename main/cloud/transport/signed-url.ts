import { reachableMediaUrl } from '@shared/cloud/local-media'
import { isLoopbackUrl } from '@shared/cloud/service-url'
import { getErrorMessage } from '@shared/logging/error-message'
import { standardFetch } from './clients'
import type { CloudPresence } from './presence'
import { RAW_TRANSPORT_LABEL, rawHttpRequest } from './raw'
import { type CloudRequestInit, isStreamBody, type Transport } from './request'

const REDIRECTIONS = [301, 302, 303, 307, 308]
const MAX_REDIRECTIONS = 5

/** The cloud names where a file goes. That can be its storage, or itself on this machine, but no other port of it. */
function signedAddress(address: string, cloudUrl: string): string {
  const url = new URL(reachableMediaUrl(address, cloudUrl))
  const isOwn = cloudUrl !== '' && url.origin === new URL(cloudUrl).origin
  if (!isOwn && (url.protocol !== 'https:' || isLoopbackUrl(url.href)))
    throw new Error('云端给出的资源地址不安全，已拒绝')
  return url.href
}

/** Requests to pre-signed storage addresses. The signature is the right, so no account header goes with them. */
export function createSignedUrlTransports(
  pooledFetch: Transport,
  cloudUrl: () => string,
  presence: Pick<CloudPresence, 'assert'>,
) {
  async function checkedAddress(address: string): Promise<string> {
    const url = signedAddress(address, cloudUrl())
    if (isLoopbackUrl(url)) await presence.assert(cloudUrl())
    return url
  }

  /** Each address on the way is checked like the first. */
  async function follow(send: Transport, start: string, init: CloudRequestInit): Promise<Response> {
    let url = start
    for (let hop = 0; ; hop++) {
      const response = await send(url, { ...init, redirect: 'manual' })
      const next = REDIRECTIONS.includes(response.status) && response.headers.get('location')
      if (!next || hop === MAX_REDIRECTIONS || isStreamBody(init.body)) return response
      await response.body?.cancel()
      url = await checkedAddress(new URL(next, url).href)
    }
  }

  const duskmereFetchSignedUrl: Transport = async (address, init) => {
    const url = await checkedAddress(address)
    const failures: string[] = []
    for (const send of [pooledFetch, standardFetch, rawHttpRequest]) {
      try {
        return await follow(send, url, init)
      } catch (error) {
        if (init.signal?.aborted || isStreamBody(init.body)) throw error
        failures.push(getErrorMessage(error))
      }
    }
    throw new Error(
      `签名资源请求失败：${failures[0]}；备用传输：${failures[1]}；${RAW_TRANSPORT_LABEL}：${failures[2]}`,
    )
  }

  // The pool's wait for an answer begins when the upload has ended, so a large file on a slow line is no time-out.
  const duskmereUploadToSignedUrl: Transport = async (address, init) =>
    follow(pooledFetch, await checkedAddress(address), init)

  return { duskmereFetchSignedUrl, duskmereUploadToSignedUrl }
}
