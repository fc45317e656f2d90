// What the fetchers make of the pages of the two sites.
import { MARKET_ORIGINS } from '@shared/market/sites'
import { describe, expect, test } from 'vitest'
import { createFanqieFetcher, decryptFanqieText, parseFanqieRankQuery } from './fanqie'
import { extractInitialState, findJsonObjectEnd } from './page-state'
import { compactText, decodeHtml, parseWordCount, stripTags } from './page-text'
import { createQidianFetcher } from './qidian'
import { createMarketSites } from './sites'
import { contents, named, readPage } from './tags'

const sites = createMarketSites(MARKET_ORIGINS)
const { qidian, qidianMobile, fanqie } = MARKET_ORIGINS

/** Fetchers over the given pages, by address; any other page fails. */
function over(pages: Record<string, string>) {
  const read = async (address: string) => pages[address] ?? expect.fail(address)
  const transports = {
    signal: new AbortController().signal,
    fetchText: read,
    fetchJson: async (address: string) => JSON.parse(await read(address)),
    fetchRenderedHtml: read,
  }
  return { qidian: createQidianFetcher(transports, sites), fanqie: createFanqieFetcher(transports, sites) }
}

test('text is read from broken and hostile pages', () => {
  expect(decodeHtml('&amp;lt;&#x4E2D;&#20013;&#99999999;')).toBe('<中中&#99999999;')
  expect(stripTags('<p>一&nbsp; 二<br/>三</p><script>x</script><!-- y -->\n\n\n四 1 < 2 <STYLE>z')).toBe(
    '一 二\n三\n\n四 1 < 2',
  )
  expect(compactText('<b title="a>b">甲</b>\n 乙')).toBe('甲 乙')
  expect(['1.5万字', '980字', '约3万', '', '1,234字'].map(parseWordCount)).toEqual([15_000, 980, 30_000, 0, 1234])
  const broken = ['<a ', '<a href="', '<p>', '<!--', '<script>', '&#', '<a class=x'].map((part) => part.repeat(200_000))
  // A page that is read more than once takes minutes here.
  for (const html of broken) expect([...contents(readPage(html), named('p'), 'p')]).toEqual([])
})

test('the state of a page ends with its own brace', () => {
  const state = '{"a":"}\\"{","b":{"c":[1]}}'
  expect(extractInitialState(`<script>window.__INITIAL_STATE__ = ${state};(function(){})()`)).toEqual(JSON.parse(state))
  expect(extractInitialState('window.__INITIAL_STATE__={"a":undefined}')).toBeNull()
  expect([' {"a":{}} x', '[1]', '{"a"'].map(findJsonObjectEnd)).toEqual([9, -1, -1])
})

describe('the first site', () => {
  const bookPage = `${qidian}/book/12/`

  test('a book by its page, and by its mobile page', async () => {
    const page = `<title>别的_起点</title><h1 id="x"> 夜渡 </h1>
      <a class="writer"><i></i><a href="/a">沈舟</a></a>
      <p id="book-intro-detail">一盏灯。<br>二更天。</p><div class="count"><em>123.45</em><cite>万字</cite></div>
      <p class="book-attribute"><a>仙侠</a><a>不取</a></p><p class="all-label"><a>热血</a></p><p class="all-label"><a>仙侠</a></p>
      <img src="//x.test/a.png"><img data-src="//x.test/bookcover/12">`
    const book = {
      platform: 'qidian',
      bookId: '12',
      url: bookPage,
      title: '夜渡',
      author: '沈舟',
      tags: ['仙侠', '热血'],
      wordCount: 1_234_500,
      coverUrl: 'https://x.test/bookcover/12',
      description: '一盏灯。 二更天。',
    }
    expect(await over({ [bookPage]: page }).qidian.fetchMetadata(`${qidian}/info/12`)).toEqual(book)
    const mobile = '<title>夜渡 - 沈舟</title><meta name="description" content="一盏灯"><p>共 3.2 万字</p>'
    expect(await over({ [`${qidianMobile}/book/12`]: mobile }).qidian.fetchMetadata(bookPage)).toMatchObject({
      title: '夜渡',
      description: '一盏灯',
      wordCount: 32_000,
      coverUrl: '',
    })
    expect(
      await over({ [bookPage]: '<h1><i></i></h1><title>夜渡</title>' }).qidian.fetchMetadata(bookPage),
    ).toMatchObject({
      title: '起点书籍 12',
    })
  })

  test('a catalogue keeps to the site, and a chapter to its text', async () => {
    const catalogue = `<a href="/chapter/12/1/">第一章</a><a href="/chapter/12/1/">第一章</a><a href="/chapter/12/9/"><i></i></a>
      <a href="javascript:go('/chapter/')">广告</a><a href="https://evil.test/read/1">广告</a><a href='/read/12/2'>第二章</a>`
    const chapter = `<p>本站导航在正文之外。</p><h1>第一章 灯</h1><div class="read-area">
      <p>灯在水上亮了三次。</p><p>他没动。</p><p>喜欢本书请投月票支持。</p><p>第四次，它没有亮。</p></div>`
    const { qidian: fetcher } = over({
      [`${qidianMobile}/book/12/catalog`]: catalogue,
      [`${qidian}/chapter/12/1/`]: chapter,
      [`${qidian}/read/12/2`]: '<p>上一章</p><p>求月票，求收藏。</p>',
    })
    const [first, second, ...more] = await fetcher.fetchChapterList(bookPage)
    expect([second, more]).toEqual([{ index: 2, title: '第二章', url: `${qidianMobile}/read/12/2` }, []])
    expect(await fetcher.downloadChapter(first!)).toEqual({
      index: 1,
      title: '第一章 灯',
      url: `${qidian}/chapter/12/1/`,
      content: '灯在水上亮了三次。\n他没动。\n第四次，它没有亮。',
    })
    await expect(fetcher.downloadChapter(second!)).rejects.toThrow('未解析到章节正文')
  })
})

describe('the second site', () => {
  const withState = (state: object) => `<script>window.__INITIAL_STATE__=${JSON.stringify(state)};</script>`

  test('lists are named by query or path', () => {
    const category = { gender: '1', rankMold: '2', category_id: '35' }
    for (const path of ['/rank/1_2_35', '/rank?gender=&category_id=35']) {
      expect(parseFanqieRankQuery(fanqie + path)).toEqual(category)
    }
    expect(parseFanqieRankQuery(`${fanqie}/rank/2_2_35`)).toBeUndefined()
  })

  test('a book and its chapters, by state or by page', async () => {
    const page = { book_name: '潮信', author: '阿湛', tags: ['都市', ''], categoryName: '都市', word_count: 98_765.4 }
    const pages = {
      [`${fanqie}/page/7`]: withState({ page: { ...page, itemIds: ['71', 72, ''] } }),
      [`${fanqie}/page/8`]: `<title>退潮小说_在线阅读</title><meta name="description" content="番茄小说提供退潮。他回来了。">
        <a href="/reader/81">序</a><a href="/reader/82"></a><a href="/reader/81">序</a>`,
      [`${fanqie}/reader/71`]: withState({
        reader: { chapterData: { content: '&lt;p&gt;潮水退了。&lt;/p&gt;<p>嗯。</p>' } },
      }),
    }
    const { fanqie: fetcher } = over(pages)
    expect(await fetcher.fetchMetadata(`${fanqie}/page/7`)).toMatchObject({
      title: '潮信',
      tags: ['都市'],
      wordCount: 98_765,
    })
    expect(await fetcher.fetchMetadata(`${fanqie}/page/8`)).toMatchObject({
      title: '退潮',
      description: '退潮。他回来了。',
    })
    const [first, ...others] = await fetcher.fetchChapterList(`${fanqie}/page/7`)
    expect(others).toEqual([{ index: 2, title: '第2章', url: `${fanqie}/reader/72` }])
    expect(await fetcher.downloadChapter(first!)).toMatchObject({ title: '第1章', content: '潮水退了。\n嗯。' })
    expect((await fetcher.fetchChapterList(`${fanqie}/page/8`)).map(({ title }) => title)).toEqual(['序', '第2章'])
  })

  test('a glyph that the table lacks stays as it is', () => {
    expect(decryptFanqieText('一\uE3E8𠮷')).toBe('一\uE3E8𠮷')
  })
})

test('an address is judged by host and path, not by what it quotes', () => {
  const ranks = [
    'https://www.qidian.com/rank/hot/',
    'WWW.QIDIAN.COM/rank/',
    'https://fanqienovel.com/rank?x=1',
    'fanqienovel.com/rank/1_2_35',
  ]
  const books = [
    'https://book.qidian.com/info/1',
    'm.qidian.com/book/1/',
    'https://fanqienovel.com/page/1?a',
    'fanqienovel.com/reader/2',
  ]
  const neither = [
    'https://evil.example/?qidian.com/rank/',
    'https://evil.example/qidian.com/book/1',
    'https://notqidian.com/rank/',
    'https://qidian.com.evil.example/book/1',
    'file:///qidian.com/rank/',
    'https://fanqienovel.com/ranking',
    'https://www.qidian.com/book/x',
  ]
  const all = [...ranks, ...books, ...neither]
  expect(all.filter(sites.isMarketRankUrl)).toEqual(ranks)
  expect(all.filter(sites.isMarketNovelUrl)).toEqual(books)
  expect(sites.resolveMarketPlatform('qidian', 'https://fanqienovel.com/x')).toBe('fanqie')
  expect(sites.resolveMarketPlatform(' fanqie ', neither[0]!)).toBe('fanqie')
  expect(sites.canonicalNovelUrl('qidian', ' 9 ', neither[1]!)).toBe(`${qidian}/book/9/`)
  expect(sites.canonicalNovelUrl('fanqie', '9', books[0]!)).toBe(books[0])
})
