import { markdown } from '@shared/markdown/parser'
import { escapeHtml, serializePlainTextToHtml } from '@shared/text/editor-html'
import { hashStoryboardCheckText, hashStoryboardContent } from './check-text'

type RenderMarkdown = (text: string) => string

const CODE_FENCE = /^[ \t]{0,3}(?:```|~~~)/m
/** The editor reorders a mark inside a mark, and moves a block that opens a list item out of its list. */
const RESHAPED_BY_EDITOR = /<(strong|em|s)>[^<]*<(?!\/\1>)|<li><(?:h\d|ul|ol|pre|blockquote|table|hr)\b/

/** Models write "←衔接至" right behind the last shot, where Markdown takes it for a part of that list item. */
const BEHIND_LIST = /^([ \t]*(?:[-+*]|\d+[.)])[ \t].*|[ \t]+\S.*)\n(?=\S)(?!(?:[-+*]|\d+[.)])[ \t])/gm

/** What formatting would alter changes nothing of the headings around it, nor does a gap that was typed with wide blanks. */
const blocksOf = (text: string): string[] =>
  text
    .replace(BEHIND_LIST, '$1\n\n')
    .replace(/^#{1,6}[ \t].*$/gm, '\n$&\n')
    .replace(/^[^\S\n]+$/gm, (blanks) => (/[^ \t]/.test(blanks) ? `\n${blanks}\n` : ''))
    .split(/\n{2,}/)
    .filter(Boolean)

const asWritten = (block: string): string =>
  block
    .split('\n')
    .map((line) => `<p>${escapeHtml(line)}</p>`)
    .join('')

/** Without the line breaks between tags, which plain text would count. The editor has no boxes to tick. */
function renderEditorBlocks(text: string, render: RenderMarkdown): string {
  return render(text)
    .replace(/<input\b[^<>]*>/g, (box) => (/\schecked\b/.test(box) ? '[x]' : '[ ]'))
    .replace(/(?<=<br>)\n|(?<=>)\n(?=<)/g, '')
    .trim()
}

const readsBackAs = (html: string, text: string) => hashStoryboardContent(html) === hashStoryboardCheckText(text)

/**
 * Check reports are bound to the exact text of a storyboard, so it must read back unchanged.
 * A block that formatting would alter is shown line by line as it was written.
 */
export function serializeStoryboardMarkdown(
  storyboard: string,
  render: RenderMarkdown = (text) => markdown.render(text),
): string {
  const text = storyboard.replace(/\r\n?/g, '\n').trim()
  const blocks = CODE_FENCE.test(text) ? [text] : blocksOf(text)
  const html = blocks
    .map((block) => {
      const formatted = renderEditorBlocks(block, render)
      const lasts = formatted && !RESHAPED_BY_EDITOR.test(formatted) && readsBackAs(formatted, block)
      return lasts ? formatted : asWritten(block)
    })
    .join('')
  return readsBackAs(html, text) ? html : serializePlainTextToHtml(text)
}

const sectionsOf = (html: string) => html.split(/(?=<h2>)/)

/** What the author has underlined or linked is no Markdown. Sections with the same text as before keep it. */
export function withHeldSections(html: string, heldHtml: string): string {
  const held = new Map(sectionsOf(heldHtml).map((section) => [hashStoryboardContent(section), section]))
  const joined = sectionsOf(html)
    .map((section) => held.get(hashStoryboardContent(section)) ?? section)
    .join('')
  return hashStoryboardContent(joined) === hashStoryboardContent(html) ? joined : html
}
