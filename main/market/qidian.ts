import type { MarketNovelCandidate } from '@shared/market/types'
import {
  bookIdOf,
  emptyCandidate,
  type MarketSiteFetcher,
  NO_CHAPTER_TEXT,
  numberedEntries,
  readRankedBooks,
  standInTitle,
} from './fetcher'
import { compactText, firstText, metaContent, parseWordCount, resolvePageUrl, tagList, textBefore } from './page-text'
import type { MarketSites } from './sites'
import { both, contents, firstContent, named, openingTags, type Page, readPage, withClass } from './tags'
import type { PageTransports } from './transports'

const BOOK = /\/(?:book|info)\/(\d+)/
const CHAPTER = /\/(?:chapter|read)\//
const TEXT_AREAS = ['read-content', 'chapter-content', 'text-wrap', 'read-area']
/** Lines of the page around the text. */
const PAGE_FURNITURE = /起点中文网|手机阅读|加入书架|推荐票|月票/
/** Where the text cannot be told from the rest of the page: menus are short. In the text itself so are the best lines. */
const MIN_LENGTH_ON_PAGE = 7

/** The unit stands behind the number's element, so the text that follows is read along. */
function readWordCount({ source, tags }: Page): number {
  const counter = tags.findIndex(withClass('count'))
  const number =
    counter < 0 ? undefined : tags.slice(counter + 1).find(({ name, isClosing }) => name === 'em' && !isClosing)
  const text = number ? compactText(source.slice(number.end, number.end + 200)) : source
  const pattern = number ? /\d[\d.,]*\s*万?/ : /(?<![\d.])[\d.]+\s*万字/
  return parseWordCount(pattern.exec(text)?.[0] ?? '')
}

function readCover(page: Page, base: string): string {
  const addresses = openingTags(page, named('img')).flatMap(({ attributes }) => [
    attributes.src,
    attributes['data-src'],
  ])
  const cover = metaContent(page, 'property', 'og:image') || addresses.find((address) => address?.includes('bookcover'))
  return resolvePageUrl(cover ?? '', base)
}

export function createQidianFetcher(transports: PageTransports, sites: MarketSites): MarketSiteFetcher {
  const { fetchText, fetchRenderedHtml, signal } = transports
  const { qidian, qidianMobile } = sites.origins

  const placeholder = (url: string) => emptyCandidate({ platform: 'qidian', bookId: bookIdOf(url, BOOK), url })

  async function fetchMetadata(address: string): Promise<MarketNovelCandidate> {
    const bookId = bookIdOf(address, BOOK)
    const url = sites.bookUrl('qidian', bookId)
    const page = readPage(
      await fetchRenderedHtml(url).catch(() => {
        signal.throwIfAborted()
        return fetchText(`${qidianMobile}/book/${bookId}`, true)
      }),
    )
    const description = firstText(
      firstContent(page, ({ attributes }) => attributes.id === 'book-intro-detail', 'p'),
      firstContent(page, withClass('book-intro'), 'p'),
      metaContent(page, 'name', 'description'),
    )
    const labels = contents(page, [withClass('book-attribute', 'all-label', 'intro-honor-label'), named('a')], 'a')
    return {
      platform: 'qidian',
      bookId,
      url,
      title:
        firstText(
          firstContent(page, named('h1'), 'h1'),
          textBefore(firstContent(page, named('title'), 'title'), /[_-]|起点/),
        ) || standInTitle({ platform: 'qidian', bookId }),
      author: compactText(firstContent(page, [withClass('writer'), named('a')], 'a') ?? ''),
      tags: tagList([...labels].map(({ html }) => compactText(html))),
      wordCount: readWordCount(page),
      coverUrl: readCover(page, url),
      description,
    }
  }

  return {
    fetchMetadata,

    async fetchRankList(url, limit) {
      const page = readPage(await fetchRenderedHtml(url))
      const lastLink = page.tags.findLast(({ name, isClosing }) => isClosing && name === 'a')?.start ?? 0
      const links = page.tags.flatMap(({ start, attributes: { href = '' } }) => {
        const target = start < lastLink && BOOK.test(href) ? resolvePageUrl(href, qidian) : ''
        return BOOK.test(target) ? sites.bookUrl('qidian', bookIdOf(target, BOOK)) : []
      })
      return readRankedBooks({ links, limit, signal, fetchMetadata, placeholder })
    },

    async fetchChapterList(address) {
      const catalogue = `${qidianMobile}/book/${bookIdOf(address, BOOK)}/catalog`
      const page = readPage(await fetchRenderedHtml(catalogue, true))
      const isChapter = both(named('a'), ({ attributes }) => CHAPTER.test(attributes.href ?? ''))
      const links = [...contents(page, isChapter, 'a')].map(({ tag, html }) => ({
        title: compactText(html),
        url: resolvePageUrl(tag.attributes.href ?? '', qidianMobile),
      }))
      return numberedEntries(links.filter(({ title, url }) => title && sites.isOnSite('qidian', url)))
    },

    async downloadChapter(entry) {
      const url = entry.url.replace(new URL(qidianMobile).host, new URL(qidian).host)
      const page = readPage(await fetchRenderedHtml(url))
      const title = firstText(
        firstContent(page, withClass('j_chapterName')),
        firstContent(page, withClass('chapter-name')),
        firstContent(page, named('h1'), 'h1'),
      )
      const area =
        firstContent(page, both(named('main'), withClass('content')), 'main') ||
        firstContent(page, both(named('div'), withClass(...TEXT_AREAS)), 'div')
      const minLength = area ? 1 : MIN_LENGTH_ON_PAGE
      const content = [...contents(readPage(area || page.source), named('p'), 'p')]
        .map(({ html }) => compactText(html))
        .filter((text) => text.length >= minLength && !PAGE_FURNITURE.test(text))
        .join('\n')
      if (!content) throw new Error(NO_CHAPTER_TEXT)
      return { ...entry, title: title || entry.title, url, content }
    },
  }
}
