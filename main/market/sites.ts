import { secureServiceUrl } from '@shared/cloud/service-url'
import {
  ANY_MARKET_SITE,
  MARKET_ORIGINS,
  MARKET_SITES,
  type MarketOrigins,
  parseWebAddress,
} from '@shared/market/sites'
import { MARKET_PLATFORMS, type MarketPlatform } from '@shared/market/types'
import { choice, isRecord, parseJson, scalarText, trimmedText } from '@shared/values'

/** The sites that the setting names, in place of the real ones. */
export function readMarketOrigins(env: NodeJS.ProcessEnv): MarketOrigins {
  const setting = trimmedText(env.PLOTVANE_MARKET_SITES)
  const named = parseJson(setting || '{}')
  if (!isRecord(named)) throw new Error('PLOTVANE_MARKET_SITES 不是 JSON 对象，请参阅 docs/settings.md')
  const originOf = (site: keyof MarketOrigins) =>
    new URL(secureServiceUrl(trimmedText(named[site]) || MARKET_ORIGINS[site], '小说站点')).origin
  return { qidian: originOf('qidian'), qidianMobile: originOf('qidianMobile'), fanqie: originOf('fanqie') }
}

export type MarketSites = ReturnType<typeof createMarketSites>

/** Tells the addresses of the sites apart. An address is judged by its host and path, never by the texts in it. */
export function createMarketSites(origins: MarketOrigins) {
  const domainOf = (origin: string) => new URL(origin).host.replace(/^(?:www|m)\./, '')

  function isOnSite(platform: MarketPlatform, address: string): boolean {
    const url = parseWebAddress(address)
    return (
      !!url && MARKET_SITES[platform].origins.some((origin) => `.${url.host}`.endsWith(`.${domainOf(origins[origin])}`))
    )
  }

  const platformAt = (address: string) => MARKET_PLATFORMS.find((platform) => isOnSite(platform, address))

  function isPageOf(kind: 'rankPath' | 'bookPath', address: string): boolean {
    const platform = platformAt(address)
    return !!platform && MARKET_SITES[platform][kind].test(parseWebAddress(address)?.pathname ?? '')
  }

  const isMarketNovelUrl = (address: string) => isPageOf('bookPath', address)
  const platformOf = (value: unknown) => choice(trimmedText(value), MARKET_PLATFORMS, 'qidian')
  const bookUrl = (platform: MarketPlatform, bookId: string) => MARKET_SITES[platform].bookUrl(bookId, origins)

  return {
    origins,
    isMarketRankUrl: (address: string) => isPageOf('rankPath', address),
    isMarketNovelUrl,
    isOnSite,

    /** The address decides; the value counts only when it names none of the sites. */
    resolveMarketPlatform: (value: unknown, address: string): MarketPlatform =>
      platformAt(address) ?? platformOf(value),

    bookUrl,
    /** The stored address when it is a book's page, else the page that the book's number gives. */
    canonicalNovelUrl(platform: string, bookId: string, sourceUrl: string): string {
      const id = bookId.trim()
      return isMarketNovelUrl(sourceUrl) || !id ? sourceUrl : bookUrl(platformOf(platform), id)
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
  if (!sites.isMarketRankUrl(address)) throw new Error(`请提供${ANY_MARKET_SITE}的榜单链接`)
  return withScheme(address)
}

export function readNovelUrl(sites: MarketSites, value: unknown): string {
  const address = requiredText(value, '缺少小说链接')
  if (!sites.isMarketNovelUrl(address)) throw new Error(`请提供${ANY_MARKET_SITE}的小说主页链接`)
  return withScheme(address)
}

export function readNovelId(value: unknown): number {
  const id = Number(value)
  if (!Number.isFinite(id) || id <= 0) throw new Error('缺少市场书籍 ID')
  return id
}
