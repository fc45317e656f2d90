// Chat models like to tell an outline as a table with a row for each unit, where the importers look for headings. So do
// authors, who copy theirs from a spreadsheet. Some keep whole scripts so.

import { tableBlocks } from '@shared/markdown/tables'
import type { ProjectKind } from '@shared/projects/types'
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER } from '@shared/text/unit-numbers'
import { readUnitTitle } from '@shared/text/unit-titles'

type Rows = readonly (readonly string[])[]

const RULE = /^[ \t]*\|[ \t:|-]+$/gm
const EPISODE_CELL = /^EP[.\s]?(\d{1,4})$/i
const NUMBER_CELL = new RegExp(`^${NUMBER}$`)
/** Under 集数, 1-2 may be a scene. */
const RANGE_CELL = new RegExp(`^${NUMBER}\\s*[-–—~～至到]\\s*${NUMBER}$`)
const TITLE_COLUMN = /标题|[集章]名|名称/
const PLOT_COLUMN = /剧情|情节|内容|梗概/
const NAME = /^[^。！？!?；;，,]{1,20}$/
/** Lines in a row with a tab behind their first words. Only the first tab is looked for: a line may hold any number. */
const TABBED_ROWS = /^[^\S\n]*\S[^\t\n]*\t.*(?:\n[^\S\n]*\S[^\t\n]*\t.*)+$/gm

/** A cell may hold a whole outline, as in a form: 分集大纲 | 第1集 … 第2集 … */
const ROW_OF_LINES = /^(?![^\S\n]*\|).*<br>.*$/gm

const plainCell = (cell: string) =>
  cell
    .replaceAll('**', '')
    .replace(/<br\s*\/?>/gi, '\n')
    .trim()

const unitOfColumn = (column: string) => /[集章回]|(?<![电对])话/.exec(column)?.[0]

/** 第1集 of 第1集 and EP01, and of a 1 under 集数. Nothing for a cell that holds several units. */
function unitOf(cell: string, column = ''): string {
  const [, episode] = EPISODE_CELL.exec(cell) ?? []
  if (episode) return `第${Number(episode)}集`
  const unit = unitOfColumn(column)
  if (readUnitTitle(cell)) return cell.split('\n').filter((line) => readUnitTitle(line)).length > 1 ? '' : cell
  const isCounted = NUMBER_CELL.test(cell) || (unit !== '集' && RANGE_CELL.test(cell))
  return unit && isCounted ? `第${cell}${unit}` : ''
}

function tellRow(columns: readonly string[], [first = '', ...others]: readonly string[]): string {
  const unit = unitOf(first, columns[0] ?? '')
  if (!unit) return [first, ...others].filter(Boolean).join(' ')
  const isVolume = (text: string) => VOLUME_CELL.test(text) && NAME.test(text)
  const cells = others
    .map((text, at) => ({ text, column: columns[at + 1] ?? '' }))
    .filter(({ text }) => text && !isVolume(text))
  const isNamed =
    columns.length === 0 && cells.length > 1 && readUnitTitle(unit)?.rest === '' && NAME.test(cells[0]?.text ?? '')
  const title = isNamed ? cells[0] : cells.find(({ column }) => TITLE_COLUMN.test(column))
  const body = cells
    .filter((cell) => cell !== title)
    .map(({ text, column }) => (column && !PLOT_COLUMN.test(column) ? `${column}：${text}` : text))
  return [...others.filter(isVolume), `${unit} ${title?.text ?? ''}`.trim(), ...body].join('\n')
}

const ORDINAL_COLUMN = /^(?:序号?|编号|No\.?|#|\d+)$/i
const VOLUME_CELL = new RegExp(`^第\\s*${NUMBER}\\s*[卷组]`)
const LONGEST_COLUMN = 8
const UNIT_COLUMN = /^(?:章节?|集数?|分集|回目?)(?:名称?|标题)?$/

/** Some tables count their rows first, or tell the act: 序号 | 集数 | 剧情. Where 章节 has names, the rows' numbers count them. */
function withUnitsFirst(rows: Rows): Rows {
  const [columns = [], ...others] = rows
  const [first = '', second = '', ...more] = columns
  if (others.some(([cell = '']) => unitOf(cell, first))) return rows
  const place = columns.findIndex(
    (column, at) => others.filter((row) => unitOf(row[at] ?? '', column)).length > others.length / 2,
  )
  const start = ORDINAL_COLUMN.test(first) ? 1 : 0
  if (place > 0) return rows.map((row) => [row[place] ?? '', ...row.slice(start, place), ...row.slice(place + 1)])
  return start && UNIT_COLUMN.test(second) ? [[second, '标题', ...more], ...others] : rows
}

/** The rows with a heading for each that tells a unit, and its other cells below. Nothing where none does. */
function tellRows(rows: Rows, countedIn = ''): string | undefined {
  const [first = [], ...others] = withUnitsFirst(rows)
  // Some tables begin with their first unit.
  const begins = readUnitTitle(first[0] ?? '') || (countedIn && NUMBER_CELL.test(first[0] ?? ''))
  const columns = begins ? [] : first
  const told = begins ? [first, ...others] : others
  const counted = begins ? told.map(([cell = '', ...rest]) => [unitOf(cell, countedIn) || cell, ...rest]) : told
  if (!counted.some(([cell = '']) => unitOf(cell, columns[0] ?? ''))) return undefined
  return counted.map((row) => tellRow(columns, row)).join('\n\n')
}

function replaceTables(text: string, tell: (rows: Rows) => string | undefined): string {
  // The reader of tables asks for three dashes, of which models write as few as one.
  const source = text.replace(RULE, (rule) => rule.replace(/-+/g, '---'))
  let result = ''
  let position = 0
  for (const { start, end, header, rows } of tableBlocks(source)) {
    const told = tell([header, ...rows].map((row) => row.map(plainCell)))
    if (told === undefined) continue
    result += `${source.slice(position, start)}${told}\n`
    position = end
  }
  return result ? result + source.slice(position) : text
}

export const spreadOutlineTables = (text: string): string => replaceTables(text, tellRows)

const withRange = (cell: string) => (/^\d/.test(cell) && readUnitTitle(`第${cell}`)?.last ? `第${cell}` : cell)

/** The same for rows of groups, as in 1-20集. Above the units of a plan, they are an overview. */
export const spreadRangeTables = (text: string): string =>
  replaceTables(text, (rows) => tellRows(rows.map((row) => row.map(withRange))))

/** A table for each unit, with the names of its columns in the first one: 集数 | 第1集, and below it 剧情 | 她走了。 */
function tellSmallTables(rows: Rows): string | undefined {
  const tables: (readonly string[])[][] = []
  for (const row of rows) {
    const [name = '', value = ''] = row
    if (unitOf(value, name)) tables.push([row])
    else tables.at(-1)?.push(row)
  }
  const isWhole = tables.flat().length === rows.length && rows.every((row) => row.filter(Boolean).length <= 2)
  if (tables.length === 0 || !isWhole) return undefined
  const turned = (table: Rows, column: number) => table.map((row) => row[column] ?? '')
  return tables.map((table) => tellRow(turned(table, 0), turned(table, 1))).join('\n\n')
}

const rowsOf = (block: string): Rows => block.split('\n').map((line) => line.split('\t').map(plainCell))

/** The same for rows that are parted by tabs. Without a header, their first cells may be bare numbers. */
export function spreadTabbedRows(text: string, kind: ProjectKind): string {
  const unit = kind === 'short-drama' ? '集' : '章'
  const told = text.replace(TABBED_ROWS, (block) => {
    const rows = rowsOf(block)
    return tellRows(rows, unit) ?? tellSmallTables(rows) ?? block
  })
  return told.replace(ROW_OF_LINES, (row) => row.replace(/\t|<br>/g, '\n'))
}

/**
 * The table of a manuscript whose header names a column of units: a heading for each, however many rows it has, and a
 * line for each other cell. The header is no text. Nothing for any other table: only where the text has no other heading
 * is it sure that bare numbers count its units, and not the plots of a plan above them.
 */
export function tellManuscriptRows(rows: Rows, hasNoOther = false): string | undefined {
  // A line that begins with its volume is cut there.
  const hasVolumes = rows.some(([first = '']) => VOLUME_CELL.test(first))
  const [columns = [], ...others] = hasVolumes ? rows : withUnitsFirst(rows)
  const [counted = ''] = columns
  const isHeader = columns.length > 1 && counted.length <= LONGEST_COLUMN && unitOfColumn(counted)
  const [first = ''] = others[0] ?? []
  const isCounted = hasNoOther && UNIT_COLUMN.test(counted) && NUMBER_CELL.test(first)
  if (!isHeader || readUnitTitle(counted) || !(isCounted || unitOf(first))) return undefined
  const titleAt = columns.findIndex((column) => TITLE_COLUMN.test(column))
  let above = { unit: '', title: '' }
  const lines = others.flatMap(([first = '', ...cells]) => {
    const unit = unitOf(first, counted)
    const title = cells[titleAt - 1] ?? ''
    const goesOn = !unit || unit === above.unit
    const texts = cells.filter((cell, at) => cell && (at !== titleAt - 1 || (goesOn && cell !== above.title)))
    if (goesOn) return unit || !first ? texts : [first, ...texts]
    above = { unit, title }
    const heading = `${unit} ${title}`.trim()
    // A table of contents has page numbers.
    return texts.every((cell) => /^\d{1,5}$/.test(cell)) ? [[heading, ...texts].join(' ')] : [heading, ...texts]
  })
  return lines.join('\n')
}

export function spreadManuscriptTables(text: string, hasNoOther = false): string {
  const tell = (rows: Rows) => tellManuscriptRows(rows, hasNoOther)
  const told = text.replace(TABBED_ROWS, (block) => tell(rowsOf(block)) ?? block)
  return /^[ \t]*\|/m.test(told) ? replaceTables(told, tell) : told
}
