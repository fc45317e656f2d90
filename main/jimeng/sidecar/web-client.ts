// How the service's own web page introduces itself. The sidecar does it the same way.
import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { deviceTime } from './clock'
import { jimengSettings } from './settings'

export const DEFAULT_ASSISTANT_ID = 513695
const VERSION_CODE = '5.8.0'
const PLATFORM_CODE = '7'
const SID_GUARD_TTL_SECONDS = 60 * 24 * 60 * 60

export const USER_AGENT =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/142.0.0.0 Safari/537.36'

/** 19 digits, of which a double keeps the first 16 or so. */
export function generateWebId(): string {
  const random = randomBytes(8).readBigUInt64BE() % 999_999_999_999_999_999n
  return String(7e18 + Number(random))
}

export const generateUserId = () => randomUUID().replaceAll('-', '')

/** Such as "Thu, 01-Jan-1970 00:00:00 GMT". */
export function formatSidGuardDate(seconds: number): string {
  return new Date(seconds * 1000).toUTCString().replace(/ (\w{3}) (\d{4}) /, '-$1-$2 ')
}

export function generateCookie(sessionId: string, time: number): string {
  const userId = generateUserId()
  const expiry = encodeURIComponent(formatSidGuardDate(time + SID_GUARD_TTL_SECONDS)).replaceAll('%20', '+')
  return [
    `_tea_web_id=${generateWebId()}`,
    'is_staff_user=false',
    'store-region=cn-gd',
    'store-region-src=uid',
    `sid_guard=${[sessionId, time, SID_GUARD_TTL_SECONDS, expiry].join('%7C')}`,
    `uid_tt=${userId}`,
    `uid_tt_ss=${userId}`,
    `sid_tt=${sessionId}`,
    `sessionid=${sessionId}`,
    `sessionid_ss=${sessionId}`,
    `sid_tt=${sessionId}`,
  ].join('; ')
}

const fakeHeaders = (origin: string) => ({
  Accept: 'application/json, text/plain, */*',
  // A browser also offers zstd, which this runtime could not read.
  'Accept-Encoding': 'gzip, deflate, br',
  'Accept-language': 'zh-CN,zh;q=0.9',
  'Cache-control': 'no-cache',
  Appid: String(DEFAULT_ASSISTANT_ID),
  Appvr: VERSION_CODE,
  Origin: origin,
  Pragma: 'no-cache',
  Priority: 'u=1, i',
  Referer: origin,
  Pf: PLATFORM_CODE,
  'Sec-Ch-Ua': '"Google Chrome";v="142", "Chromium";v="142", "Not_A Brand";v="24"',
  'Sec-Ch-Ua-Mobile': '?0',
  'Sec-Ch-Ua-Platform': '"Windows"',
  'Sec-Fetch-Dest': 'empty',
  'Sec-Fetch-Mode': 'cors',
  'Sec-Fetch-Site': 'same-origin',
  'User-Agent': USER_AGENT,
})

/** `uri` as the caller gave it, with a query of its own only. */
export function generateSign(uri: string, time: number): string {
  const { signPrefix, signSuffix } = jimengSettings()
  const fields = [signPrefix, uri.slice(-7), PLATFORM_CODE, VERSION_CODE, time, '', signSuffix]
  return createHash('md5').update(fields.join('|')).digest('hex')
}

/**
 * The server may be closing a connection that has been idle, just as the next request goes out on it. Nobody could say
 * then whether a submission arrived, so each request gets a connection of its own.
 */
export const OWN_CONNECTION = { Connection: 'close' }

export function buildJimengRequestHeaders(
  uri: string,
  sessionId: string,
  extraHeaders: Record<string, string> = {},
  time = deviceTime(),
): Record<string, string> {
  return {
    ...fakeHeaders(jimengSettings().baseUrl),
    ...extraHeaders,
    Cookie: generateCookie(sessionId, time),
    'Device-Time': String(time),
    Sign: generateSign(uri, time),
    'Sign-Ver': '1',
    ...OWN_CONNECTION,
  }
}
