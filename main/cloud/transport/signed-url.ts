import { reachableMediaUrl } from '@shared/cloud/local-media'
import { getErrorMessage } from '@shared/logging/error-message'
import { standardFetch } from './clients'
import { RAW_TRANSPORT_LABEL, rawHttpRequest } from './raw'
import { isStreamBody, type Transport } from './request'

/** Requests to pre-signed storage addresses. The signature is the right, so no account header goes with them. */
export function createSignedUrlTransports(pooledFetch: Transport, cloudUrl: () => string) {
  const duskmereFetchSignedUrl: Transport = async (address, init) => {
    const url = reachableMediaUrl(address, cloudUrl())
    const failures: string[] = []
    for (const send of [pooledFetch, standardFetch, rawHttpRequest]) {
      try {
        return await send(url, init)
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
  const duskmereUploadToSignedUrl: Transport = (address, init) =>
    pooledFetch(reachableMediaUrl(address, cloudUrl()), init)

  return { duskmereFetchSignedUrl, duskmereUploadToSignedUrl }
}
