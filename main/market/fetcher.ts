import {
  MARKET_PLATFORM_NAMES,
  type MarketChapterContent,
  type MarketChapterEntry,
  type MarketNovelCandidate,
} from '@shared/market/types'
import { uniqueBy } from '@shared/values'

/** What the scan asks of either site. Every call reads the site afresh. */
export interface MarketSiteFetcher {
  /** The books of a rank page, ranked from 1. */
  fetchRankList(url: string, limit?: number): Promise<MarketNovelCandidate[]>
  /** `url` is any address of the book that carries its number. */
  fetchMetadata(url: string): Promise<MarketNovelCandidate>
  /** In the order of the book; may be empty. */
  fetchChapterList(url: string): Promise<MarketChapterEntry[]>
  downloadChapter(entry: MarketChapterEntry): Promise<MarketChapterContent>
}

export const NO_CHAPTER_TEXT = '未解析到章节正文'

/** The number in a book's address, else its last segment. */
export function bookIdOf(address: string, path: RegExp): string {
  return path.exec(address)?.[1] ?? address.split('/').findLast(Boolean) ?? address
}

export function numberedEntries(links: Omit<MarketChapterEntry, 'index'>[]): MarketChapterEntry[] {
  return uniqueBy(links, ({ url }) => url).map((link, position) => ({ index: position + 1, ...link }))
}

interface RankedBooks extends Pick<MarketSiteFetcher, 'fetchMetadata'> {
  /** Canonical pages, in the order of the list. */
  links: string[]
  limit?: number
  signal: AbortSignal
  /** For a book whose page cannot be read: it must not fail the list. */
  placeholder(url: string): MarketNovelCandidate
}

export async function readRankedBooks(options: RankedBooks): Promise<MarketNovelCandidate[]> {
  const { links, limit, signal, fetchMetadata, placeholder } = options
  const books: MarketNovelCandidate[] = []
  for (const url of [...new Set(links)].slice(0, limit)) {
    const book = await fetchMetadata(url).catch(() => placeholder(url))
    signal.throwIfAborted()
    books.push({ ...book, rank: books.length + 1 })
  }
  return books
}

/** The title of a book whose page gave none. */
export const standInTitle = ({ platform, bookId }: Pick<MarketNovelCandidate, 'platform' | 'bookId'>) =>
  `${MARKET_PLATFORM_NAMES[platform]}书籍 ${bookId}`

export function emptyCandidate(
  identity: Pick<MarketNovelCandidate, 'platform' | 'bookId' | 'url'>,
): MarketNovelCandidate {
  const title = standInTitle(identity)
  return { ...identity, title, author: '', tags: [], wordCount: 0, coverUrl: '', description: '' }
}
