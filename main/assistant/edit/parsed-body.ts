// A chapter body as a tree that knows where each node stands in the HTML, so that an edit leaves the rest as it is.
import { ensureEditorHtmlContent, escapeHtml } from '@shared/text/editor-html'
import type { TextRange } from '@shared/text/flexible-range'
import { type DefaultTreeAdapterTypes, parseFragment, serialize } from 'parse5'

type BodyNode = DefaultTreeAdapterTypes.ChildNode
export type BodyParent = DefaultTreeAdapterTypes.ParentNode
type BodyElement = DefaultTreeAdapterTypes.Element

export interface ParsedBody {
  html: string
  root: BodyParent
}

/** A piece of a paragraph under the same marks, the outermost first. */
export interface Run {
  text: string
  marks: BodyElement[]
  /** The markup of what has no text, such as a line break. */
  atom?: string
}

/** A paragraph or heading, or text that stands in a container without one. */
export interface TextBlock extends TextRange {
  parent: BodyParent
  element?: BodyElement
  runs: Run[]
}

const VOID_TAGS = new Set(['br', 'hr', 'img', 'col', 'input', 'wbr'])
const TEXT_BLOCK_TAG = /^(?:p|h[1-6]|pre)$/
const CONTAINER_TAG = /^(?:div|section|blockquote|ul|ol|li|hr|table|colgroup|thead|tbody|tfoot|tr|td|th)$/

export const isElement = (node: BodyNode): node is BodyElement => 'tagName' in node

function isWellFormed(node: BodyNode): boolean {
  if (!isElement(node) || VOID_TAGS.has(node.tagName)) return true
  return !!node.sourceCodeLocation?.endTag && node.childNodes.every(isWellFormed)
}

/** Markup that leaves tags open is first written out as a browser would read it. */
export function parseBody(body: string): ParsedBody {
  const parse = (html: string) => ({ html, root: parseFragment(html, { sourceCodeLocationInfo: true }) })
  const parsed = parse(ensureEditorHtmlContent(body))
  return parsed.root.childNodes.every(isWellFormed) ? parsed : parse(serialize(parsed.root))
}

export function rangeOf({ sourceCodeLocation }: BodyNode): TextRange {
  return { start: sourceCodeLocation?.startOffset ?? 0, end: sourceCodeLocation?.endOffset ?? 0 }
}

export function sourceOf({ html }: ParsedBody, node: BodyNode): string {
  const { start, end } = rangeOf(node)
  return html.slice(start, end)
}

function runsOf(body: ParsedBody, node: BodyNode, marks: BodyElement[] = []): Run[] {
  if ('value' in node) return [{ text: node.value, marks }]
  if (!isElement(node) || node.childNodes.length === 0) return [{ text: '', marks, atom: sourceOf(body, node) }]
  return node.childNodes.flatMap((child) => runsOf(body, child, [...marks, node]))
}

export function textBlocksOf(body: ParsedBody, parent: BodyParent = body.root): TextBlock[] {
  const blocks: TextBlock[] = []
  let loose: TextBlock | undefined
  for (const node of parent.childNodes) {
    if (isElement(node) && TEXT_BLOCK_TAG.test(node.tagName)) {
      const runs = node.childNodes.flatMap((child) => runsOf(body, child))
      blocks.push({ ...rangeOf(node), parent, element: node, runs })
      loose = undefined
    } else if (isElement(node) && CONTAINER_TAG.test(node.tagName)) {
      blocks.push(...textBlocksOf(body, node))
      loose = undefined
    } else {
      if (!loose) blocks.push((loose = { ...rangeOf(node), parent, runs: [] }))
      loose.end = rangeOf(node).end
      loose.runs.push(...runsOf(body, node))
    }
  }
  return blocks
}

function openingTag({ tagName, attrs }: BodyElement): string {
  return `<${tagName}${attrs.map(({ name, value }) => ` ${name}="${escapeHtml(value)}"`).join('')}>`
}

export function sharedMarks(first: BodyElement[], second: BodyElement[]): BodyElement[] {
  const differing = first.findIndex((mark, depth) => mark !== second[depth])
  return differing < 0 ? first : first.slice(0, differing)
}

/** Under the tag of `element`; a plain paragraph without one. */
export function renderBlock(runs: Run[], element?: BodyElement): string {
  let html = element ? openingTag(element) : '<p>'
  let open: BodyElement[] = []
  const end: Run = { text: '', marks: [] }
  for (const { text, atom, marks } of [...runs, end]) {
    const kept = sharedMarks(open, marks).length
    for (const { tagName } of open.slice(kept).reverse()) html += `</${tagName}>`
    html += marks.slice(kept).map(openingTag).join('') + (atom ?? escapeHtml(text))
    open = marks
  }
  return `${html}</${element?.tagName ?? 'p'}>`
}

export const renderParagraphs = (lines: string[]) => lines.map((text) => renderBlock([{ text, marks: [] }])).join('')
