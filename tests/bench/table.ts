export interface Figure {
  name: string
  value: number
  /** Milliseconds unless it is named. */
  unit?: string
  /** What the machine needs for the bare work, and what that work is. */
  reference?: number
  against?: string
  /** The most that is allowed: of the ratio where there is a reference, else of the value. */
  atMost?: number
}

const amount = (value: number, unit = 'ms') => `${value.toFixed(unit === 'ms' && value < 20 ? 1 : 0)} ${unit}`

export function isMissed({ value, reference = 1, atMost }: Figure): boolean {
  return atMost !== undefined && !(value / reference <= atMost)
}

function cellsOf(figure: Figure): string[] {
  const { name, value, unit, reference, against, atMost } = figure
  const limit = reference === undefined ? `${atMost} ${unit ?? 'ms'}` : `${atMost}×`
  return [
    name,
    amount(value, unit),
    reference === undefined ? '' : `${amount(reference, unit)} ${against}`,
    reference === undefined ? '' : `${(value / reference).toFixed(2)}×`,
    atMost === undefined ? '' : `≤ ${limit}`,
    atMost === undefined ? '' : isMissed(figure) ? 'MISSED' : 'met',
  ]
}

export function formatTable(figures: Figure[]): string {
  const head = ['', 'measured', 'the machine needs', 'ratio', 'target', '']
  const rows = [head, ...figures.map(cellsOf)]
  const widths = head.map((_, column) => Math.max(...rows.map((row) => row[column]!.length)))
  const pad = (cell: string, column: number) =>
    column === 1 || column === 3 ? cell.padStart(widths[column]!) : cell.padEnd(widths[column]!)
  return rows.map((row) => row.map(pad).join('  ').trimEnd()).join('\n')
}
