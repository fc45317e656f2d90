import { isServedHere } from '@renderer/platform/own-machine'
import { asText } from '@shared/values'
import { sealedFetch } from '../transport/sealed-fetch'

/** The local cloud has no certificate, and nobody can listen in on the way to it. */
const isOwnLoopback = ({ origin }: URL) => origin === location.origin && isServedHere()

/** Whether a part of the author's archive may be sent there. */
export function isPartAddress(value: unknown): value is string {
  const address = asText(value)
  const url = URL.canParse(address) ? new URL(address) : undefined
  if (!url || url.username || url.password || address.includes('#')) return false
  return url.protocol === 'https:' || isOwnLoopback(url)
}

/** Puts a part into the storage and answers its tag there; nothing when it did not arrive for certain. */
export async function sendPart(address: string, part: Blob, signal: AbortSignal): Promise<string | undefined> {
  const response = await sealedFetch(address, {
    method: 'PUT',
    body: part,
    credentials: 'omit',
    redirect: 'error',
    referrerPolicy: 'no-referrer',
    signal,
  }).catch(() => undefined)
  return (response?.ok && response.headers.get('etag')?.trim()) || undefined
}
