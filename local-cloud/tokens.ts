/*
 * Issues and checks compact tokens with an HMAC-SHA256 signature. Both directions share one
 * sealing step: the check rebuilds the whole token from the given payload and compares it with
 * what came in.
 */
import { createHmac, timingSafeEqual } from 'node:crypto'

export interface TokenClaims {
  use: 'access' | 'refresh'
  sessionId: string
  generation: number
  /** Seconds since 1970. */
  exp: number
}

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')

const HEADER = encode({ alg: 'HS256', typ: 'JWT' })

function seal(payload: string, key: string): string {
  const signed = `${HEADER}.${payload}`
  return `${signed}.${createHmac('sha256', key).update(signed).digest('base64url')}`
}

export function signToken(claims: TokenClaims, key: string): string {
  return seal(encode(claims), key)
}

/** The claims of a token that this cloud signed for this use and that has not expired. */
export function verifyToken(token: string, use: TokenClaims['use'], key: string): TokenClaims | undefined {
  const payload = token.split('.')[1] ?? ''
  const given = Buffer.from(token)
  const expected = Buffer.from(seal(payload, key))
  // timingSafeEqual throws on unequal lengths, so the lengths are compared first.
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return undefined
  // Parsed only after the signature matches, so text that was not signed with this key never
  // reaches JSON.parse.
  const claims: TokenClaims = JSON.parse(Buffer.from(payload, 'base64url').toString())
  // An exp of 1000 means 1,000,000 ms, and at exactly that millisecond the token has expired.
  return claims.use === use && claims.exp * 1000 > Date.now() ? claims : undefined
}
