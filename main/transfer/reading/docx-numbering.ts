// A word processor numbers headings and lists by itself. Their 第一章 or 1、 then stands nowhere in the document's text.
import { formatChineseNumber } from '@shared/text/unit-numbers'
import { attributeOf, elementsOf, settingOf } from './xml'

/** ① to ⑳. */
const CIRCLED = '①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳'
const ROMAN: readonly (readonly [string, number])[] = [
  ['m', 1000],
  ['cm', 900],
  ['d', 500],
  ['cd', 400],
  ['c', 100],
  ['xc', 90],
  ['l', 50],
  ['xl', 40],
  ['x', 10],
  ['ix', 9],
  ['v', 5],
  ['iv', 4],
  ['i', 1],
]
const HIGHEST_ROMAN = 3999

function toRoman(number: number): string {
  if (number > HIGHEST_ROMAN) return String(number)
  let left = number
  return ROMAN.map(([letters, value]) => {
    const count = Math.floor(left / value)
    left -= count * value
    return letters.repeat(count)
  }).join('')
}

/** Behind z follow aa and bb. */
const toLetters = (number: number) =>
  String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.min(Math.ceil(number / 26), 9))

/** The first kind whose name stands in that of the number's format. */
const FORMATS: readonly (readonly [RegExp, (number: number) => string])[] = [
  [/^ideographTraditional$/, (number) => '甲乙丙丁戊己庚辛壬癸'.charAt(number - 1)],
  [/^ideographZodiac$/, (number) => '子丑寅卯辰巳午未申酉戌亥'.charAt(number - 1)],
  [/enclosedCircle/i, (number) => CIRCLED.charAt(number - 1)],
  [/chinese|japanese|taiwanese|ideograph/i, formatChineseNumber],
  [/^decimalZero$/, (number) => String(number).padStart(2, '0')],
  [/^lowerLetter$/, toLetters],
  [/^upperLetter$/, (number) => toLetters(number).toUpperCase()],
  [/^lowerRoman$/, toRoman],
  [/^upperRoman$/, (number) => toRoman(number).toUpperCase()],
]

function formatNumber(number: number, format: string): string {
  const write = FORMATS.find(([name]) => name.test(format))?.[1] ?? String
  return (number > 0 && write(number)) || String(number)
}

interface List {
  /** The definition of each level. */
  levels: string[]
  /** The last number given on each level. */
  counts: (number | undefined)[]
}

function readLists(numbering: string): Map<string, List> {
  const definitions = new Map<string, List & { styleLink: string }>()
  const ofStyles = new Map<string, List>()
  for (const xml of elementsOf(numbering, 'abstractNum')) {
    const list = { levels: elementsOf(xml, 'lvl'), counts: [], styleLink: settingOf(xml, 'numStyleLink') }
    definitions.set(attributeOf(xml, 'abstractNumId'), list)
    ofStyles.set(settingOf(xml, 'styleLink'), list)
  }
  const lists = new Map<string, List>()
  for (const xml of elementsOf(numbering, 'num')) {
    const definition = definitions.get(settingOf(xml, 'abstractNumId'))
    // A list style has its levels in a definition of its own, which others only name.
    const shared = definition?.styleLink ? ofStyles.get(definition.styleLink) : definition
    if (!shared) continue
    // Lists of one definition count on together, unless one sets a start of its own.
    const counts: List['counts'] = []
    for (const override of elementsOf(xml, 'lvlOverride')) {
      const start = settingOf(override, 'startOverride')
      if (start) counts[Number(attributeOf(override, 'ilvl'))] = Number(start) - 1
    }
    lists.set(attributeOf(xml, 'numId'), counts.length ? { ...shared, counts } : shared)
  }
  return lists
}

const startOf = (level = '') => Number(settingOf(level, 'start') || 1)

/** Answers the function that is given every paragraph's properties in turn. Bullets are no numbers, and are left out. */
export function createLabeler(numbering: string): (properties: string) => string {
  const lists = readLists(numbering)
  return (properties) => {
    const { levels, counts } = lists.get(settingOf(properties, 'numId')) ?? { levels: [], counts: [] }
    const depth = Number(settingOf(properties, 'ilvl'))
    const level = levels[depth]
    if (!level) return ''
    counts[depth] = (counts[depth] ?? startOf(level) - 1) + 1
    for (const [index, deeper] of levels.entries()) {
      if (index > depth && settingOf(deeper, 'lvlRestart') !== '0') counts[index] = undefined
    }
    if (/^(?:bullet|none)$/.test(settingOf(level, 'numFmt'))) return ''
    // 1.2 also holds the number of the level above.
    const label = settingOf(level, 'lvlText').replace(/%(\d)/g, (_, place: string) => {
      const above = levels[Number(place) - 1] ?? ''
      return formatNumber(counts[Number(place) - 1] ?? startOf(above), settingOf(above, 'numFmt'))
    })
    const isClosed = /[、，）】]\s*$/.test(label) || settingOf(level, 'suff') === 'nothing'
    return label.trim() && label.trim() + (isClosed ? '' : ' ')
  }
}
