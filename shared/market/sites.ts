import { MARKET_PLATFORM_NAMES, type MarketPlatform } from './types'

/** Where the novel sites are. A setting of the host can put others in their place. */
export const MARKET_ORIGINS = {
  qidian: 'https://www.qidian.com',
  qidianMobile: 'https://m.qidian.com',
  fanqie: 'https://fanqienovel.com',
}

export type MarketOrigins = typeof MARKET_ORIGINS

interface MarketSite {
  origins: readonly (keyof MarketOrigins)[]
  rankPath: RegExp
  bookPath: RegExp
  bookUrl(bookId: string, origins: MarketOrigins): string
}

/** What host and pages know of each site. */
export const MARKET_SITES: Record<MarketPlatform, MarketSite> = {
  qidian: {
    origins: ['qidian', 'qidianMobile'],
    rankPath: /^\/rank(?:\/|$)/i,
    bookPath: /^\/(?:book|info)\/\d/i,
    bookUrl: (bookId, { qidian }) => `${qidian}/book/${bookId}/`,
  },
  fanqie: {
    origins: ['fanqie'],
    rankPath: /^\/rank(?:\/|$)/i,
    bookPath: /^\/(?:page|reader)\/\d/i,
    bookUrl: (bookId, { fanqie }) => `${fanqie}/page/${bookId}`,
  },
}

/** For sentences: 起点或番茄. */
export const ANY_MARKET_SITE = new Intl.ListFormat('zh-CN', { type: 'disjunction' }).format(
  Object.values(MARKET_PLATFORM_NAMES),
)

/** An address as an author pastes it, perhaps without its scheme. Nothing when it is none of the web. */
export function parseWebAddress(text: string): URL | undefined {
  const trimmed = text.trim()
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(trimmed) ? trimmed : `https://${trimmed}`
  const url = URL.canParse(address) ? new URL(address) : undefined
  return url && /^https?:$/.test(url.protocol) ? url : undefined
}

/** Whether an address has the form of a book's page. Whether its site is known, the host decides. */
export function looksLikeBookAddress(text: string): boolean {
  const path = parseWebAddress(text)?.pathname ?? ''
  return Object.values(MARKET_SITES).some(({ bookPath }) => bookPath.test(path))
}
