// How the text of the two sites' pages is read.
import { uniqueTrimmedList } from '@shared/values'
import { named, openingTags, type Page, RAW_TEXT, readTags } from './tags'

const MAX_TAGS = 12

const NAMED_ENTITIES: [string, string][] = [
  ['&nbsp;', ' '],
  ['&amp;', '&'],
  ['&lt;', '<'],
  ['&gt;', '>'],
  ['&quot;', '"'],
  ['&#39;', "'"],
]

const characterOf = (entity: string, code: number) => (code <= 0x10ffff ? String.fromCodePoint(code) : entity)

export function decodeHtml(text: string): string {
  return NAMED_ENTITIES.reduce((decoded, [entity, character]) => decoded.replaceAll(entity, character), text)
    .replace(/&#x([\da-f]+);/gi, (entity, digits: string) => characterOf(entity, Number.parseInt(digits, 16)))
    .replace(/&#(\d+);/g, (entity, digits: string) => characterOf(entity, Number(digits)))
}

/** The text with its paragraphs. Escaped tags count as tags. */
export function stripTags(html: string): string {
  const decoded = decodeHtml(html)
  let text = ''
  let from = 0
  let isRaw = false
  for (const { name, isClosing, start, end } of readTags(decoded)) {
    if (!isRaw) text += decoded.slice(from, start)
    if (name === 'br' || (name === 'p' && isClosing)) text += '\n'
    isRaw = !isClosing && RAW_TEXT.test(name)
    from = end
  }
  if (!isRaw) text += decoded.slice(from)
  return text
    .replace(/[ \t\f\v]+/g, ' ')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

export const compactText = (html: string) => stripTags(html).replace(/\s+/g, ' ').trim()

/** The first piece that is not empty decides, also when it holds nothing but tags. */
export const firstText = (...pieces: (string | undefined)[]) => compactText(pieces.find(Boolean) ?? '')

/** What stands before the first of the marks. */
export function textBefore(text: string | undefined, marks: RegExp): string | undefined {
  const end = text?.search(marks) ?? -1
  return end < 0 ? text : text?.slice(0, end)
}

export function metaContent(page: Page, attribute: 'name' | 'property', value: string): string {
  const meta = openingTags(page, named('meta')).find(
    ({ attributes }) => attributes[attribute] === value && attributes.content,
  )
  return compactText(meta?.attributes.content ?? '')
}

export function parseWordCount(text: string): number {
  const number = Number(/[\d.]+/.exec(text.replace(/[,字]/g, ''))?.[0] ?? 0)
  return Number.isFinite(number) ? Math.round(number * (text.includes('万') ? 10_000 : 1)) : 0
}

export const tagList = (texts: readonly string[]) => uniqueTrimmedList(texts, { maxItems: MAX_TAGS })

/** An address in a page, made absolute. One that cannot be stays as it is. */
export function resolvePageUrl(href: string, base: string): string {
  if (!href) return ''
  const address = href.startsWith('//') ? `https:${href}` : href
  return URL.canParse(address, base) ? new URL(address, base).href : href
}
