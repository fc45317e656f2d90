// Which episode of a show a heading or a file name speaks of.
import { parseChineseInteger, toAsciiDigits } from '@shared/text/unit-numbers'
import { findUnitTitle } from '@shared/text/unit-titles'

const MAX_EPISODE_NUMBER = 9999

const afterWord = (word: string) => new RegExp(`(?:^|[^a-z\\d])${word}[\\s._-]*(\\d+)`, 'i')
/** Episode 3, EP03 or E03. */
const MARKED_NUMBERS = ['episode', 'ep', 'e'].map(afterWord)

const inRange = (number = 0) => (number >= 1 && number <= MAX_EPISODE_NUMBER ? number : undefined)

/** Unlike in the number of a chapter, a numeral with 万 is none. */
export function parseEpisodeNumberToken(token: string): number | undefined {
  const text = toAsciiDigits(token).replace(/\s/g, '')
  if (/^\d+$/.test(text)) return inRange(Number(text))
  if (/[十百千万]/.test(text)) return text.includes('万') ? undefined : inRange(parseChineseInteger(text))
  return Number(text.replace(/./gu, (digit) => `${parseChineseInteger(digit)}`)) || undefined
}

/** The name alone, without folders and extension, with ASCII digits. */
export function bareFileName(fileName: string): string {
  const name = toAsciiDigits(fileName).split(/[\\/]/).at(-1) ?? ''
  return name.replace(/\.[a-z\d]{1,8}$/i, '').trim()
}

/** The number that a bare file name marks as an episode's. */
export function findMarkedEpisodeNumber(name: string): number | undefined {
  const numbers = MARKED_NUMBERS.map((pattern) => Number(pattern.exec(name)?.[1]))
  const { number, last } = findUnitTitle(name, '集') ?? {}
  return [last ? undefined : number, ...numbers].map(inRange).find(Boolean)
}

export function extractEpisodeNumberFromFileName(fileName: string): number | undefined {
  const name = bareFileName(fileName)
  return findMarkedEpisodeNumber(name) ?? (/^\d+$/.test(name) ? inRange(Number(name)) : undefined)
}
