// The little Markdown that storyboards need. A library would repair the very faults that must be reported.

export interface MarkdownLine {
  /** Without its line break. */
  text: string
  offset: number
  /** Where the next line starts. */
  end: number
  /** Inside fenced code, or one of its two fence lines. */
  fenced: boolean
  fence?: 'opening' | 'closing'
}

export interface GfmTable {
  headers: string[]
  rows: string[][]
  /** A row had another number of cells than the header. */
  invalid: boolean
  startLine: number
  /** The line after the table's last one. */
  endLine: number
}

const FENCE = /^[ \t]{0,3}(`{3,}|~{3,})/
const HEADING = /^[ \t]{0,3}#{1,6}(?:[ \t]|$)/
const QUOTE_OR_LIST_ITEM = /^[ \t]{0,3}(?:>|(?:[-+*]|\d{1,9}[.)])[ \t])/
const DELIMITER_CELL = /^:?-{3,}:?$/

export function readMarkdownLines(markdown: string): MarkdownLine[] {
  const lines: MarkdownLine[] = []
  let openFence = ''
  for (const match of markdown.matchAll(/([^\r\n]*)(?:\r\n|\r|\n|$)/g)) {
    const text = match[1] ?? ''
    const [lead = '', run = ''] = FENCE.exec(text) ?? []
    const line = { text, offset: match.index, end: match.index + match[0].length, fenced: Boolean(openFence || run) }
    if (openFence && run.startsWith(openFence) && !text.slice(lead.length).trim()) {
      lines.push({ ...line, fence: 'closing' })
      openFence = ''
    } else if (!openFence && run) {
      lines.push({ ...line, fence: 'opening' })
      openFence = run
    } else lines.push(line)
  }
  return lines
}

export function unfencedLines(markdown: string): MarkdownLine[] {
  return readMarkdownLines(markdown).filter(({ fenced }) => !fenced)
}

/** Blanks out fenced code. The length stays, so offsets into the result fit the original. */
export function maskMarkdownFencedCode(markdown: string): string {
  return readMarkdownLines(markdown)
    .map(({ text, offset, end, fenced }) =>
      fenced ? ' '.repeat(text.length) + markdown.slice(offset + text.length, end) : markdown.slice(offset, end),
    )
    .join('')
}

/** The cells of a table line; nothing when it has no unescaped pipe. */
export function splitRawGfmTableRow(line: string): string[] | undefined {
  const row = line.trim()
  const cells: string[] = []
  let cellStart = 0
  // A backslash takes the next character with it, so only unescaped pipes match on their own.
  for (const match of row.matchAll(/\\.|\|/g)) {
    if (match[0] !== '|') continue
    if (match.index > 0) cells.push(row.slice(cellStart, match.index))
    cellStart = match.index + 1
  }
  if (cellStart === 0) return undefined
  if (cellStart < row.length) cells.push(row.slice(cellStart))
  if (!cells.length) return undefined
  return cells.map((cell) =>
    cell
      .replaceAll('\\|', '|')
      .replace(/<br\b[^<>]*>/gi, ' ')
      .trim(),
  )
}

function cellsOf(line: MarkdownLine | undefined): string[] | undefined {
  return !line || line.fenced || HEADING.test(line.text) ? undefined : splitRawGfmTableRow(line.text)
}

function readTable(lines: readonly MarkdownLine[], startLine: number): GfmTable | undefined {
  const headers = cellsOf(lines[startLine])
  const delimiters = headers && cellsOf(lines[startLine + 1])
  if (!headers || delimiters?.length !== headers.length) return undefined
  if (!delimiters.every((cell) => DELIMITER_CELL.test(cell))) return undefined

  const table: GfmTable = { headers, rows: [], invalid: false, startLine, endLine: startLine + 2 }
  while (!table.invalid) {
    const line = lines[table.endLine]
    const cells = cellsOf(line)
    if (!line || !cells || QUOTE_OR_LIST_ITEM.test(line.text)) break
    table.endLine += 1
    if (cells.length === headers.length) table.rows.push(cells)
    else table.invalid = true
  }
  return table
}

/** Unlike plain GFM, a short or long row is never padded or cut: it makes its table invalid. */
export function extractGfmTables(markdown: string): GfmTable[] {
  const lines = readMarkdownLines(markdown)
  const tables: GfmTable[] = []
  for (let index = 0; index < lines.length; ) {
    const table = readTable(lines, index)
    if (table) tables.push(table)
    index = table?.endLine ?? index + 1
  }
  return tables
}

/** Right below the first row of a table. Further down, a dash stands for nothing. */
const DELIMITER_ROW = /(?<!\|[ \t]*\r?\n[^\n]*\n)^[ \t]*\|[ \t|:-]+(?<=\|[ \t]*)$/gm

/**
 * Headings, field labels and tables as every reader looks for them, without the bold print that some models add. The
 * editor would show a table with bold cells as mere text.
 */
export function withPlainLabels(markdown: string): string {
  return markdown
    .replace(/^[ \t]*\|.*\|[ \t]*$/gm, (row) => row.replaceAll('**', ''))
    .replace(DELIMITER_ROW, (row) => row.replace(/-+/g, '---'))
    .replace(/^([ \t]{0,3}#{1,6}[ \t]+)\*\*(.+?)\*\*[ \t]*$/gm, '$1$2')
    .replace(/^\*\*([^*\n：:]{1,20})(?:\*\*([：:])|([：:])\*\*)/gm, '$1$2$3')
}
