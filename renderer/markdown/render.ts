import { markdown } from '@shared/markdown/parser'
import DOMPurify from 'dompurify'

/** What a kind of text may keep, where that is less than a document does. */
export interface MarkdownProfile {
  tags: string[]
  attributes: string[]
  /** The HTML of a fenced block, in place of plain preformatted code. */
  codeBlock?(code: string, language: string): string
}

/**
 * Safe HTML of a document by a model, a feed or the author. Raw HTML in it is shown as text, and a picture as a link: a
 * page that fetched it by itself would hand over whatever the writer has put into its address.
 */
export function renderMarkdown(text: string): string {
  const { escapeHtml } = markdown.utils
  const tokens = markdown.parse(text, {})
  for (const token of tokens.flatMap(({ children }) => children ?? [])) {
    if (token.type !== 'image') continue
    token.type = 'html_inline'
    token.content = `<a href="${escapeHtml(String(token.attrGet('src')))}">${escapeHtml(token.content) || '图片'}</a>`
  }
  return DOMPurify.sanitize(markdown.renderer.render(tokens, markdown.options, {}), { FORBID_TAGS: ['img'] })
}

export function renderWithProfile(text: string, { tags, attributes, codeBlock }: MarkdownProfile): string {
  const tokens = markdown.parse(text, {})
  for (const token of tokens) {
    if (token.type === 'fence' && codeBlock) {
      token.type = 'html_block'
      token.content = codeBlock(token.content, token.info.trim().split(/\s/, 1)[0] ?? '')
    }
    for (const child of token.children ?? []) if (child.tag === 's') child.tag = 'del'
  }
  const html = markdown.renderer.render(tokens, markdown.options, {})
  return DOMPurify.sanitize(html, { ALLOWED_TAGS: tags, ALLOWED_ATTR: attributes })
}
