// A collector's login, kept in its folder so that later runs need no window.
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { CredentialCipher, SiteCookie } from '@desktop/types'
import { writePrivateFile } from '@main/support/atomic-file'
import { asRecord, errorCode, isOneOf, isRecord, parseJson } from '@shared/values'
import { isLoginCookie } from '../site/login-cookies'
import type { IpSite } from '../site/site'

const STORAGE_FILE = '.ip-monitor-auth-v1.enc'
const MAX_FILE_BYTES = 64 * 1024
const MAX_COOKIE_COUNT = 24
const MAX_COOKIE_VALUE_LENGTH = 8192
const MAX_DOMAIN_LENGTH = 253
const SAME_SITE = ['unspecified', 'no_restriction', 'lax', 'strict'] as const

type CookieSite = Pick<IpSite, 'origin' | 'loginCookies' | 'setCookies'>

function isStorable(value: unknown, siteOrigin: string): value is SiteCookie {
  if (!isRecord(value)) return false
  const { name, value: content, domain, path, secure, httpOnly, sameSite, expirationDate, hostOnly } = value
  return (
    typeof name === 'string' &&
    typeof domain === 'string' &&
    domain.length <= MAX_DOMAIN_LENGTH &&
    isLoginCookie({ name, domain }, siteOrigin) &&
    typeof content === 'string' &&
    content.length > 0 &&
    content.length <= MAX_COOKIE_VALUE_LENGTH &&
    typeof path === 'string' &&
    path.startsWith('/') &&
    typeof secure === 'boolean' &&
    typeof httpOnly === 'boolean' &&
    isOneOf(sameSite, SAME_SITE) &&
    (expirationDate === undefined || (Number.isFinite(expirationDate) && Number(expirationDate) > 0)) &&
    (hostOnly === undefined || typeof hostOnly === 'boolean')
  )
}

const isAlive = ({ expirationDate = Number.POSITIVE_INFINITY }: SiteCookie) => expirationDate * 1000 > Date.now()

export function createAuthFile(root: string, site: CookieSite, credentials: CredentialCipher) {
  const path = join(root, STORAGE_FILE)

  async function encrypt(text: string): Promise<Buffer> {
    const encrypted = await credentials.encrypt(text)
    // Known only once something was encrypted. A key in a file beside the cookies would protect nothing.
    if ((await credentials.keyStorage()) !== 'system-store') throw new Error('The key lies in a file')
    return Buffer.from(encrypted, 'base64')
  }

  async function readCookies(bytes: Buffer): Promise<SiteCookie[]> {
    const stored = asRecord(parseJson(await credentials.decrypt(bytes.toString('base64'))))
    const { version, cookies } = stored
    if (version !== 1 || !Array.isArray(cookies) || !cookies.length || cookies.length > MAX_COOKIE_COUNT)
      throw new Error('Not a list of cookies')
    if (!cookies.every((cookie): cookie is SiteCookie => isStorable(cookie, site.origin)))
      throw new Error('Not a cookie of the login')
    return cookies
  }

  return {
    /** Answers the number of cookies written. */
    async save(): Promise<number> {
      const cookies = (await site.loginCookies()).filter((cookie) => isStorable(cookie, site.origin) && isAlive(cookie))
      if (cookies.length > MAX_COOKIE_COUNT) throw new Error('红果授权 Cookie 超出安全缓存上限；采集已停止')
      if (!cookies.length) throw new Error('没有找到可复用的红果会话 Cookie；已停止采集，避免下次重复登录')
      const bytes = await encrypt(JSON.stringify({ version: 1, cookies })).catch((cause) => {
        throw new Error('系统加密不可用，不能安全保存红果授权；采集已停止', { cause })
      })
      try {
        if (bytes.length > MAX_FILE_BYTES) throw new Error(`${bytes.length} bytes`)
        await writePrivateFile(path, bytes)
      } catch (cause) {
        throw new Error('无法安全保存红果授权；采集已停止', { cause })
      }
      return cookies.length
    },
    /** Answers the number of cookies that the site has got back. */
    async restore(): Promise<number> {
      const bytes = await readFile(path).catch((cause) => {
        if (errorCode(cause) === 'ENOENT') return undefined
        throw new Error('无法读取专用红果授权缓存；采集已停止', { cause })
      })
      if (!bytes) return 0
      if (!bytes.length || bytes.length > MAX_FILE_BYTES) throw new Error('专用红果授权缓存无效；采集已停止')
      if ((await credentials.keyStorage().catch(() => undefined)) !== 'system-store')
        throw new Error('系统加密不可用，无法读取专用红果授权；采集已停止')
      const cookies = await readCookies(bytes).catch((cause) => {
        throw new Error('专用红果授权缓存无法验证；采集已停止', { cause })
      })
      const alive = cookies.filter(isAlive)
      await site.setCookies(alive).catch((cause) => {
        throw new Error('无法恢复专用红果授权；采集已停止', { cause })
      })
      return alive.length
    },
    async clear(): Promise<void> {
      await rm(path, { force: true }).catch((cause) => {
        throw new Error('无法清除失效的红果授权缓存', { cause })
      })
    },
  }
}
