/** One pattern from vocabulary rows, each a run of alternatives separated by "|". Latin letters match in any case. */
export function anyOf(...rows: string[]): RegExp {
  return new RegExp(rows.join('|'), 'i')
}

export type RewriteTable = readonly (readonly [pattern: RegExp, replacement: string])[]

/** Applies the rows in order, each to the output of the one before. The patterns must be global. */
export function rewrite(text: string, table: RewriteTable): string {
  return table.reduce((current, [pattern, replacement]) => current.replace(pattern, replacement), text)
}
