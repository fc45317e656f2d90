// A word processor can number the headings by itself. Their 第一章 then stands nowhere in the document's text.
import { formatChineseNumber } from '@shared/text/unit-numbers'
import { attributeOf, elementsOf, settingOf } from './xml'

const UNIT_LABEL = /^第\s*%\d\s*[章回节集话卷组]/
const CHINESE_FORMAT = /chinese|japanese|taiwanese|ideograph/i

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

/** Answers the function that is given every paragraph's properties in turn. It labels chapters and volumes only. */
export function createUnitLabeler(numbering: string): (properties: string) => string {
  const lists = readLists(numbering)
  return (properties) => {
    const { levels, counts } = lists.get(settingOf(properties, 'numId')) ?? { levels: [], counts: [] }
    const depth = Number(settingOf(properties, 'ilvl'))
    const level = levels[depth]
    if (!level) return ''
    const count = (counts[depth] ?? Number(settingOf(level, 'start') || 1) - 1) + 1
    counts[depth] = count
    for (const [index, deeper] of levels.entries()) {
      if (index > depth && settingOf(deeper, 'lvlRestart') !== '0') counts[index] = undefined
    }
    const label = settingOf(level, 'lvlText')
    const number = CHINESE_FORMAT.test(settingOf(level, 'numFmt')) ? formatChineseNumber(count) : String(count)
    return UNIT_LABEL.test(label) ? `${label.replace(/%\d/, number).trim()} ` : ''
  }
}
