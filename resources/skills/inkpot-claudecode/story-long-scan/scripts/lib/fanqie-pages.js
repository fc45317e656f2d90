// What is read inside Fanqie's pages. A board shows titles in a scrambled font, so they come from the books' own pages.

/** @typedef {string | number | null | undefined} Figure */
/**
 * @typedef {{
 *   bookId: string,
 *   read_count: Figure,
 *   wordNumber: Figure,
 *   creationStatus: Figure,
 *   lastChapterTitle: Figure,
 *   category: Figure,
 * }} ListBook
 */
/** @typedef {{ title: string, author: string, desc: string, category: string, tags: string, err?: string }} Detail */

/** @param {string} marker Stands in the target of every category of one board. */
function categoriesInPage(marker) {
  /** @type {Map<string, string>} */
  const names = new Map()
  for (const link of document.querySelectorAll('a')) {
    const href = link.getAttribute('href') ?? ''
    const name = link.innerText.trim()
    if (href.includes(marker) && name && !names.has(href)) names.set(href, name)
  }
  return [...names].map(([href, name]) => ({ name, href }))
}

/** @returns {ListBook[]} */
function listBooksInPage() {
  /** @param {unknown} value @param {number} depth @returns {Record<string, Figure>[] | undefined} */
  function search(value, depth) {
    if (!value || typeof value !== 'object' || depth > 6) return undefined
    if (Array.isArray(value) && (value[0]?.bookId || value[0]?.book_id)) return value
    for (const key of Object.keys(value)) {
      try {
        const found = search(Reflect.get(value, key), depth + 1)
        if (found) return found
      } catch {
        // A member that cannot be read is passed over.
      }
    }
    return undefined
  }

  const state = Reflect.get(window, '__INITIAL_STATE__') ?? {}
  const { rank, rankData, page } = state
  const usualPlaces = [rank?.book_list, rank?.bookList, rank?.rankList, rankData?.book_list, page?.book_list]
  /** @type {Record<string, Figure>[]} */
  const items = usualPlaces.find((list) => Array.isArray(list) && list.length) ?? search(state, 0) ?? []
  return items
    .filter((item) => item?.bookId || item?.book_id)
    .map((item) => ({
      bookId: String(item.bookId || item.book_id),
      read_count: item.read_count || item.readCount || item.read || '',
      wordNumber: item.wordNumber || item.word_number || item.wordCount || '',
      creationStatus: item.creationStatus ?? item.creation_status ?? item.status,
      lastChapterTitle: item.lastChapterTitle || item.last_chapter_title || item.lastChapter || '',
      category: item.category || item.categoryName || item.category_name || '',
    }))
}

/** @param {string} html @returns {Detail} */
function parseBookPage(html) {
  /** @param {RegExp[]} patterns */
  const first = (...patterns) => patterns.map((pattern) => pattern.exec(html)?.[1]?.trim()).find(Boolean) ?? ''
  /** @param {string} name */
  const key = (name, length = '+') => new RegExp(`"${name}"\\s*:\\s*"([^"]${length})"`)
  /** @param {string} name */
  const meta = (name) =>
    new RegExp(`<meta[^>]+(?:property|name)=["']${name}["'][^>]+content=(?:"|')((?<=")[^"]*|[^']*)`)

  const desc = first(key('abstract', '{6,}'), meta('description'), meta('og:description'))
  const tags = /[【[]([^】\]]{2,40})[】\]]/.exec(desc)?.[1]?.split(/[+、,/\s]+/) ?? []
  return {
    title: first(
      key('bookName'),
      /<title[^>]*>([^<]*?)(?:完整版|最新章节|在线阅读|[_-]番茄)/,
      meta('og:title'),
      /<title[^>]*>([^|_<]{1,40})/,
    ),
    author: first(key('author'), key('authorName'), meta('og:novel:author')),
    desc,
    category: first(
      /"categoryV2"\s*:\s*"\[(?:[^"\\]|\\.)*?\\"Name\\"\s*:\s*\\"([^"\\]+)/,
      key('category', '{1,20}'),
      meta('og:novel:category'),
    ),
    tags: tags.filter(Boolean).slice(0, 6).join('、'),
  }
}

/**
 * One request after the other, to go easy on the site.
 * @param {string[]} ids
 * @param {typeof parseBookPage} parse
 */
async function detailsInPage(ids, parse) {
  /** @type {Record<string, Detail>} */
  const details = {}
  for (const id of ids) {
    try {
      const response = await fetch(`/page/${encodeURIComponent(id)}`)
      const html = await response.text()
      // An error page has a document title too, and that is no book's name.
      details[id] = parse(response.ok || html.includes('"bookName"') ? html : '')
    } catch (error) {
      details[id] = { ...parse(''), err: String(error) }
    }
  }
  return details
}

module.exports = { categoriesInPage, listBooksInPage, parseBookPage, detailsInPage }
