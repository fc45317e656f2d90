// The lenient table reader of the compiler: unlike `extractGfmTables` it reads on past a faulty row.
import { extractGfmTables, type MarkdownLine, readMarkdownLines } from './lines'

export interface TableBlock {
  start: number
  end: number
  /** The cells as written. */
  header: string[]
  rows: string[][]
}

const HEADING = /^[ \t]*#{1,6}[ \t]/

/** Always gives cells, drops blank outer ones and leaves `<br>` alone. */
export function tableCells(line: string): string[] {
  const cells = ['']
  for (const [piece] of line.trim().matchAll(/\\.?|\||[^\\|]+/g)) {
    if (piece === '|') cells.push('')
    else cells[cells.length - 1] += piece === '\\|' ? '|' : piece
  }
  const trimmed = cells.map((cell) => cell.trim())
  return trimmed.slice(trimmed[0] ? 0 : 1, trimmed.at(-1) ? undefined : -1)
}

export function tableBlocks(markdown: string): TableBlock[] {
  const lines = readMarkdownLines(markdown)
  const isRow = (line?: MarkdownLine) => line && !line.fenced && line.text.includes('|') && !HEADING.test(line.text)
  const blocks: TableBlock[] = []
  let next = 0
  for (const { startLine, endLine } of extractGfmTables(markdown)) {
    if (startLine < next) continue
    next = endLine
    while (isRow(lines[next])) next++
    const [header = [], , ...rows] = lines.slice(startLine, next).map(({ text }) => tableCells(text))
    blocks.push({ start: lines[startLine]?.offset ?? 0, end: lines[next]?.offset ?? markdown.length, header, rows })
  }
  return blocks
}

/** The body rows of a section's first table, and the section without that table. */
export function parseMarkdownTable(section: string): { rows: string[][]; sourceWithoutTable: string } {
  const [table] = tableBlocks(section)
  if (!table) return { rows: [], sourceWithoutTable: section }
  return { rows: table.rows, sourceWithoutTable: section.slice(0, table.start) + section.slice(table.end) }
}

export function replaceBrTagsInGfmTableBlocks(markdown: string): string {
  let result = ''
  let position = 0
  for (const { start, end } of tableBlocks(markdown)) {
    result += markdown.slice(position, start) + markdown.slice(start, end).replace(/<br\b[^<>]*>/gi, ' ')
    position = end
  }
  return result + markdown.slice(position)
}
