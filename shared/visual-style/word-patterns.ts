/** One pattern from vocabulary rows, each a run of alternatives separated by "|". Latin letters match in any case. */
export function anyOf(...rows: string[]): RegExp {
  return new RegExp(rows.join('|'), 'i')
}

const FIRST_PRIVATE_CHARACTER = 0xe000

export type RewriteTable = readonly (readonly [pattern: RegExp, replacement: string])[]

/** Applies the rows in order, each to the output of the one before. The patterns must be global. */
export function rewrite(text: string, table: RewriteTable): string {
  return table.reduce((current, [pattern, replacement]) => current.replace(pattern, replacement), text)
}

/** Changes a text, but no name in it: a card called 粗布包袱 keeps that name in every order. */
export function exceptNames(text: string, names: readonly string[] = [], change: (text: string) => string): string {
  const held = names.filter((name) => name && change(name) !== name).toSorted((a, b) => b.length - a.length)
  const placeholder = (index: number) => String.fromCodePoint(FIRST_PRIVATE_CHARACTER + index)
  const hidden = held.reduce((current, name, index) => current.replaceAll(name, placeholder(index)), text)
  return held.reduce((current, name, index) => current.replaceAll(placeholder(index), name), change(hidden))
}
