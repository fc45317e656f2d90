import { collapseWhitespace } from './plain-text'
import { toSimplified } from './script'

/** Lower case that moves no position: a letter whose small form is longer (İ) stays as it is. */
export function foldCase(text: string): string {
  return text.replace(/\p{Changes_When_Lowercased}/gu, (letter) => {
    const small = letter.toLowerCase()
    return small.length === letter.length ? small : letter
  })
}

const NAME_DOTS = /[•・‧∙⋅]/g

/** As names are compared, in lists and in running text. */
export function normalizeSearchValue(text: string): string {
  return toSimplified(collapseWhitespace(text.normalize('NFKC')).replace(NAME_DOTS, '·').toLowerCase())
}

const WIDE_OR_QUOTE = /[\uFF01-\uFF5E\u3000“”„‟「」『』‘’‚‛]/g

/**
 * As search boxes compare texts: neither the script nor the width of a character nor the kind of a quotation mark tells
 * them apart. It moves no position, either.
 */
export function searchForm(text: string): string {
  const narrow = text.replace(WIDE_OR_QUOTE, (sign) => {
    if (sign >= '\uFF01') return String.fromCharCode(sign.charCodeAt(0) - 0xfee0)
    if (sign === '\u3000') return ' '
    return '‘’‚‛'.includes(sign) ? "'" : '"'
  })
  return foldCase(toSimplified(narrow))
}

/**
 * What was typed into a search box, as the two functions below take it. A passage that is pasted there has blanks in place
 * of its line breaks and indents.
 */
export const normalizeQuery = (typed: string) => searchForm(collapseWhitespace(typed))

/** The empty query matches everything. */
export function matchesQuery(query: string, ...texts: string[]): boolean {
  return !query || searchForm(collapseWhitespace(texts.join(' '))).includes(query)
}

/** A piece of the text that begins shortly before the hit, which may lie deep in a chapter. */
export function excerptAround(text: string, query: string, length = 200, lead = 20): string {
  const start = Math.max(0, searchForm(text).indexOf(query) - lead)
  return (start > 0 ? '…' : '') + text.slice(start, start + length) + (start + length < text.length ? '…' : '')
}

/** The text as a pattern that finds it. */
export const escapeRegExp = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

/** Pattern source of any of these, the longest first: 福记面馆 is no 面馆. */
export const anyOf = (texts: Iterable<string>): string =>
  [...texts]
    .sort((a, b) => b.length - a.length)
    .map(escapeRegExp)
    .join('|')
