/** Where the two novel sites are. A setting of the host can put others in their place. */
export const MARKET_ORIGINS = {
  qidian: 'https://www.qidian.com',
  qidianMobile: 'https://m.qidian.com',
  fanqie: 'https://fanqienovel.com',
}

export type MarketOrigins = typeof MARKET_ORIGINS

export const QIDIAN_BOOK_PATH = /^\/(?:book|info)\/\d/i
export const FANQIE_BOOK_PATH = /^\/(?:page|reader)\/\d/i

export const fanqieBookUrl = (bookId: string, origin = MARKET_ORIGINS.fanqie) => `${origin}/page/${bookId}`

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
  return QIDIAN_BOOK_PATH.test(path) || FANQIE_BOOK_PATH.test(path)
}
