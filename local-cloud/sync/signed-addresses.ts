import { createHmac, timingSafeEqual } from 'node:crypto'
import { LOCAL_MEDIA_ORIGIN } from '@shared/cloud/local-media'
import { asText } from '@shared/values'
import { Refusal } from '../http'

export const SIGNED_SECONDS = 3600
/** Whoever asks again within this time gets the same address, and so sees that nothing has changed. */
const STEADY_SECONDS = 900

type Method = 'GET' | 'PUT'

export type SignedAddresses = ReturnType<typeof createSignedAddresses>

/** Addresses that open one stored file for a while, to whoever has them. */
export function createSignedAddresses(key: string) {
  let round = 0

  const signatureOf = (method: Method, path: string, type: string, expires: string) =>
    createHmac('sha256', key).update(['media', round, method, path, type, expires].join('\n')).digest('base64url')

  return {
    sign(method: Method, path: string, type: string): string {
      const earliest = Date.now() / 1000 + SIGNED_SECONDS
      const expires = String(Math.ceil(earliest / STEADY_SECONDS) * STEADY_SECONDS)
      const query = new URLSearchParams({ type, expires, signature: signatureOf(method, path, type, expires) })
      return `${LOCAL_MEDIA_ORIGIN}${path}?${query}`
    },

    /** Answers the media type that was signed with the address. */
    check(method: Method, path: string, query: URLSearchParams): string {
      const [type, expires, signature] = ['type', 'expires', 'signature'].map((name) => asText(query.get(name)))
      const given = Buffer.from(signature!)
      const expected = Buffer.from(signatureOf(method, path, type!, expires!))
      const isSigned = given.length === expected.length && timingSafeEqual(given, expected)
      if (!isSigned || Number(expires) * 1000 < Date.now()) throw new Refusal(403, '资源地址无效或已过期')
      return type!
    },

    /** A switch for tests: the addresses that were signed until now have lapsed. */
    expire(): void {
      round++
    },
  }
}
