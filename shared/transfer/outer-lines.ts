// The lines that stand above the units of a plan: 第二幕, 下部, 阶段三（第4-6集）, 四、付费点. No list could hold what authors call
// them. But they count up around the units, name those that follow, or look like a line above the first unit.
import type { ProjectKind } from '@shared/projects/types'
import { extractUnitHeading, isNamedUnitHeading, stripImportedLinePrefix } from '@shared/text/headings'
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER, parseUnitNumberToken } from '@shared/text/unit-numbers'
import { readUnitTitle, UNIT_CHARACTERS } from '@shared/text/unit-titles'
import { groupBy } from '@shared/values'

interface Unit {
  index: number
  number?: number | undefined
}

interface Count {
  /** What is counted. */
  form: string
  number: number
}

export interface OuterLine {
  line: string
  index: number
  /** 四、付费点 and 【人物】 may hold notes. A group holds units, even if they are still to be planned. */
  isGroup: boolean
}

const LONGEST = 60
const PROSE = /[。！？!?；;…～~“”]|[，,]$/
const SET_OFF = '(?=$|[\\s：:、.．·—–\\-（(【[])'
/** 第二阶段：她当众摘下戒指。 tells the plot on the same line. */
const NAME_AND_PLOT = /^([^：:。！？!?；;，,]{2,30})[：:]\s*((?:\p{ASCII}*\P{ASCII}){16}.*|.*[。！？!?；;，,].*)$/u
const MARKS = /^(?:[\s#*\p{M}\p{Cf}]|[\p{S}【〖[●■](?<![+△▲<>|]))+/u
const ORDER = '上中下'

const counted = (form: string, token = '') => {
  const number = parseUnitNumberToken(token)
  return number ? { form, number } : undefined
}

const GROUPS: readonly [RegExp, (...found: string[]) => Count | undefined][] = [
  [new RegExp(`^第\\s*(${NUMBER})\\s*(\\p{Script=Han})`, 'u'), (token, word) => counted(`第${word}`, token)],
  [new RegExp(`^(\\p{L}{1,8}?)\\s*(${NUMBER})${SET_OFF}`, 'u'), (word, token) => counted(`${word}`, token)],
  [
    new RegExp(`^([${ORDER}])(\\p{Script=Han})${SET_OFF}`, 'u'),
    (place = '', word) => ({ form: `${ORDER}${word}`, number: ORDER.indexOf(place) + 1 }),
  ],
]
const PARTS: typeof GROUPS = [
  [new RegExp(`^[（(](${NUMBER})[）)]`), (token) => counted('（）', token)],
  // Parts of a plan have numerals, the beats of an episode digits.
  [new RegExp(`^(${NUMBER})[、.．](?!\\d)`), (token) => counted(/\d/.test(token) ? '1.' : '一、', token)],
]

const plainLine = (line: string) => line.trim().replace(MARKS, '')

function readCount(line: string, forms: typeof GROUPS): Count | undefined {
  const text = plainLine(line)
  for (const [pattern, read] of forms) {
    const [whole, ...found] = pattern.exec(text) ?? []
    if (whole !== undefined) return read(...found)
  }
  return undefined
}

const follows = (before: Count | undefined, next: Count) =>
  before !== undefined &&
  (next.number === before.number + 1 || (next.form.startsWith(ORDER) && next.number > before.number))

const RANGE = `第?\\s*(${NUMBER})\\s*${UNIT_CHARACTERS}?\\s*[-–—~～至到]+\\s*第?\\s*(${NUMBER})\\s*${UNIT_CHARACTERS}`
/** 第4-6集：掉马 or 掉马（4-6集）, but not 第4-6集回收的伏笔. */
const RANGE_LINE = new RegExp(`^[（(]?${RANGE}${SET_OFF}|^(?![-+•]).*[（(【[]\\s*${RANGE}\\s*[）)】\\]，,]`)

const BEGINS_WITH_NUMBER = new RegExp(`^[（(【[]?第?\\s*${NUMBER}`)

function rangeOf(line: string): [first: number, last: number] | undefined {
  const found = RANGE_LINE.exec(plainLine(line))?.slice(1).filter(Boolean) ?? []
  const [first, last] = found.map(parseUnitNumberToken)
  return first && last && first < last ? [first, last] : undefined
}

/** Whether 第三卷 goes on with 第二卷, or 二、掉马（21-50集） with 一、闪婚（1-20集）. */
export function areCountedAlike(one: string, other: string): boolean {
  const [form, otherForm] = [one, other].map((line) => readCount(line, GROUPS)?.form ?? (rangeOf(line) && 'range'))
  return form !== undefined && form === otherForm
}

/** In a plan that tells no single unit, the lines whose ranges go on with each other. */
function findRanges(text: string): OuterLine[] {
  const found: OuterLine[] = []
  let next = 0
  for (const { 0: line, index } of text.matchAll(/^.*\S.*$/gm)) {
    const [first, last] = rangeOf(line) ?? []
    if (!first || !last || (next && first !== next)) continue
    found.push({ line, index, isGroup: true })
    next = last + 1
  }
  return found.length > 1 ? found : []
}

/** What opens notes wherever it stands alone. */
const ASIDE =
  /^(?:(?:主要|核心)(?:人物|角色)|(?:人物|角色)(?:小传|设定|介绍|简介|档案|关系|表)|世界观(?:设定)?|背景设定|伏笔(?:总?表|清单|汇总|一览)|时间线)[】\]]?[：:]?$/

/** How a line looks that has no number: # by its depth, 【】, bold print, ■ or any little picture. */
function lookOf(line: string): string | undefined {
  const text = line.trim()
  return (
    /^#{1,6}(?=\s)/.exec(text)?.[0] ??
    (/^【[^】]*】$/.test(text) ? '【】' : undefined) ??
    (/^\*\*[^*]+\*\*[：:]?$/.test(text) ? '**' : undefined) ??
    (/^\p{Extended_Pictographic}/u.test(text) ? 'picture' : undefined) ??
    /^[\p{So}■●◆▍▌](?<![△▲])/u.exec(text)?.[0]
  )
}

const nameOf = (line: string) => plainLine(line).split(/[】：:]/, 1)[0] ?? ''

/** Labels within units look so, as in 【钩子】: they stand there by one name, or in most units. */
function findLabels(lines: readonly { line: string; unitsAbove: number }[], unitCount: number): Set<string> {
  const named = groupBy(lines, ({ line }) => nameOf(line))
  const looks = groupBy(lines, ({ line }) => lookOf(line) ?? '')
  const isLabel = (alike: typeof lines) =>
    alike.some(({ line }) => (named.get(nameOf(line))?.length ?? 0) > 1) ||
    new Set(alike.flatMap(({ unitsAbove: at }) => (at > 0 && at < unitCount ? at : []))).size > (unitCount - 1) / 2
  return new Set([...looks].flatMap(([look, alike]) => (isLabel(alike) ? look : [])))
}

/** In a plan with these units. A line that stands above the first of them is told only where others go on with it. */
export function findOuterLines(text: string, units: readonly Unit[]): OuterLine[] {
  if (units.length === 0) return findRanges(text)
  const places = new Map(units.map(({ index }, at) => [index, at]))
  let unitsAbove = 0
  const lines = [...text.matchAll(/^.*\S.*$/gm)].map(({ 0: line, index }) => {
    const isUnit = places.has(index)
    unitsAbove = (places.get(index) ?? unitsAbove - 1) + 1
    return { line, index, isUnit, unitsAbove }
  })
  const others = lines.filter(({ isUnit }) => !isUnit)
  const labels = findLabels(others, units.length)
  const depth = Math.max(
    0,
    ...lines.map(({ line, isUnit }) => (isUnit ? (/^\s*(#*)/.exec(line)?.[1]?.length ?? 0) : 0)),
  )
  const isAside = ({ line }: { line: string }) => ASIDE.test(plainLine(line))
  // Where each unit has such a line, it speaks of the unit.
  const hasAsides = new Set(others.filter(isAside).map(({ line }) => line)).size === others.filter(isAside).length
  const outer = new Map<number, OuterLine>()
  const above = new Map<string, { count: Count; line: OuterLine }>()
  const inside = new Map<string, { count: Count; at: number }>()
  const looks = new Map<string, OuterLine>()
  let hasRanges = false
  let named: { index: number; unitsAbove: number } | undefined
  for (const { line, index, isUnit, unitsAbove } of lines) {
    const plain = plainLine(line)
    const range = rangeOf(line)
    const next = units[unitsAbove]?.number ?? 0
    const group = readCount(line, GROUPS)
    // 怀表（第4-6集） may be told of an episode, where no other line names several.
    const isRange = range && (group || BEGINS_WITH_NUMBER.test(plain))
    const isTold = range && (isRange || hasRanges || unitsAbove === 0)
    const names = isTold && range[0] <= next && next <= range[1]
    const found = { line, index, isGroup: !!group || !!names }
    if (names) {
      hasRanges = true
      outer.set(index, found)
      named = { index, unitsAbove }
    } else if (isRange && named?.unitsAbove === unitsAbove && unitsAbove < units.length) {
      // An overview names all groups, and then tells the units.
      outer.delete(named.index)
    }
    const isShort = plain.length <= LONGEST && !PROSE.test(plain)
    if (isUnit || !(isShort || NAME_AND_PLOT.test(plain))) continue
    const count = group ?? readCount(line, PARTS)
    const look = isShort ? lookOf(line) : undefined
    const before = count && above.get(count.form)
    const inner = count && inside.get(count.form)
    const isInner = count && inner?.at === unitsAbove && follows(inner.count, count)
    if (unitsAbove === 0) {
      if (count) above.set(count.form, { count, line: found })
      if (look) looks.set(look, found)
    } else if (before && !isInner && follows(before.count, count)) {
      outer.set(before.line.index, before.line).set(index, found)
      above.set(count.form, { count, line: found })
    } else if (look && !labels.has(look) && (looks.has(look) || (look.startsWith('#') && look.length <= depth))) {
      const first = looks.get(look)
      if (first) outer.set(first.index, first)
      outer.set(index, found)
    } else if (hasAsides && isAside({ line })) outer.set(index, found)
    else if (count) inside.set(count.form, { count, at: unitsAbove })
  }
  return [...outer.values()].sort((a, b) => a.index - b.index)
}

/** The title of 第二阶段：她当众摘下戒指。, and what the line tells besides. */
export function splitOuterLine(line: string): { title: string; plot: string } {
  const text = line.replace(/^【([^【】]*)】$/, '$1')
  // 第三卷：长明（第11-15章，待细化） is a name.
  const isTold = NAME_AND_PLOT.test(text.replace(/[（(][^（）()]*[）)]$/, ''))
  const [, title = text, plot = ''] = (isTold && NAME_AND_PLOT.exec(text)) || []
  return { title, plot }
}

/** Which lines of a plan are told of none of its units: from one that stands above several to the next unit. */
export function findLinesOfNoUnit(lines: readonly string[], units: ReadonlyMap<number, number>): Set<number> {
  const starts: number[] = []
  let start = 0
  for (const line of lines) {
    starts.push(start)
    start += line.length + 1
  }
  const outer = findOuterLines(
    lines.join('\n'),
    [...units].map(([at, number]) => ({ index: starts[at] ?? 0, number })),
  )
  const places = new Set(outer.map(({ index }) => index))
  const found = new Set<number>()
  let isOutside = false
  for (const [at, start] of starts.entries()) {
    if (places.has(start) || units.has(at)) isOutside = places.has(start)
    if (isOutside) found.add(at)
  }
  return found
}

/** Their first characters alone: a book has millions of lines. */
const MAY_COUNT = new RegExp(
  `^[^\\S\\n]*(?:[#*【]{1,8}[^\\S\\n]*)?(?:第[^\\S\\n]*${NUMBER}|[${ORDER}]).{1,${LONGEST}}$`,
  'gmu',
)

/**
 * The volumes of a manuscript, whatever they are called: 第二部 归来 or 下篇. They stand right above a unit and name it in a
 * range, or count up from one that stands above the first.
 */
export function findVolumeLines(text: string, kind: ProjectKind): OuterLine[] {
  const isUnit = (line: string) =>
    extractUnitHeading(line, kind) !== undefined || (kind === 'novel' && isNamedUnitHeading(line))
  const places = new Set<number>()
  const lines = [...text.matchAll(MAY_COUNT)]
  const found = lines.flatMap(({ 0: line, index }) => {
    const below = /\S.*/.exec(text.slice(index + line.length, index + line.length + 400))?.[0] ?? ''
    if (!isUnit(below) || PROSE.test(plainLine(line))) return []
    const [own, next] = [line, below].map((heading) => readUnitTitle(stripImportedLinePrefix(heading)))
    // 第一集 above 第一章 is a volume.
    if (isUnit(line) && (!own || !next || own.last || own.unit === next.unit)) return []
    const [start = 0, end = 0] = rangeOf(line) ?? []
    if (next && start <= next.number && next.number <= end) places.add(index)
    const count = readCount(line, GROUPS)
    return count ? { line, index, count } : []
  })
  const above = new Set(found.map(({ index }) => index))
  const headings = [...text.slice(0, found[1]?.index).matchAll(/^.*第.*$/gm)]
  const first = headings.find(({ 0: line, index }) => isUnit(line) && !above.has(index))?.index ?? 0
  const volumes = new Map<string, typeof found>()
  for (const one of found.length > 1 ? found : []) {
    const before = volumes.get(one.count.form) ?? []
    const isNext = before.length === 0 ? one.index < first : follows(before.at(-1)?.count, one.count)
    // A table of contents has them, too.
    if (isNext || before.some(({ line }) => line.trim() === one.line.trim()))
      volumes.set(one.count.form, [...before, one])
  }
  const unitOf = (line: string) => readUnitTitle(stripImportedLinePrefix(line))?.unit
  for (const all of volumes.values()) {
    const unit = unitOf(all[0]?.line ?? '')
    // Where one of them has a text of its own, all are units.
    const areUnits = unit && lines.filter(([line]) => unitOf(line) === unit).length > all.length
    if (all.length > 1 && !areUnits) for (const { index } of all) places.add(index)
  }
  return lines.flatMap(({ 0: line, index }) => (places.has(index) ? { line, index, isGroup: true } : []))
}
