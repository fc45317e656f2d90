// For the sites whose lists are read from the page's text, and paired with its links afterwards.

/** @typedef {{ bookId: string, title: string, url: string }} BookLink */

/**
 * Trimmed, without the empty ones.
 * @param {string} text
 */
function linesOf(text) {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
}

/**
 * One entry per book, in page order, named by the longest title among its links.
 * @param {import('./page').Link[]} links
 * @param {{ idPattern: RegExp, titleOf(text: string): string, urlOf(bookId: string): string }} site
 */
function groupBookLinks(links, { idPattern, titleOf, urlOf }) {
  /** @type {Map<string, BookLink>} */
  const books = new Map()
  for (const { href, text } of links) {
    const bookId = idPattern.exec(href)?.[1]
    if (!bookId) continue
    const book = books.get(bookId) ?? { bookId, title: '', url: urlOf(bookId) }
    const title = titleOf(text)
    books.set(bookId, title.length > book.title.length ? { ...book, title } : book)
  }
  return [...books.values()]
}

/** @param {BookLink[]} links @param {string} title */
function urlOfTitle(links, title) {
  const wanted = title.replace(/\s/g, '')
  return links.find((link) => link.title.replace(/\s/g, '') === wanted)?.url
}

module.exports = { linesOf, groupBookLinks, urlOfTitle }
