// The lines that stand above the units of a plan: 第二幕, 下部, 阶段三（第4-6集）, 四、付费点. No list could hold what authors call
// them. But they count up around the units, name those that follow, or look like a line above the first unit.
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER, parseUnitNumberToken } from '@shared/text/unit-numbers'
import { UNIT_CHARACTERS } from '@shared/text/unit-titles'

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
const NAME_AND_PLOT = /^([^：:。！？!?；;，,]{2,30})[：:]\s*(.{16,}|.*[。！？!?；;，,].*)$/
const MARKS = /^(?:[\s#*]|[\p{S}【〖[●■](?<![+△▲<>|]))+/u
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
  [new RegExp(`^(${NUMBER})[、.．](?!\\d)`), (token) => counted('、', token)],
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

/** Whether 第三卷 goes on with 第二卷. */
export const areCountedAlike = (one: string, other: string) =>
  readCount(one, GROUPS) !== undefined && readCount(one, GROUPS)?.form === readCount(other, GROUPS)?.form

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

/** How a line looks that has no number: # by its depth, 【】, ■ or bold print. */
function lookOf(line: string): string | undefined {
  const text = line.trim()
  return (
    /^#{1,6}(?=\s)/.exec(text)?.[0] ??
    (/^【[^】]*】$/.test(text) ? '【】' : undefined) ??
    (/^\*\*[^*]+\*\*[：:]?$/.test(text) ? '**' : undefined) ??
    /^[\p{So}■●◆▍▌](?<![△▲])/u.exec(text)?.[0]
  )
}

/** In a plan with these units. A line that stands above the first of them is told only where others go on with it. */
export function findOuterLines(text: string, units: readonly Unit[]): OuterLine[] {
  const numbers = new Map(units.map((unit, at) => [unit.index, { ...unit, at }]))
  const outer = new Map<number, OuterLine>()
  const above = new Map<string, { count: Count; line: OuterLine }>()
  const inside = new Map<string, { count: Count; at: number }>()
  const looks = new Map<string, OuterLine>()
  const depth = Math.max(
    0,
    ...units.map(({ index }) => /^\s*(#*)/.exec(text.slice(index, index + 20))?.[1]?.length ?? 0),
  )
  const lines = [...text.matchAll(/^.*\S.*$/gm)]
  const times = new Map<string, number>()
  for (const [line] of lines) times.set(line.trim(), (times.get(line.trim()) ?? 0) + 1)
  const labels = new Set(lines.flatMap(([line]) => ((times.get(line.trim()) ?? 0) > 1 && lookOf(line)) || []))
  let unitsAbove = 0
  let hasRanges = false
  for (const { 0: line, index } of lines) {
    const unit = numbers.get(index)
    const range = rangeOf(line)
    const next = units[(unit?.at ?? unitsAbove - 1) + 1]?.number ?? 0
    const group = readCount(line, GROUPS)
    // 怀表（第4-6集） may be told of an episode, where no other line names several.
    const isTold = range && (hasRanges || group || unitsAbove === 0 || BEGINS_WITH_NUMBER.test(plainLine(line)))
    const names = isTold && range[0] <= next && next <= range[1]
    if (names) hasRanges = true
    if (unit) unitsAbove = unit.at + 1
    if (unit && !names) continue
    const [, name] = NAME_AND_PLOT.exec(plainLine(line)) ?? []
    const isTitle = !!name || (plainLine(line).length <= LONGEST && !PROSE.test(plainLine(line)))
    const count = group ?? readCount(line, PARTS)
    const found = { line, index, isGroup: !!group || !!names }
    const look = lookOf(line)
    if (names) outer.set(index, found)
    if (!isTitle) continue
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
    } else if (count) inside.set(count.form, { count, at: unitsAbove })
  }
  return [...outer.values()].sort((a, b) => a.index - b.index)
}

/** The title of 第二阶段：她当众摘下戒指。, and what the line tells besides. */
export function splitOuterLine(line: string): { title: string; plot: string } {
  const text = line.replace(/^【([^【】]*)】$/, '$1')
  const [, title = text, plot = ''] = NAME_AND_PLOT.exec(text) ?? []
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
 * Marks the volumes of a book, whatever they are called, as the headings of Markdown are marked: 第二部 归来 and 下篇. They stand right
 * above a chapter and count up, or one alone stands above the first. The number of lines stays.
 */
export function withMarkedVolumes(text: string, isUnit: (line: string) => boolean): string {
  const found = [...text.matchAll(MAY_COUNT)].flatMap(({ 0: line, index }) => {
    const count = !isUnit(line) && !PROSE.test(plainLine(line)) && readCount(line, GROUPS)
    if (!count) return []
    const below = /\S.*/.exec(text.slice(index + line.length, index + line.length + 400))?.[0] ?? ''
    return isUnit(below) ? [{ line, index, count }] : []
  })
  if (found.length < 2) return text
  const first = [...text.slice(0, found[1]?.index).matchAll(/^.*第.*$/gm)].find(([line]) => isUnit(line))?.index ?? 0
  const volumes = new Map<string, typeof found>()
  for (const one of found) {
    const before = volumes.get(one.count.form) ?? []
    const isNext = before.length === 0 ? one.index < first : follows(before.at(-1)?.count, one.count)
    // A table of contents has them, too.
    if (isNext || before.some(({ line }) => line.trim() === one.line.trim()))
      volumes.set(one.count.form, [...before, one])
  }
  const places = new Set([...volumes.values()].flatMap((all) => (all.length > 1 ? all.map(({ index }) => index) : [])))
  return places.size === 0
    ? text
    : text.replace(MAY_COUNT, (line, index: number) => (places.has(index) ? `## ${line.trim()}` : line))
}
