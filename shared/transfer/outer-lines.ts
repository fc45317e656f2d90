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

interface OuterLine extends Count {
  at: number
  unitsAbove: number
  /** 四、预算 and ## 预算 go on with a proposal. 二、掉马（21-50集） is still to be planned. */
  mayBePart: boolean
}

/** Headings of units whose numbers go up. Where a later volume counts anew, the `offset` is added. */
interface Telling {
  headings: { at: number; number: number }[]
  offset: number
  /** Below a name such as 付费点设计. */
  isNote: boolean
}

interface ToldUnit {
  at: number
  /** Where the plan tells it besides: in an overview, say. */
  others: number[]
}

const MARKS = /^(?:[\s#*\p{M}\p{Cf}]|[\p{S}【〖[●■](?<![+△▲<>|]))+/u
/** 第4-6集：掉马 or 掉马（4-6集）, but not 第4-6集回收的伏笔. */
const RANGE = new RegExp(
  `(?:^|[（(【[])\\s*第?\\s*(${NUMBER})\\s*${UNIT_CHARACTERS}?\\s*[-–—~～至到]+\\s*第?\\s*(${NUMBER})\\s*${UNIT_CHARACTERS}(?=$|[\\s：:）)】\\]，,])`,
)
const NAMED_PART = /^\p{Script=Han}{1,8}篇(?=$|[\s：:（(】])/u
/** 主要人物, 二、付费点 and 付费点设计. The word alone may as well speak of the unit above. */
const NOTES =
  /^([一二三四五六七八九十]+[、.．])?(主要|核心|全剧)?(?:人物|角色|世界观|背景|时间线|伏笔|付费点|卡点|爽点|卖点|主题|创作|写作|制作)(小传|设定|介绍|简介|档案|关系|总?表|清单|汇总|一览|设计|安排|说明|建议|要求)?[】\]*：:]*$/
/** What a plan calls its units. */
const PLAN = /分[集章]|[集大细]纲/

const plainLine = (line = '') => line.trim().replace(MARKS, '')
const namesNotes = (line = '') => NOTES.exec(plainLine(line))?.slice(1).some(Boolean) === true
const LOWEST = 7
/** Of a Markdown heading. Any other line stands below them all. */
const depthOf = (line = '') => /^#+/.exec(line)?.[0].length ?? LOWEST
const isMarkdown = (line: string) => depthOf(line) < LOWEST
const numeralOf = (line = '') =>
  parseUnitNumberToken(/^([一二三四五六七八九十]+)[、.．]/.exec(plainLine(line))?.[1] ?? '') ?? 0
/** 一、开局 */
const NUMERAL = '一、'

function readCount(line: string): Count | undefined {
  const text = plainLine(line)
  const stage = readStage(text)
  if (stage) return { form: stage.word, first: stage.number, last: stage.number }
  const numeral = numeralOf(text)
  if (numeral) return { form: NUMERAL, first: numeral, last: numeral }
  const [first, last] = RANGE.exec(text)?.slice(1).map(parseUnitNumberToken) ?? []
  if (first && last) return { form: '1-2', first, last }
  return NAMED_PART.test(text) ? { form: '篇', first: 0, last: -1 } : undefined
}

/** The same for 第二卷 and 第三卷, and for 一、闪婚（1-20集） and 二、掉马（21-50集）. Nothing for an ordinary line. */
export const formOf = (line = ''): string | undefined => readCount(line)?.form

function findTellings(lines: readonly string[], numbers: Numbers, kind: ProjectKind): Telling[] {
  const tellings: Telling[] = []
  let telling: Telling | undefined
  for (const [at, number] of numbers.entries()) {
    if (number === undefined) continue
    const last = telling?.headings.at(-1)
    const above = lines.slice((last?.at ?? -1) + 1, at).filter((line) => line.trim())
    const opener = above.findLast((line) => namesNotes(line) || formOf(line) || isMarkdown(line) || PLAN.test(line))
    const isVolume = kind === 'novel' && depthOf(opener) < depthOf(lines[at]) && !PLAN.test(opener ?? '')
    const growth = last && telling ? number + telling.offset - last.number : 1
    // 第1章 开学 and 第一章 right below it are one heading.
    const isLower = growth < 0 || (growth === 0 && above.length > 0)
    const isAnew = isLower && number === 1 && (isVolume || (readStage(plainLine(opener))?.number ?? 0) > 1)
    if (telling && last && isAnew) telling.offset = last.number
    // 第9集 goes on from 第8集, also where a line between them tells 第4集 again.
    else
      telling =
        tellings.findLast(({ headings, offset }) => headings.at(-1)?.number === number + offset - 1) ??
        (isLower ? undefined : telling)
    if (!telling) {
      telling = { headings: [], offset: 0, isNote: namesNotes(opener) || NOTES.test(plainLine(above.at(-1))) }
      tellings.push(telling)
    }
    telling.headings.push({ at, number: number + telling.offset })
  }
  return tellings
}

/**
 * A plan may tell its units several times. The longest telling has the most of them, then the most lines; what another one
 * repeats makes no second unit. Of a single heading at the end both may be meant: its number may be wrong.
 */
function findUnits(lines: readonly string[], numbers: Numbers, kind: ProjectKind) {
  const tellings = findTellings(lines, numbers, kind).map(({ headings, isNote }) => ({
    headings,
    isNote,
    first: headings[0]?.at ?? 0,
    last: headings.at(-1)?.at ?? 0,
  }))
  const end = Math.max(...tellings.map(({ last }) => last))
  const longest = tellings.sort((a, b) => b.headings.length - a.headings.length || b.last - b.first - a.last + a.first)
  const units: ToldUnit[] = []
  const told = new Map<number, ToldUnit>()
  /** The one at the end of the plan. */
  let lowest = { first: 0, last: -1 }
  for (const { headings, isNote, first, last } of longest) {
    const isAgain = headings.every(({ number }) => told.has(number))
    if (isAgain && isNote) continue
    if (last > lowest.last) lowest = { first, last }
    const isDoubtful = first === end && lines.slice(first + 1).some((line) => line.trim())
    for (const { at, number } of headings) {
      const unit = isAgain && !isDoubtful ? told.get(number) : undefined
      if (unit) unit.others.push(at)
      else units.push({ at, others: [] })
      if (!told.has(number)) told.set(number, units.at(-1)!)
    }
  }
  return { units: units.sort((a, b) => a.at - b.at), ...lowest }
}

/** From the last one above the first unit on. Where several stand between the same units, they are beats of a plot. */
function findRow(all: readonly OuterLine[], unitCount: number): readonly OuterLine[] {
  const start = unitCount > 0 ? all.findLastIndex(({ unitsAbove }) => unitsAbove === 0) : 0
  const row = start < 0 ? [] : all.slice(start)
  const goesOn = row.every(({ form, first, unitsAbove }, at) => {
    const before = row[at - 1]
    const isNext = before && (form === NUMERAL ? first === before.last + 1 : first > before.last)
    return !before || (isNext && (unitsAbove > before.unitsAbove || unitsAbove === unitCount))
  })
  // 第一阶段 may be all that is planned yet.
  return goesOn && (row.length > 1 || (row[0]?.first === 1 && !row[0].mayBePart)) ? row : []
}

function findVolumes(lines: readonly string[], units: readonly ToldUnit[], kind: ProjectKind): number[] {
  const named: number[] = []
  const outer: OuterLine[] = []
  let unitsAbove = 0
  for (const [at, line] of lines.entries()) {
    const next = units[unitsAbove]?.at
    if (at === next) {
      unitsAbove++
      continue
    }
    const text = plainLine(line)
    const isAbove = depthOf(line) < depthOf(lines[next ?? units.at(-1)?.at ?? -1]) && !NOTES.test(text)
    const count = readCount(line) ?? (isAbove ? { form: '#'.repeat(depthOf(line)), first: 0, last: -1 } : undefined)
    const mayBePart = !RANGE.test(text) && /^[一#]/.test(count?.form ?? '')
    if (classifyVolumeHeading(line, kind) === 'named' && !/^[a-z]/i.test(text)) named.push(at)
    else if (count && !(mayBePart && next === undefined)) outer.push({ ...count, at, unitsAbove, mayBePart })
  }
  const rows = [...groupBy(outer, ({ form }) => form).values()].flatMap((all) => findRow(all, units.length))
  return [...named, ...rows.map(({ at }) => at)].sort((a, b) => a - b)
}

/** Below all units: at a name of theirs, or where a proposal goes on. */
function findNotes(lines: readonly string[], volumes: readonly number[], first: number, last: number): number {
  const above = lines.slice(0, first)
  const depth = depthOf(lines[last])
  const height = depth < LOWEST ? depth - 1 : depthOf(above.findLast(isMarkdown)) % LOWEST
  const lastPart = numeralOf([...above, ...volumes.map((at) => lines[at] ?? '')].findLast(numeralOf))
  // Notes may speak of 第一卷 again.
  const newVolumes = uniqueBy(volumes, (at) => JSON.stringify(readCount(lines[at] ?? '')))
  const start = Math.max(last, ...newVolumes) + 1
  const rest = lines.slice(start)
  const notes = rest.findIndex((line, at) => {
    const isNextPart = lastPart > 0 && numeralOf(line) === lastPart + 1 && !rest.slice(0, at).some(numeralOf)
    const isHigh = depthOf(line) <= height || (isMarkdown(line) && NOTES.test(plainLine(line)))
    // Each unit may have such a line.
    return isNextPart || ((isHigh || namesNotes(line)) && lines.indexOf(line, first) === start + at)
  })
  return notes < 0 ? lines.length : start + notes
}

/** Which lines open a unit or a volume, and where the notes begin. `numbers` has those of what looks like a unit's heading. */
export function dividePlan(lines: readonly string[], numbers: Numbers, kind: ProjectKind) {
  const { units, first, last } = findUnits(lines, numbers, kind)
  const volumes = findVolumes(lines, units, kind)
  const end = findNotes(lines, volumes, first, last)
  return { units, volumes: volumes.filter((at) => at < end), end }
}

/** What tells of each episode, by the place of its heading, and of none, by -1. */
export function tellEpisodes(lines: readonly string[], headings: ReadonlyMap<number, number>): Map<number, string> {
  const numbers = lines.map((_, at) => headings.get(at))
  const { units, volumes } = dividePlan(lines, numbers, 'short-drama')
  const owners = new Map(units.flatMap(({ at, others }) => [at, ...others].map((place) => [place, at])))
  const places = [...owners.keys()].sort((a, b) => a - b)
  const told = new Map<number, string>()
  let episode = -1
  for (const [at, line] of lines.entries()) {
    // A stage is told at the head of its first episode.
    const heading = volumes.includes(at) ? places.find((place) => place > at) : at
    episode = owners.get(heading ?? at) ?? episode
    told.set(episode, `${told.get(episode) ?? ''}${line}\n`)
  }
  return told
}
