import { renderEditorBlocks, serializeStoryboardMarkdown } from '@shared/markdown/storyboard-html'
import { EMPTY_EDITOR_HTML } from '@shared/text/editor-html'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { renderMarkdown } from './render'

const STARTS_WITH_BLOCK = /^<(?:p|h[1-6]|table|ul|ol|blockquote|pre|div)\b/i
const RICH_OPENING_TAG = /<(?!p\b|br\b)[a-z]/i

/** A stored body that may hold Markdown, bare or wrapped in plain paragraphs, as editor HTML. */
export function ensureEditorHtmlFromMarkdown(content: string): string {
  const body = content.trim()
  const asBlocks = (text: string) => renderEditorBlocks(text, renderMarkdown) || EMPTY_EDITOR_HTML
  if (!STARTS_WITH_BLOCK.test(body)) return asBlocks(body)
  if (!/^<p\b/i.test(body) || RICH_OPENING_TAG.test(body)) return body
  return asBlocks(getPlainTextFromEditorContent(body))
}

export const serializeStoryboardMarkdownToHtml = (markdown: string) =>
  serializeStoryboardMarkdown(markdown, renderMarkdown)
