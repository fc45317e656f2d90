import { ensureEditorHtmlContent, escapeHtml, withoutIndents, withoutParagraphGaps } from '@shared/text/editor-html'
import { ENDLESS_MARKS } from '@shared/text/endless-marks'
import { withoutUnseen, withPlainLines } from '@shared/text/outside-text'
import { getHTMLFromFragment } from '@tiptap/core'
import { TableKit } from '@tiptap/extension-table'
import { DOMParser as DocumentParser, Fragment, type Mark, type Node, type Schema, Slice } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import StarterKit from '@tiptap/starter-kit'

/** What a manuscript may hold. Nothing here changes a text by itself or opens an address. */
export const manuscriptExtensions = [
  StarterKit.configure({
    trailingNode: false,
    link: { openOnClick: false, autolink: false, linkOnPaste: false },
    undoRedo: { depth: 500 },
  }),
  TableKit,
]

/** The table's layout keeps one entry per spanned cell, so a huge span would hang the window. */
const MAX_CELL_SPAN = 50

function parseForeignHtml(html: string): Document {
  // A parsed document is inert: it runs no script and loads no picture.
  const parsed = new DOMParser().parseFromString(html, 'text/html')
  for (const name of ['colspan', 'rowspan']) {
    for (const cell of parsed.querySelectorAll(`[${name}]`)) {
      const span = Math.trunc(Number(cell.getAttribute(name))) || 1
      cell.setAttribute(name, String(Math.min(Math.max(span, 1), MAX_CELL_SPAN)))
    }
  }
  // A link's classes would dress it in the studio's own styles.
  for (const link of parsed.querySelectorAll('a')) {
    for (const name of link.getAttributeNames()) if (name !== 'href') link.removeAttribute(name)
  }
  return parsed
}

/** What an editor has deleted or remarked in a word processor, what its author has hidden, readings above characters. */
const UNREAD = 'del[cite],del[datetime],[class^="msocom" i],[style*="display:none" i],[style*="display: none" i],rt,rp'

/** Word processors break the lines of their source within Chinese sentences too, where each would leave a blank. */
const BREAK_IN_CHINESE =
  /(?<=[\p{Script=Han}\u3001-\u301f\uff01-\uff5e][“”‘’…—]{0,4})[ \t\r]*\n[ \t]*(?=[“”‘’…—]{0,4}[\p{Script=Han}\u3001-\u301f\uff01-\uff5e])/gu
/** Pages of chats and notes show their line breaks as they are. */
const KEPT_BREAKS = /<pre\b|\bwhite-space(?:-collapse)?:\s*(?:pre|break)/i

/** Behind a line break, an indent opens a paragraph: what a word processor has once taken from a page. */
const INDENTED_LINE = /(?:<br\b[^<>]*>\s*){1,9}(?=(?:<(?!br)[^<>]*>\s*){0,9}(?:\u3000{2}|(?:&nbsp;|\u00a0){4}))/gi

/** Many a site ends the paragraphs of a novel with line breaks alone. Browsers add one to the end of all they copy. */
function brokenIntoParagraphs(source: string): string {
  if (source.includes('data-pm-slice=')) return source
  const html = source.replace(INDENTED_LINE, '<p>')
  if (/<(?:p|pre|table|t[dhr])\b/i.test(source)) return html
  const textEnd = html.replace(/<[^<>]*>/g, (tag) => ' '.repeat(tag.length)).trimEnd().length
  return html.replace(/(?:<br\b[^<>]*>\s*)+/gi, (ends, position) => (position < textEnd ? '<p>' : ends))
}

// Nobody writes like this and no page that people copy from is built like this, and laying it out would hold the window
// for half a minute.
const DEEPEST_NESTING = 100
const WIDEST_ROW = 100

function isExcessive(body: Element): boolean {
  const depths = new Map<Element | null, number>([[body, 0]])
  for (const element of body.querySelectorAll('*')) {
    const depth = depths.get(element.parentElement)! + 1
    if (depth > DEEPEST_NESTING || (element.localName === 'tr' && element.childElementCount > WIDEST_ROW)) return true
    depths.set(element, depth)
  }
  return false
}

/** All of the text, a paragraph for each block that holds some. */
function textAlone(body: Element): string {
  const paragraphs: { block: Element | null; text: string }[] = []
  const walker = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) {
    const text = walker.currentNode.nodeValue ?? ''
    if (!text.trim()) continue
    const block = walker.currentNode.parentElement?.closest('p,li,td,th,div,pre,blockquote,h1,h2,h3,h4,h5,h6') ?? null
    const last = paragraphs.at(-1)
    if (last?.block === block) last.text += text
    else paragraphs.push({ block, text })
  }
  return paragraphs.map(({ text }) => `<p>${escapeHtml(text)}</p>`).join('')
}

export function tamePastedHtml(source: string): string {
  const html = brokenIntoParagraphs(KEPT_BREAKS.test(source) ? source : source.replace(BREAK_IN_CHINESE, ''))
  // Cells that were copied without their table would be parsed as bare text.
  const isPartOfTable = /^(?:\s*<meta [^>]*>)*\s*<t(?:[dhr]|body|head)\b/i.test(html)
  const { body } = parseForeignHtml(isPartOfTable ? `<table>${html}</table>` : html)
  for (const element of body.querySelectorAll(UNREAD)) element.remove()
  // The marks of notes lead to places that were not copied.
  for (const link of body.querySelectorAll('a[href^="#"]')) link.removeAttribute('href')
  return withoutUnseen(isExcessive(body) ? textAlone(body) : body.innerHTML)
}

const LONGEST_PARAGRAPH = 20_000

/** Where the first part of a paragraph ends that is too long for one. */
function endOfPart(node: Node): number | undefined {
  const { size } = node.content
  const head = node.textBetween(0, Math.min(size, LONGEST_PARAGRAPH), undefined, ' ')
  const marks = ENDLESS_MARKS.exec(head)
  if (marks) return marks.index + marks[0].length
  if (size <= LONGEST_PARAGRAPH) return undefined
  return /^.*[。！？…”.!?]/s.exec(head)?.[0].length || LONGEST_PARAGRAPH
}

/** The browser sets a paragraph as a whole, so one of a whole book would hold the window at every key. */
function parted(node: Node): Node[] {
  if (!node.isTextblock) return [node.isLeaf ? node : node.copy(withoutEndlessParagraphs(node.content))]
  const parts: Node[] = []
  let rest = node
  for (let end = node.type.spec.code ? undefined : endOfPart(rest); end && end < rest.content.size; ) {
    parts.push(rest.cut(0, end))
    rest = rest.cut(end)
    end = endOfPart(rest)
  }
  return [...parts, rest]
}

export function withoutEndlessParagraphs(content: Fragment): Fragment {
  return Fragment.from(content.content.flatMap(parted))
}

function unindentedNode(node: Node): Node {
  if (node.type.spec.code) return node
  if (!node.isTextblock) return node.isLeaf ? node : node.copy(Fragment.from(node.children.map(unindentedNode)))
  const opening = node.firstChild?.isText ? node.textContent : ''
  return node.cut(opening.length - withoutIndents(opening).length)
}

/** What is pasted, without the blanks that indent its paragraphs elsewhere. */
export function unindented({ content, openStart, openEnd }: Slice): Slice {
  return new Slice(Fragment.from(content.content.map(unindentedNode)), openStart, openEnd)
}

export function parseHtml(schema: Schema, html: string): Node {
  const { body } = parseForeignHtml(`<body>${ensureEditorHtmlContent(html)}`)
  // A text that a teammate or an archive has brought was never pasted here.
  if (isExcessive(body)) body.innerHTML = textAlone(body)
  const doc = DocumentParser.fromSchema(schema).parse(body, { preserveWhitespace: true })
  return doc.copy(withoutEndlessParagraphs(doc.content))
}

// An edit leaves all other blocks the same objects, so only the edited one is written again.
const htmlByBlock = new WeakMap<Node, string>()

function blockToHtml(block: Node): string {
  // Nearly all of a manuscript, and many times faster than building its elements.
  const isPlain =
    block.type.name === 'paragraph' && block.children.every(({ isText, marks }) => isText && marks.length === 0)
  if (isPlain) return `<p>${escapeHtml(block.textContent)}</p>`
  const html = htmlByBlock.get(block) ?? getHTMLFromFragment(Fragment.from(block), block.type.schema)
  htmlByBlock.set(block, html)
  return html
}

export function toHtml(doc: Node): string {
  return doc.children.map(blockToHtml).join('')
}

/** Text that stays inside one paragraph: its line ends become hard breaks. */
export function pureTextFragment(schema: Schema, text: string): Fragment {
  const pieces = text
    .split('\n')
    .flatMap((line, index) => [...(index > 0 ? [schema.node('hardBreak')] : []), ...(line ? [schema.text(line)] : [])])
  return Fragment.from(pieces)
}

/** One paragraph per line, of which the first and the last join the text around them. */
export function sliceOfLines(schema: Schema, text: string, marks: readonly Mark[] = []): Slice {
  const paragraphs = text
    .split('\n')
    .map((line) => schema.node('paragraph', null, line ? schema.text(line, marks) : undefined))
  return new Slice(Fragment.from(paragraphs), 1, 1)
}

/** The same for a text from elsewhere, with its own indents and gaps. */
export function sliceOfText(schema: Schema, given: string, marks?: readonly Mark[]): Slice {
  const text = withPlainLines(given).replace(/(?<=\n)[^\S\n]+(?=\n)/g, '')
  return sliceOfLines(schema, withoutParagraphGaps(withoutIndents(text)), marks)
}

export function replaceSelectionByText(transaction: Transaction, text: string): Transaction {
  return /[\r\n]/.test(text)
    ? transaction.replaceSelection(sliceOfText(transaction.doc.type.schema, text))
    : transaction.insertText(withoutIndents(text))
}
