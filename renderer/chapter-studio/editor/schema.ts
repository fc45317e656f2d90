import { ensureEditorHtmlContent, escapeHtml } from '@shared/text/editor-html'
import { getHTMLFromFragment } from '@tiptap/core'
import { TableKit } from '@tiptap/extension-table'
import { DOMParser as DocumentParser, Fragment, type Node, type Schema, Slice } from '@tiptap/pm/model'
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

/** Word processors break the lines of their source within Chinese sentences too, where each would leave a blank. */
const BREAK_IN_CHINESE =
  /(?<=[\p{Script=Han}\u3001-\u301f\uff01-\uff5e][“”‘’…—]*)[ \t\r]*\n[ \t]*(?=[“”‘’…—]*[\p{Script=Han}\u3001-\u301f\uff01-\uff5e])/gu

export function tamePastedHtml(source: string): string {
  const html = /<pre\b/i.test(source) ? source : source.replace(BREAK_IN_CHINESE, '')
  // Cells that were copied without their table would be parsed as bare text.
  const isPartOfTable = /^(?:\s*<meta [^>]*>)*\s*<t(?:[dhr]|body|head)\b/i.test(html)
  return parseForeignHtml(isPartOfTable ? `<table>${html}</table>` : html).body.innerHTML
}

const INDENT = '\u3000\u3000'

/** The editor indents paragraphs by itself, so the two blanks that do it elsewhere would indent them twice. */
export function withoutIndents({ content, openStart, openEnd }: Slice): Slice {
  const strip = (blocks: Fragment): Fragment =>
    Fragment.from(
      blocks.content.map((node) => {
        if (node.isTextblock) return node.firstChild?.text?.startsWith(INDENT) ? node.cut(INDENT.length) : node
        return node.isLeaf ? node : node.copy(strip(node.content))
      }),
    )
  return new Slice(strip(content), openStart, openEnd)
}

export function parseHtml(schema: Schema, html: string): Node {
  const { body } = parseForeignHtml(`<body>${ensureEditorHtmlContent(html)}`)
  return DocumentParser.fromSchema(schema).parse(body, { preserveWhitespace: true })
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

/** One paragraph per line; the first and the last join the text around the selection. */
export function replaceSelectionByText(transaction: Transaction, text: string): Transaction {
  const { schema } = transaction.doc.type
  const lines = text.split(/(?:\r\n?|\n)+/)
  if (lines.length === 1) return transaction.insertText(text)
  const paragraphs = lines.map((line) => schema.node('paragraph', null, line ? schema.text(line) : undefined))
  return transaction.replaceSelection(new Slice(Fragment.from(paragraphs), 1, 1))
}
