// What every prompt of the fusion studio uses to keep its material short, however long the project is.
import { noteWithin } from '@shared/ai/context-budget'
import { asList, scalarText } from '@shared/values'

/** The start of a text, on one line. */
export function compactText(value: unknown, max: number): string {
  return scalarText(value).replace(/\s+/g, ' ').slice(0, max).trimEnd()
}

/** The end of a text, on one line. */
export function compactTail(value: unknown, max: number): string {
  return compactText(scalarText(value).slice(-max), max)
}

/** Of a list's texts, those that say something. */
export function compactTexts(value: unknown, max: number, maxItems: number): string[] {
  return asList(value)
    .flatMap((entry) => compactText(entry, max) || [])
    .slice(0, maxItems)
}

/** For what is said of the part that is left out. */
const NOTE_LENGTH = 24

/** Source text keeps its lines, as they tell who speaks, and its end, where it comes to its point. */
export function compactExcerpt(text: string, max: number): string {
  const lines = text
    .replace(/[^\S\n]+/g, ' ')
    .replace(/\s*\n\s*/g, '\n')
    .trim()
  return lines.length > max ? noteWithin(lines, max - NOTE_LENGTH) : lines
}

/** The named members, each cut to its limit. */
export function compactFields<Name extends string>(
  entry: { readonly [Member in NoInfer<Name>]?: unknown },
  limits: Readonly<Record<Name, number>>,
): Record<Name, string> {
  const compacted = { ...limits } as Record<Name, unknown>
  for (const name in limits) compacted[name] = compactText(entry[name], limits[name])
  return compacted as Record<Name, string>
}
