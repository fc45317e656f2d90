import { hashStoryboardCheckText } from '@shared/storyboard/check-text'
import { EMPTY_EDITOR_HTML, serializePlainTextToHtml } from '@shared/text/editor-html'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { renderMarkdown } from './render'

const STARTS_WITH_BLOCK = /^<(?:p|h[1-6]|table|ul|ol|blockquote|pre|div)\b/i
const RICH_OPENING_TAG = /<(?!p\b|br\b)[a-z]/i
const CODE_FENCE = /^[ \t]{0,3}(?:```|~~~)/m
/** The editor reorders a mark inside a mark, and moves a block that opens a list item out of its list. */
const RESHAPED_BY_EDITOR = /<(strong|em|s)>[^<]*<(?!\/\1>)|<li><(?:h\d|ul|ol|pre|blockquote|table|hr)\b/

/** Without the line breaks between tags, which plain text would count. */
function renderEditorBlocks(markdown: string): string {
  return renderMarkdown(markdown)
    .replace(/(?<=<br>)\n|(?<=>)\n(?=<)/g, '')
    .trim()
}

/** A stored body that may hold Markdown, bare or wrapped in plain paragraphs, as editor HTML. */
export function ensureEditorHtmlFromMarkdown(content: string): string {
  const body = content.trim()
  if (!STARTS_WITH_BLOCK.test(body)) return renderEditorBlocks(body) || EMPTY_EDITOR_HTML
  if (!/^<p\b/i.test(body) || RICH_OPENING_TAG.test(body)) return body
  return renderEditorBlocks(getPlainTextFromEditorContent(body)) || EMPTY_EDITOR_HTML
}

function readsBackAs(html: string, markdown: string): boolean {
  return hashStoryboardCheckText(getScriptSplitTextFromEditorContent(html)) === hashStoryboardCheckText(markdown)
}

/**
 * Check reports are bound to the exact text of a storyboard, so it must read back unchanged.
 * A block that formatting would alter is shown line by line as it was written.
 */
export function serializeStoryboardMarkdownToHtml(markdown: string): string {
  const text = markdown.replace(/\r\n?/g, '\n').trim()
  const blocks = CODE_FENCE.test(text) ? [text] : text.split(/\n\s*\n/)
  const html = blocks
    .map((block) => {
      const formatted = renderEditorBlocks(block)
      const lasts = formatted && !RESHAPED_BY_EDITOR.test(formatted) && readsBackAs(formatted, block)
      return lasts ? formatted : serializePlainTextToHtml(block)
    })
    .join('')
  return readsBackAs(html, text) ? html : serializePlainTextToHtml(text)
}
