import { secureServiceUrl } from '@shared/cloud/service-url'
import {
  FANQIE_BOOK_PATH,
  fanqieBookUrl,
  MARKET_ORIGINS,
  type MarketOrigins,
  parseWebAddress,
  QIDIAN_BOOK_PATH,
} from '@shared/market/sites'
import type { MarketPlatform } from '@shared/market/types'
import { isRecord, parseJson, scalarText, trimmedText } from '@shared/values'

/** The sites that the setting names, in place of the real ones. */
export function readMarketOrigins(env: NodeJS.ProcessEnv): MarketOrigins {
  const setting = trimmedText(env.PLOTVANE_MARKET_SITES)
  const named = parseJson(setting || '{}')
  if (!isRecord(named)) throw new Error('PLOTVANE_MARKET_SITES 不是 JSON 对象，请参阅 README')
  const originOf = (site: keyof MarketOrigins) =>
    new URL(secureServiceUrl(trimmedText(named[site]) || MARKET_ORIGINS[site], '小说站点')).origin
  return { qidian: originOf('qidian'), qidianMobile: originOf('qidianMobile'), fanqie: originOf('fanqie') }
}

export type MarketSites = ReturnType<typeof createMarketSites>

/** Tells the addresses of the two sites apart. An address is judged by its host and path, never by the texts in it. */
export function createMarketSites(origins: MarketOrigins) {
  const domainOf = (origin: string) => new URL(origin).host.replace(/^(?:www|m)\./, '')
  const domains: Record<MarketPlatform, string[]> = {
    qidian: [domainOf(origins.qidian), domainOf(origins.qidianMobile)],
    fanqie: [domainOf(origins.fanqie)],
  }

  /** The path of an address of the site. */
  function pathOn(platform: MarketPlatform, address: string): string {
    const url = parseWebAddress(address)
    const isThere = url && domains[platform].some((domain) => `.${url.host}`.endsWith(`.${domain}`))
    return isThere ? url.pathname : ''
  }

  const isMarketRankUrl = (address: string) =>
    /^\/rank\//i.test(pathOn('qidian', address)) || /^\/rank(?:\/|$)/i.test(pathOn('fanqie', address))
  const isMarketNovelUrl = (address: string) =>
    QIDIAN_BOOK_PATH.test(pathOn('qidian', address)) || FANQIE_BOOK_PATH.test(pathOn('fanqie', address))
  const qidianBookUrl = (bookId: string) => `${origins.qidian}/book/${bookId}/`

  return {
    origins,
    isMarketRankUrl,
    isMarketNovelUrl,
    isOnSite: (platform: MarketPlatform, address: string) => pathOn(platform, address) !== '',

    /** The address decides; the value counts only when it names neither site. */
    resolveMarketPlatform(value: unknown, address: string): MarketPlatform {
      if (pathOn('fanqie', address)) return 'fanqie'
      if (pathOn('qidian', address)) return 'qidian'
      return trimmedText(value) === 'fanqie' ? 'fanqie' : 'qidian'
    },

    qidianBookUrl,
    fanqieBookUrl: (bookId: string) => fanqieBookUrl(bookId, origins.fanqie),
    /** The stored address when it is a book's page, else the page that the book's number gives. */
    canonicalNovelUrl(platform: string, bookId: string, sourceUrl: string): string {
      const id = bookId.trim()
      if (isMarketNovelUrl(sourceUrl) || !id) return sourceUrl
      return platform === 'fanqie' ? fanqieBookUrl(id, origins.fanqie) : qidianBookUrl(id)
    },
  }
}

function requiredText(value: unknown, message: string): string {
  const text = scalarText(value)
  if (!text) throw new Error(message)
  return text
}

export const normalizeProjectId = (value: unknown) => requiredText(value, '缺少项目 ID')

const withScheme = (address: string) => (/^[a-z][a-z\d+.-]*:\/\//i.test(address) ? address : `https://${address}`)

export function readRankUrl(sites: MarketSites, value: unknown): string {
  const address = requiredText(value, '缺少榜单链接')
  if (!sites.isMarketRankUrl(address)) throw new Error('请提供起点或番茄的榜单链接')
  return withScheme(address)
}

export function readNovelUrl(sites: MarketSites, value: unknown): string {
  const address = requiredText(value, '缺少小说链接')
  if (!sites.isMarketNovelUrl(address)) throw new Error('请提供起点或番茄的小说主页链接')
  return withScheme(address)
}

export function readNovelId(value: unknown): number {
  const id = Number(value)
  if (!Number.isFinite(id) || id <= 0) throw new Error('缺少市场书籍 ID')
  return id
}
