// How a plan is divided. A line that stands above several units says so: 第二幕 掉马, 二、掉马, 掉马（4-6集）. So does the heading
// of notes behind the last one: 付费点设计. Any other line stays in the plot where it stands.
import type { ProjectKind } from '@shared/projects/types'
import { classifyVolumeHeading, readStage } from '@shared/text/headings'
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER, parseUnitNumberToken } from '@shared/text/unit-numbers'
import { UNIT_CHARACTERS } from '@shared/text/unit-titles'
import { groupBy, uniqueBy } from '@shared/values'

interface Count {
  /** What is counted. */
  form: string
  first: number
  last: number
}

/** Of the units that the lines of a plan tell. */
type Numbers = readonly (number | undefined)[]

interface CountedLine extends Count {
  at: number
  unitsAbove: number
}

const MARKS = /^(?:[\s#*\p{M}\p{Cf}]|[\p{S}【〖[●■](?<![+△▲<>|]))+/u
/** 第4-6集：掉马 or 掉马（4-6集）, but not 第4-6集回收的伏笔. */
const RANGE = new RegExp(
  `(?:^|[（(【[])\\s*第?\\s*(${NUMBER})\\s*${UNIT_CHARACTERS}?\\s*[-–—~～至到]+\\s*第?\\s*(${NUMBER})\\s*${UNIT_CHARACTERS}(?=$|[\\s：:）)】\\]，,])`,
)
const NAMED_PART = /^\p{Script=Han}{1,8}篇(?=$|[\s：:（(】])/u
/** 主要人物 and 付费点设计. The word alone may as well speak of the unit above. */
const NOTES =
  /^(?:[一二三四五六七八九十]+[、.．])?(主要|核心|全剧)?(?:人物|角色|世界观|背景|时间线|伏笔|付费点|卡点|爽点|卖点|主题|创作|写作|制作)(小传|设定|介绍|简介|档案|关系|总?表|清单|汇总|一览|设计|安排|说明|建议|要求)?[】\]*：:]*$/

const namesNotes = (text: string) => NOTES.exec(text)?.slice(1).some(Boolean) === true
const plainLine = (line = '') => line.trim().replace(MARKS, '')
const depthOf = (line = '') => /^#*/.exec(line)?.[0].length ?? 0
const isShallower = (line: string, other = '') => depthOf(line) > 0 && depthOf(line) < depthOf(other)
const numeralOf = (line = '') =>
  parseUnitNumberToken(/^([一二三四五六七八九十]+)[、.．]/.exec(plainLine(line))?.[1] ?? '') ?? 0
/** 一、开局 */
const NUMERAL = '一、'
const uncounted = (form: string): Count => ({ form, first: 0, last: -1 })

function readCount(line: string): Count | undefined {
  const text = plainLine(line)
  const stage = readStage(text)
  if (stage) return { form: stage.word, first: stage.number, last: stage.number }
  const numeral = numeralOf(text)
  if (numeral) return { form: NUMERAL, first: numeral, last: numeral }
  const [first, last] = RANGE.exec(text)?.slice(1).map(parseUnitNumberToken) ?? []
  if (first && last) return { form: '1-2', first, last }
  return NAMED_PART.test(text) ? uncounted('篇') : undefined
}

/** The same for 第二卷 and 第三卷, and for 一、闪婚（1-20集） and 二、掉马（21-50集）. Nothing for an ordinary line. */
export const formOf = (line = ''): string | undefined => readCount(line)?.form

/** From the last one above the first unit on. Where several stand between the same units, they are beats of a plot. */
function findRow(all: readonly CountedLine[], unitCount: number): readonly CountedLine[] {
  const start = unitCount > 0 ? all.findLastIndex(({ unitsAbove }) => unitsAbove === 0) : 0
  const row = start < 0 ? [] : all.slice(start)
  const goesOn = row.every(({ first, unitsAbove }, at) => {
    const before = row[at - 1]
    return !before || (first > before.last && (unitsAbove > before.unitsAbove || unitsAbove === unitCount))
  })
  return goesOn && row.length > 1 ? row : []
}

/** Runs of headings whose numbers go up. A plan may tell its units several times. */
function findTellings(numbers: Numbers): number[][] {
  const tellings: number[][] = []
  let before = Number.POSITIVE_INFINITY
  for (const [at, number] of numbers.entries()) {
    if (number === undefined) continue
    if (number > before) tellings.at(-1)?.push(at)
    else tellings.push([at])
    before = number
  }
  return tellings
}

/** What is told again is a note below a name of theirs, and in a drama where most have no text: 第4集：全场起立. */
function findUnits(
  lines: readonly string[],
  numbers: Numbers,
  kind: ProjectKind,
): { units: number[]; lastNew: number } {
  const hasText = (at: number) =>
    /[。！？!?]$/.test(lines[at] ?? '') ||
    (at + 1 < lines.length && numbers[at + 1] === undefined && !numeralOf(lines[at + 1]))
  /** By their numbers, whether with a text. */
  const told = new Map<number | undefined, boolean>()
  let lastNew = -1
  const units = findTellings(numbers).flatMap((telling) => {
    const [first = 0] = telling
    const above = plainLine(lines[first - 1])
    // 第二季 may count anew.
    if (numbers[first] === 1 && readStage(above)) told.clear()
    const isBrief = kind === 'short-drama' && telling.filter(hasText).length <= telling.length / 2
    const isNote = isBrief || namesNotes(above)
    if (!isNote || telling.some((at) => !told.has(numbers[at]))) lastNew = telling.at(-1) ?? lastNew
    const units = telling.filter((at) => !isNote || !told.get(numbers[at]))
    for (const at of telling) told.set(numbers[at], hasText(at) || told.get(numbers[at]) === true)
    return units
  })
  return { units, lastNew }
}

function findVolumes(lines: readonly string[], numbers: Numbers, units: readonly number[], kind: ProjectKind) {
  const named: number[] = []
  const counted: CountedLine[] = []
  const numberAt = (place: number) => numbers[units[place] ?? -1] ?? -1
  let unitsAbove = 0
  for (const [at, line] of lines.entries()) {
    const next = units[unitsAbove] ?? lines.length
    if (at === next) {
      unitsAbove++
      continue
    }
    const volume = classifyVolumeHeading(line, kind)
    const isAbove = at + 1 === next || isShallower(line, lines[next])
    const count = readCount(line) ?? (volume && isAbove ? uncounted('#'.repeat(depthOf(line))) : undefined)
    // 二、分集大纲 and ## 分集大纲 may tell all again, and 四、预算 no unit. 二、掉马（21-50集） is still to be planned.
    const mayBePart = count?.form === NUMERAL || (kind === 'short-drama' && count?.form.startsWith('#'))
    const isPart = mayBePart && numberAt(unitsAbove) <= numberAt(unitsAbove - 1) && !RANGE.test(plainLine(line))
    if (volume === 'named') named.push(at)
    else if (count && !isPart) counted.push({ ...count, at, unitsAbove })
  }
  const rows = [...groupBy(counted, ({ form }) => form).values()].flatMap((all) => findRow(all, units.length))
  return [...named, ...rows.map(({ at }) => at)]
}

/** Below all units: at a name of theirs, a heading as high as those of the units, or the next part of a proposal. */
function findNotes(
  lines: readonly string[],
  [first = 0]: readonly number[],
  volumes: readonly number[],
  lastNew: number,
) {
  const above = lines.slice(0, first)
  const height = depthOf(lines[lastNew]) || depthOf(above.findLast(depthOf))
  const lastPart = numeralOf([...above, ...volumes.map((at) => lines[at] ?? '')].findLast(numeralOf))
  // Notes may speak of 第一卷 again.
  const newVolumes = uniqueBy(volumes, (at) => JSON.stringify(readCount(lines[at] ?? '')))
  const start = Math.max(lastNew, ...newVolumes) + 1
  const rest = lines.slice(start)
  const notes = rest.findIndex((line, at) => {
    const isNextPart = lastPart > 0 && numeralOf(line) === lastPart + 1 && !rest.slice(0, at).some(numeralOf)
    const isHigh = depthOf(line) > 0 && (depthOf(line) <= height || NOTES.test(plainLine(line)))
    // Each unit may have such a line.
    return isNextPart || ((isHigh || namesNotes(plainLine(line))) && lines.indexOf(line) === start + at)
  })
  return notes < 0 ? lines.length : start + notes
}

/**
 * Which lines, none of them blank, open a unit or a volume, and where the notes begin. `numbers` has those of the lines that
 * look like a unit's heading.
 */
export function dividePlan(lines: readonly string[], numbers: Numbers, kind: ProjectKind) {
  const { units, lastNew } = findUnits(lines, numbers, kind)
  const volumes = findVolumes(lines, numbers, units, kind)
  const end = findNotes(lines, units, volumes, lastNew)
  return { units: units.filter((at) => at < end), volumes: volumes.filter((at) => at < end), end }
}

/** Where the text of each unit begins: with the line that stands above it and others. */
export function findUnitStarts(lines: readonly string[], headings: ReadonlyMap<number, number>): Map<number, number> {
  const places = lines.flatMap((line, at) => (line.trim() ? at : []))
  const [plan, numbers] = [places.map((at) => lines[at] ?? ''), places.map((at) => headings.get(at))]
  const { units, volumes } = dividePlan(plan, numbers, 'short-drama')
  const placeOf = (at: number) => places[at] ?? 0
  return new Map(
    units.map((unit, at) => {
      const above = volumes.filter((volume) => (units[at - 1] ?? -1) < volume && volume < unit)
      return [placeOf(unit), placeOf(Math.min(unit, ...above))]
    }),
  )
}
