/** Pattern source of the number in 第十二章, 第105集 or 第３节. A circle often stands for 〇. */
export const UNIT_NUMBER_TOKEN_PATTERN = '[0-9０-９零〇○一二两兩三四五六七八九十百千万萬]+'

/** Stands before the unit's character: 第二节课, 第三回合 and 第三集团军 name no unit, but 第3集团圆 does. */
export const NO_OTHER_WORD = '(?![节節](?:[课課]|[车車][厢廂])|回合|集[团團](?![圆圓]))'

/** Stands behind the unit's character: 番外：第1集之后的庆功宴 is not episode 1. At the head the number is the title's own. */
export const NO_OTHER_UNIT = String.raw`(?:(?<=^\s*第[^第]*)|(?!\s*(?:[之以][前后]|[里的])))`

type UnitCharacter = '章' | '节' | '集' | '回' | '卷' | '组'

const NUMERALS = '零一二三四五六七八九'
const DIGITS = new Map([
  ...[...NUMERALS].map((numeral, value) => [numeral, value] as const),
  ['〇', 0],
  ['○', 0],
  ['两', 2],
  ['兩', 2],
])
const UNITS = new Map([
  ['十', 10],
  ['百', 100],
  ['千', 1000],
])
/** As in 一〇五. 两 never stands in such a number: 两三 are two or three. */
const DIGIT_BY_DIGIT = /^[\d零〇○一二三四五六七八九]{2,}$/
const ENGLISH_NUMERAL =
  'zero|one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|thirteen|fourteen|fifteen|sixteen|seventeen|eighteen|nineteen|twenty|thirty|forty|fifty|sixty|seventy|eighty|ninety'
const ENGLISH_NUMERALS = ENGLISH_NUMERAL.split('|')
/** Pattern source of the number in Episode 12 or EPISODE TWENTY-ONE. */
export const ENGLISH_NUMBER = `(?:[0-9０-９]+|(?:${ENGLISH_NUMERAL})(?:-(?:${ENGLISH_NUMERAL}))?)(?![\\w０-９])`
const ENGLISH_EPISODE = new RegExp(`(?:Episode\\s+|^\\s*EP\\.?\\s*)(${ENGLISH_NUMBER})`, 'i')

const unitPatterns = new Map<string, RegExp>()

function unitPattern(unit: UnitCharacter): RegExp {
  const pattern =
    unitPatterns.get(unit) ??
    new RegExp(`第\\s*(${UNIT_NUMBER_TOKEN_PATTERN})\\s*${NO_OTHER_WORD}${unit}${NO_OTHER_UNIT}`)
  unitPatterns.set(unit, pattern)
  return pattern
}

export function parseChineseInteger(token: string): number | undefined {
  let result = 0
  let section = 0
  let pending = 0
  for (const character of token) {
    const digit = DIGITS.get(character)
    const unit = UNITS.get(character)
    if (digit !== undefined) {
      pending = digit
      continue
    }
    if (unit) {
      section += (pending || 1) * unit
    } else if (character === '万' || character === '萬') {
      result += (section + pending) * 10000
      section = 0
    } else {
      return undefined
    }
    pending = 0
  }
  return result + section + pending
}

export function toAsciiDigits(text: string): string {
  return text.replace(/[０-９]/g, (digit) => String(digit.charCodeAt(0) - 0xff10))
}

const MIXED_AMOUNT = /(?<!\d)(?:\d+(?:\.\d+)?\s*(?:[百千]?万|[百千]))+(?:\d+(?![\d.]))?/g

function mixedAmount(text: string): number {
  const parts = [...text.matchAll(/(\d+(?:\.\d+)?)\s*([百千万]*)/g)]
  return parts.reduce((sum, [, number, unit]) => sum + Number(number) * (parseChineseInteger(`一${unit}`) ?? 1), 0)
}

/** Amounts in digits: 约两千五百字 as 约2500字, 1.2万 and 1万2千 as 12000. */
export function withDigits(text: string): string {
  return text
    .replace(MIXED_AMOUNT, (amount) => String(Math.round(mixedAmount(amount))))
    .replace(/[零〇一二两三四五六七八九十百千万]{2,}/g, (token) => String(parseChineseInteger(token)))
}

const NEXT_UNIT: Record<string, string> = { 百: '十', 千: '百', 万: '千' }

/**
 * As `withDigits`, of a length: 两千五 and 2k5 are 2500 there, and 1.2w is 12000. In 两千一章 and in the number of a unit,
 * the last one counts ones.
 */
export function withLengthInDigits(text: string): string {
  const named = text.replace(/(?<=\d)[kw](?![a-z])/gi, (letter) => (/k/i.test(letter) ? '千' : '万'))
  const shortened = /([百千万])([一二三四五六七八九1-9])(?![\d零〇一二两三四五六七八九十百千万章节集回])/g
  return withDigits(named.replace(shortened, (amount, unit: string) => amount + NEXT_UNIT[unit]))
}

/** Without them, 3,000 would be read as 3 or 000. */
export const THOUSANDS = /(?<=\d)[,，](?=\d{3}(?!\d))/g

const NUMERAL = '[零〇○一二两兩三四五六七八九十百千万萬]'
const NUMERALS_ALONE = new RegExp(String.raw`(?<!\d)${NUMERAL}+`, 'g')
const TYPED_AMOUNT = new RegExp(String.raw`-?\d+(?:\.\d+)?|${NUMERAL}`, 'g')

/** The number in what somebody typed for one: １２, 十二, 第12集, 1,500 and 2万字. Nothing where there are several: 3-5. */
export function readTypedNumber(text: string): number | undefined {
  const plain = text
    .normalize('NFKC')
    .replaceAll('−', '-')
    .replace(THOUSANDS, '')
    .replace(NUMERALS_ALONE, (token) => (/[百千万萬]/.test(token) ? token : `${parseUnitNumberToken(token) ?? token}`))
  const [amount, ...others] = withLengthInDigits(plain).match(TYPED_AMOUNT) ?? []
  const number = Number(amount)
  return others.length === 0 && Number.isFinite(number) ? number : undefined
}

/** A positive whole number in ASCII or full-width digits or Chinese numerals, which may stand for digits: 一〇五 is 105. */
export function parseUnitNumberToken(token: string): number | undefined {
  const text = toAsciiDigits(token.trim())
  if (/^[a-z]/i.test(text)) {
    const words = text.split('-').map((word) => ENGLISH_NUMERALS.indexOf(word.toLowerCase()))
    return words.every((at) => at > 0) ? words.reduce((sum, at) => sum + (at < 20 ? at : (at - 18) * 10), 0) : undefined
  }
  const digits = DIGIT_BY_DIGIT.test(text) ? text.replace(/\D/g, (digit) => `${DIGITS.get(digit)}`) : text
  const number = /^\d+$/.test(digits) ? Number(digits) : parseChineseInteger(digits)
  return number && Number.isSafeInteger(number) ? number : undefined
}

/** The 7 of "Episode 7", and of a title that begins with EP07. */
export function extractEnglishEpisodeNumber(title: string): number | undefined {
  return parseUnitNumberToken(ENGLISH_EPISODE.exec(title)?.[1] ?? '')
}

/** The number of the first 第N<unit> anywhere in the title. */
export function extractNumberedUnit(title: string, unit: UnitCharacter): number | undefined {
  const token = unitPattern(unit).exec(title)?.[1]
  if (token) return parseUnitNumberToken(token)
  return unit === '集' ? extractEnglishEpisodeNumber(title) : undefined
}

/** Writes a leading 第 十二 集 as 第12集. */
export function normalizeNumberedUnitTitle(title: string, unit: UnitCharacter): string {
  return title.replace(unitPattern(unit), (prefix, token: string, offset: number) =>
    offset === 0 ? `第${parseUnitNumberToken(token) ?? token}${unit}` : prefix,
  )
}

/** Chinese numerals from 1 to 9999. */
export function formatChineseNumber(number: number): string {
  if (!Number.isInteger(number) || number < 1 || number > 9999) return String(number)
  const digits = [...String(number)]
  const places = ['千', '百', '十', ''].slice(-digits.length)
  const numeral = digits.map((digit, at) => NUMERALS.charAt(Number(digit)) + (digit === '0' ? '' : places[at])).join('')
  return numeral.replace(/零+/g, '零').replace(/零$/, '').replace(/^一十/, '十')
}

/** The number as its neighbour's is written: 009 is followed by 010, 一一九 by 一二〇, and 一百一十九 by 一百二十. */
export function formatNumberLike(number: number, neighbour: string): string {
  if (/\d/.test(toAsciiDigits(neighbour))) {
    return neighbour.startsWith('0') ? String(number).padStart(neighbour.length, '0') : String(number)
  }
  if (!DIGIT_BY_DIGIT.test(neighbour)) return formatChineseNumber(number)
  const [zero = '〇'] = /[零○]/.exec(neighbour) ?? []
  return String(number).replace(/\d/g, (digit) => (digit === '0' ? zero : NUMERALS.charAt(Number(digit))))
}
