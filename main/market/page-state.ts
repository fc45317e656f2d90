// The data that a page of the sites carries for its own scripts.
import { asList, asRecord, parseJson, type UnknownRecord } from '@shared/values'
import { decodeHtml } from './page-text'

const MARKERS = ['window.__INITIAL_STATE__=', 'window.__INITIAL_STATE__ = ']

/** Just behind the object with which the text begins; -1 when there is none, or it never ends. */
export function findJsonObjectEnd(text: string): number {
  const start = text.length - text.trimStart().length
  if (text[start] !== '{') return -1
  let depth = 0
  let inString = false
  for (let at = start; at < text.length; at++) {
    const character = text[at]
    if (inString) {
      if (character === '\\') at++
      else if (character === '"') inString = false
    } else if (character === '"') inString = true
    else if (character === '{') depth++
    else if (character === '}' && --depth === 0) return at + 1
  }
  return -1
}

/** Null for a page without it. */
export function extractInitialState(html: string): UnknownRecord | null {
  for (const marker of MARKERS) {
    const at = html.indexOf(marker)
    if (at < 0) continue
    const text = html.slice(at + marker.length)
    const end = findJsonObjectEnd(text)
    if (end < 0) continue
    const state = parseJson(text.slice(0, end))
    return state === undefined ? null : asRecord(state)
  }
  return null
}

export function textForm(value: unknown): string {
  if (typeof value === 'string') return decodeHtml(value)
  return typeof value === 'number' ? String(value) : ''
}

export function firstString(...values: unknown[]): string {
  for (const value of values) {
    const text = textForm(value).trim()
    if (text) return text
  }
  return ''
}

export function firstArray(...values: unknown[]): readonly unknown[] {
  return values.map(asList).find((list) => list.length > 0) ?? []
}
