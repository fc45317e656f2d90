/** A prompt block: one line per non-empty text. */
export function joinLines(lines: readonly string[]): string {
  return lines.filter(Boolean).join('\n')
}

/** A negative prompt from groups of terms that are themselves separated by "、". */
export function negativeList(...groups: string[]): string {
  return `${groups.join('、')}。`
}
