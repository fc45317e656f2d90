// Traditional and simplified characters. A model that is asked in one script often answers a text of the other in it.

import { isRecord } from '@shared/values'
import traditionalToSimplified from 'opencc-js/dict/TSCharacters'

/** Characters that differ by custom: the table keeps them apart. */
const FURTHER_PAIRS = '著 着|帳 账|帐 账|妳 你'

/** Only characters of one unit each, so that positions stay. */
const SIMPLIFIED = new Map(
  `${traditionalToSimplified}|${FURTHER_PAIRS}`.split('|').flatMap((pair) => {
    const [traditional = '', simplified = ''] = pair.split(' ')
    return traditional.length === 1 && simplified.length === 1 ? [[traditional, simplified] as const] : []
  }),
)
const TRADITIONAL = new RegExp(`[${[...SIMPLIFIED.keys()].join('')}]`, 'g')

/** The form in which texts of both scripts are compared and searched for words. It moves no position. */
export function toSimplified(text: string): string {
  return text.replace(TRADITIONAL, (character) => SIMPLIFIED.get(character) ?? character)
}

/** Models also change the quotation marks, most of all inside JSON. */
const comparable = (text: string) => toSimplified(text).replace(/[「」『』“”‘’']/g, '"')

/** Gives a text as the source writes it, if it stands there in the other script or with other quotation marks. */
export function spellingOf(source: string): (text: string) => string {
  const comparableSource = comparable(source)
  if (comparableSource === source) return (text) => text
  return (text) => {
    // One character alone may stand for several: 后 for 後, 干 for 乾.
    if (text.length < 2 || source.includes(text)) return text
    const at = comparableSource.indexOf(comparable(text))
    return at < 0 ? text : source.slice(at, at + text.length)
  }
}

/** The same for all texts of a model's answer: its names, titles and quotations. */
export function inSpellingOf(source: string, answer: unknown): unknown {
  const spell = spellingOf(source)
  function respelled(value: unknown): unknown {
    if (typeof value === 'string') return spell(value)
    if (Array.isArray(value)) return value.map(respelled)
    if (!isRecord(value)) return value
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, respelled(member)]))
  }
  return respelled(answer)
}
