// A chapter as a document of a word processor, with the formats that the editor knows.
import { withoutTitleLine } from '@shared/chapters/heading'
import { ensureEditorHtmlContent } from '@shared/text/editor-html'
import type { LeavingChapter } from '@shared/transfer/leaving-text'
import type {
  IParagraphOptions,
  IRunOptions,
  Paragraph as ParagraphBlock,
  ParagraphChild,
  Table as TableBlock,
} from 'docx'
import { type DefaultTreeAdapterTypes, parseFragment } from 'parse5'

type Nodes = readonly DefaultTreeAdapterTypes.ChildNode[]
type Block = ParagraphBlock | TableBlock

// Imported novels hold control characters and halves of surrogate pairs; one of them makes a document unreadable.
const FORBIDDEN_IN_XML = /[^\t\n\r\u0020-\ud7ff\ue000-\ufffd\u{10000}-\u{10ffff}]/gu
const OPENS_WITH_BLANK = /^\s/

const TEXT_SIZE = 24
const INDENT = 480
const LIST_LEVELS = 9

const MARKS: Partial<Record<string, IRunOptions>> = {
  strong: { bold: true },
  b: { bold: true },
  // Chinese stresses a word by dots below it, as the editor shows it.
  em: { emphasisMark: { type: 'dot' } },
  i: { emphasisMark: { type: 'dot' } },
  u: { underline: {} },
  s: { strike: true },
  code: { font: 'Courier New' },
  pre: { font: 'Courier New' },
}
const HEADINGS = { h1: 'Heading2', h2: 'Heading2', h3: 'Heading3', h4: 'Heading3', h5: 'Heading3', h6: 'Heading3' }
const SUBHEADING = { run: { color: '000000', bold: true }, paragraph: { spacing: { before: 240 } } }

const textOf = (nodes: Nodes): string =>
  nodes.map((node) => ('value' in node ? node.value : 'childNodes' in node ? textOf(node.childNodes) : '')).join('')

export async function buildChapterDocx({ title: rawTitle, content, isProse }: LeavingChapter): Promise<Uint8Array> {
  const { BorderStyle, Document, HeadingLevel, LevelFormat, Packer, Paragraph, Table, TableCell, TableRow, TextRun } =
    await import('docx')
  const title = rawTitle.replace(FORBIDDEN_IN_XML, '')
  let lists = 0

  function runsOf(nodes: Nodes, marks: IRunOptions): ParagraphChild[] {
    return nodes.flatMap((node) => {
      if ('value' in node) {
        // In code, a line end is a character of the text.
        return node.value
          .split('\n')
          .map((text, index) => new TextRun({ size: TEXT_SIZE, ...marks, text, break: Math.min(index, 1) }))
      }
      if (node.nodeName === 'br') return new TextRun({ break: 1 })
      return 'childNodes' in node ? runsOf(node.childNodes, { ...marks, ...MARKS[node.nodeName] }) : []
    })
  }

  const paragraph = (nodes: Nodes, options: IParagraphOptions, marks: IRunOptions = {}) =>
    new Paragraph({ spacing: { line: 360 }, ...options, children: runsOf(nodes, marks) })

  function tableOf(table: Nodes): Block[] {
    const rowsIn = (nodes: Nodes): Nodes[] =>
      nodes.flatMap((node) => {
        if (!('childNodes' in node)) return []
        return node.nodeName === 'tr' ? [node.childNodes] : rowsIn(node.childNodes)
      })
    const rows = rowsIn(table).flatMap((cells) => {
      const children = cells.flatMap((cell) => {
        if (cell.nodeName !== 'td' && cell.nodeName !== 'th') return []
        const span = (name: string) => Number(cell.attrs.find((attribute) => attribute.name === name)?.value) || 1
        const marks = cell.nodeName === 'th' ? { bold: true } : {}
        const blocks = blocksOf(cell.childNodes, {}, marks)
        return new TableCell({
          columnSpan: span('colspan'),
          rowSpan: span('rowspan'),
          children: blocks.length > 0 ? blocks : [new Paragraph('')],
        })
      })
      return children.length > 0 ? new TableRow({ children }) : []
    })
    return rows.length > 0 ? [new Table({ rows })] : []
  }

  function listOf(items: Nodes, reference: string, level: number): Block[] {
    const numbering = { reference, level: Math.min(level, LIST_LEVELS - 1), instance: ++lists }
    return items.flatMap((item) => {
      if (!('childNodes' in item)) return []
      return item.childNodes.flatMap((block, index) =>
        block.nodeName === 'ul' || block.nodeName === 'ol'
          ? blocksOf([block], {}, {}, level + 1)
          : // Only the first paragraph of an entry bears its number.
            blocksOf([block], index > 0 ? { indent: { left: INDENT * (level + 1) } } : { numbering }),
      )
    })
  }

  function blocksOf(nodes: Nodes, options: IParagraphOptions, marks: IRunOptions = {}, level = 0): Block[] {
    return nodes.flatMap((node): Block[] => {
      if (!('childNodes' in node))
        return 'value' in node && node.value.trim() ? [paragraph([node], options, marks)] : []
      const { nodeName: name, childNodes: inner } = node
      if (name in HEADINGS) return [paragraph(inner, { ...options, style: HEADINGS[name as keyof typeof HEADINGS] })]
      if (name === 'table') return tableOf(inner)
      if (name === 'ul' || name === 'ol') return listOf(inner, name, level)
      if (name === 'blockquote') return blocksOf(inner, { indent: { left: INDENT } }, marks)
      if (name === 'hr')
        return [new Paragraph({ border: { bottom: { style: BorderStyle.SINGLE, size: 6, color: 'auto' } } })]
      return [paragraph([node], options, marks)]
    })
  }

  const heading = new Paragraph({
    heading: HeadingLevel.HEADING_1,
    children: [new TextRun({ text: title, bold: true, size: 36 })],
  })
  const body = ensureEditorHtmlContent(withoutTitleLine(content, title).replace(FORBIDDEN_IN_XML, ''))
  const blocks = parseFragment(body).childNodes.flatMap((node) => {
    const text = node.nodeName === 'p' ? textOf([node]) : ''
    // An indent that its author has typed stays the only one.
    const isIndented = isProse && text !== '' && !OPENS_WITH_BLANK.test(text)
    return blocksOf([node], isIndented ? { indent: { firstLineChars: 200, firstLine: INDENT } } : {})
  })
  const styles = {
    default: {
      document: { run: { font: { ascii: 'Times New Roman', eastAsia: '宋体' } } },
      heading1: { run: { color: '000000' }, paragraph: { spacing: { after: 240 } } },
      heading2: SUBHEADING,
      heading3: SUBHEADING,
    },
  }
  const levelsOf = (format: 'decimal' | 'bullet', text: (level: number) => string) =>
    Array.from({ length: LIST_LEVELS }, (_, level) => ({
      level,
      format: LevelFormat[format === 'decimal' ? 'DECIMAL' : 'BULLET'],
      text: text(level),
      style: { paragraph: { indent: { left: INDENT * (level + 1), hanging: INDENT } } },
    }))
  const numbering = {
    config: [
      { reference: 'ol', levels: levelsOf('decimal', (level) => `%${level + 1}.`) },
      { reference: 'ul', levels: levelsOf('bullet', () => '•') },
    ],
  }
  return Packer.toBuffer(
    new Document({ creator: '砚舟写作', title, styles, numbering, sections: [{ children: [heading, ...blocks] }] }),
  )
}
