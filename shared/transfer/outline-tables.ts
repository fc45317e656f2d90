// Chat models like to tell an outline as a table with a row for each unit, where the importers look for headings.
import { tableBlocks } from '@shared/storyboard/units/tables'
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER } from '@shared/text/unit-numbers'

const RULE = /^[ \t]*\|[ \t:|-]+$/gm
const UNIT_CELL = new RegExp(`^第\\s*${NUMBER}\\s*[集章回话]`)
const NUMBER_CELL = new RegExp(`^${NUMBER}$`)
const TITLE_COLUMN = /标题|[集章]名|名称/
const PLOT_COLUMN = /剧情|情节|内容|梗概/

/** 第1集 of 第1集, and of a 1 under 集数. */
function unitOf(cell: string, column: string): string {
  const unit = /[集章回]|(?<![电对])话/.exec(column)?.[0]
  if (UNIT_CELL.test(cell)) return cell
  return unit && NUMBER_CELL.test(cell) ? `第${cell}${unit}` : ''
}

function tellRow(columns: readonly string[], [first = '', ...others]: readonly string[]): string {
  const unit = unitOf(first, columns[0] ?? '')
  if (!unit) return [first, ...others].filter(Boolean).join(' ')
  const cells = others.map((text, at) => ({ text, column: columns[at + 1] ?? '' })).filter(({ text }) => text)
  const title = cells.find(({ column }) => TITLE_COLUMN.test(column))
  const body = cells
    .filter((cell) => cell !== title)
    .map(({ text, column }) => (column && !PLOT_COLUMN.test(column) ? `${column}：${text}` : text))
  return [`${unit} ${title?.text ?? ''}`.trim(), ...body].join('\n')
}

/** The text with a heading for each row that tells a unit, and its other cells below. */
export function spreadOutlineTables(text: string): string {
  // The reader of tables asks for three dashes, of which models write as few as one.
  const source = text.replace(RULE, (rule) => rule.replace(/-+/g, '---'))
  let result = ''
  let position = 0
  for (const { start, end, header, rows } of tableBlocks(source)) {
    const [first = [], ...others] = [header, ...rows].map((row) =>
      row.map((cell) => cell.replaceAll('**', '').replace(/<br\s*\/?>/gi, '\n')),
    )
    // Some tables begin with their first unit.
    const hasHeader = !UNIT_CELL.test(first[0] ?? '')
    const columns = hasHeader ? first : []
    const told = hasHeader ? others : [first, ...others]
    if (!told.some(([cell = '']) => unitOf(cell, columns[0] ?? ''))) continue
    result += `${source.slice(position, start)}${told.map((row) => tellRow(columns, row)).join('\n\n')}\n`
    position = end
  }
  return result ? result + source.slice(position) : text
}
