import { elements, withoutSpans } from '@shared/text/spans'

const NAMED_REFERENCES: Record<string, string> = { nbsp: ' ', amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
const REFERENCE = /&(?:(nbsp|amp|lt|gt|quot|apos)|#(\d+)|#x([\da-f]+));/gi
const LAST_CODE_POINT = 0x10ffff

/** One pass, so the ampersand of `&amp;` starts no further reference. Unknown names stay as written. */
export function decodeXmlReferences(text: string): string {
  return text.replace(REFERENCE, (reference, name?: string, decimal?: string, hexadecimal?: string) => {
    if (name) return NAMED_REFERENCES[name.toLowerCase()] ?? reference
    const codePoint = decimal ? Number(decimal) : Number.parseInt(hexadecimal ?? '', 16)
    return codePoint > LAST_CODE_POINT ? '' : String.fromCodePoint(codePoint)
  })
}

export function htmlToText(html: string): string {
  const text = withoutSpans(html, elements('script|style|svg'))
    .replace(/<[bh]r\b[^<>]*>/gi, '\n')
    .replace(/<\/(?:p|div|section|article|h[1-6]|li|blockquote|title)\s*>/gi, '\n')
    .replace(/<[^<>]*>/g, '')
    .replace(/[ \t]+/g, ' ')
  return decodeXmlReferences(text)
    .replace(/\n[ \t]+/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}
