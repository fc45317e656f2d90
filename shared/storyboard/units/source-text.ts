import { fnv1aHex } from '@shared/text/fingerprint'
import { isRichTextDocument } from '@shared/text/plain-text'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { replaceBrTagsInGfmTableBlocks } from '../../markdown/tables'

const MARKUP_REFERENCES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' }

const withLineFeeds = (text: string) => text.replace(/\r\n?/g, '\n')

/** The references that the editor's reader leaves alone. Markup characters stay encoded, so nothing is decoded twice. */
function decodeNumericReferences(html: string): string {
  return html.replace(/&apos;/gi, "'").replace(/&#(\d+|x[\da-f]+);/gi, (reference, digits: string) => {
    const code = Number(`0${digits}`)
    if (code < 1 || code > 0x10ffff || (code >= 0xd800 && code <= 0xdfff)) return reference
    const character = String.fromCodePoint(code)
    return MARKUP_REFERENCES[character] ?? character
  })
}

/** A stored split document, Markdown or editor HTML, as Markdown with line feeds. */
export function normalizeScriptSplitProductionText(content: string): string {
  // Tables first: a <br> in a cell would make the Markdown pass for HTML and break its row in two.
  const text = replaceBrTagsInGfmTableBlocks(withLineFeeds(content)).trim()
  if (!isRichTextDocument(text)) return text
  const lines = getScriptSplitTextFromEditorContent(decodeNumericReferences(text)).split('\n')
  return lines
    .map((line) => line.trimEnd())
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
}

/** Sixteen hexadecimal digits from two 32-bit lanes. */
export function hashProductionUnitSource(source: string): string {
  const text = withLineFeeds(source.normalize('NFC')).trim()
  let lane = 0x9e3779b9
  for (let index = 0; index < text.length; index++)
    lane = Math.imul(lane ^ (text.charCodeAt(index) + index), 0x85ebca6b)
  return fnv1aHex(text) + (lane >>> 0).toString(16).padStart(8, '0')
}
