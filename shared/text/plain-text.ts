// Plain text of editor HTML. It runs on whole books, so every step is linear, also on broken markup.

const ENTITY_MAP: Record<string, string> = {
  '&nbsp;': ' ',
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&#39;': "'",
}
const ENTITY = /&(?:nbsp|amp|lt|gt|quot|#39);/g
const TAG_START = /<\/?[a-z]/i
const LINE_END_TAG = /^<(?:br\s*\/?|\/(?:p|div|h[1-6]|blockquote|li))>$/i
const CELL_SPACE_TAG = /^<(?:br\s*(?:\/\s*)?|\/p|\/div)>$/i

/** Blanks, and the marks of lists and tables, which only the text of a whole body has. */
export const LAYOUT = /[\s|\\-]/g
export const LAYOUT_AND_PUNCTUATION = /[\s\p{P}\p{S}]/gu

/** Whether a stored body is editor HTML. Never ask this of a text that is known to be plain. */
export function isRichTextDocument(text: string): boolean {
  const start = text.search(TAG_START)
  return start >= 0 && text.includes('>', start)
}

/** Decodes the six references that the editor writes, once; all others stay as written. */
export function decodeEntities(text: string): string {
  return text.includes('&') ? text.replace(ENTITY, (entity) => ENTITY_MAP[entity] ?? entity) : text
}

/** Replaces every tag by what `textOf` gives for it. */
export function replaceTags(html: string, textOf: (tag: string) => string): string {
  let text = ''
  let position = 0
  for (let open = html.indexOf('<'); open >= 0; open = html.indexOf('<', position)) {
    const close = html.indexOf('>', open)
    if (close < 0) break
    // A stray "<" before a line end is the author's text, not the start of that tag.
    const lastOpen = html.lastIndexOf('<', close)
    const start = lastOpen > open && textOf(html.slice(lastOpen, close + 1)) ? lastOpen : open
    text += html.slice(position, start) + (close === start + 1 ? '<>' : textOf(html.slice(start, close + 1)))
    position = close + 1
  }
  return text + html.slice(position)
}

interface Element {
  start: number
  end: number
  html: string
}

/** The blocks from an opening tag to the nearest closing one. Both patterns carry the `g` flag. */
function findElements(html: string, opening: RegExp, closing: RegExp): Element[] {
  const elements: Element[] = []
  opening.lastIndex = 0
  for (let open = opening.exec(html); open; open = opening.exec(html)) {
    closing.lastIndex = opening.lastIndex
    if (!closing.test(html)) break
    const end = closing.lastIndex
    elements.push({ start: open.index, end, html: html.slice(open.index, end) })
    opening.lastIndex = end
  }
  return elements
}

function cellText(cellHtml: string): string {
  const text = replaceTags(cellHtml, (tag) => (CELL_SPACE_TAG.test(tag) ? ' ' : ''))
  return collapseWhitespace(text).replaceAll('|', '\\|')
}

/** One table element as a Markdown block whose first row is the header. References stay encoded. */
export function renderHtmlTable(tableHtml: string): string {
  const rows = findElements(tableHtml, /<tr\b/gi, /<\/tr>/gi)
    .map((row) => findElements(row.html, /<t[hd]\b/gi, /<\/t[hd]>/gi).map((cell) => cellText(cell.html)))
    .filter((cells) => cells.length > 0)
  if (rows.length === 0) return ''
  const columns = rows.reduce((most, cells) => Math.max(most, cells.length), 0)
  const line = (cells: string[], filler = '') =>
    `| ${Array.from({ length: columns }, (_, index) => cells[index] ?? filler).join(' | ')} |`
  const [header, ...body] = rows.map((cells) => line(cells))
  return `\n${header}\n${line([], '---')}\n${body.join('\n')}\n`
}

export function htmlTablesToMarkdown(html: string): string {
  let result = ''
  let position = 0
  for (const table of findElements(html, /<table\b/gi, /<\/table>/gi)) {
    result += html.slice(position, table.start) + renderHtmlTable(table.html)
    position = table.end
  }
  return result + html.slice(position)
}

/** What a tag leaves behind in plain text. */
export function plainTextOfTag(tag: string): string {
  if (tag === '<p>') return ''
  if (tag === '</p>' || LINE_END_TAG.test(tag)) return '\n'
  return tag.toLowerCase() === '<li>' ? '- ' : ''
}

/** Decodes references and leaves at most one empty line between blocks. */
function finishPlainText(text: string): string {
  return decodeEntities(text)
    .replaceAll('\r', '')
    .replace(/\n{3,}/g, '\n\n')
}

/** Without blank lines at either end. The blanks that open the first paragraph stay, like those of all others. */
export const withoutOuterBlankLines = (text: string): string => text.trimEnd().replace(/^\s*\n/, '')

/** A stored body, which is editor HTML or plain text, as a text of its own. */
export function getManuscriptText(content: unknown): string {
  const body = typeof content === 'string' ? content : ''
  if (!isRichTextDocument(body)) return withoutOuterBlankLines(body)
  return withoutOuterBlankLines(finishPlainText(replaceTags(htmlTablesToMarkdown(body.trim()), plainTextOfTag)))
}

/** The text of a stored body. Host and pages count with this one function. */
export const getPlainTextFromEditorContent = (content: unknown): string => getManuscriptText(content).trim()

export function getChapterCharacterCount(content: unknown): number {
  return getPlainTextFromEditorContent(content).length
}

/** A text may have been cut within an emoji or a rare character, of which half is no text to most programs. */
export const withWholeCharacters = (text: string): string => text.replace(/\p{Surrogate}/gu, '\ufffd')

export function collapseWhitespace(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

/** What a text says itself, without the words that it quotes. */
export function withoutQuotations(text: string): string {
  return text.replace(/“[^“”\n]*”|"[^"\n]*"|「[^「」\n]*」|『[^『』\n]*』/g, '“”')
}

export function withoutWhitespace(text: string): string {
  return text.replace(/\s+/g, '')
}

/** The body on one line, for cards and lists. */
export function getChapterPreviewText(content: unknown, fallback = ''): string {
  return collapseWhitespace(getPlainTextFromEditorContent(content)) || fallback
}
