// Manuscripts from the web put more than the heading on a heading's line. These steps give it a line of its own.
import type { ProjectKind } from '@shared/projects/types'
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER } from '@shared/text/unit-numbers'
import { readUnitTitle, UNIT_CHARACTERS } from '@shared/text/unit-titles'
import { classifyVolumeHeading, extractUnitHeading, stripImportedLinePrefix, volumeKeyOf } from '../text/headings'
import { nameNumberedChapters } from './bare-headings'

const VOLUME_NEAR_START = /^.{0,23}[卷组].*$/gm
const BEFORE_UNIT = new RegExp(`^([^，,。！？!?；;]{2,40}?)(第\\s*${NUMBER}\\s*${UNIT_CHARACTERS}.*)$`)
const BEFORE_NUMBER = new RegExp(
  `^[^\\S\\n]*([^\\s，,。！？!?；;“”「」][^\\n，,。！？!?；;“”「」]{0,23}?)(第[^\\S\\n]*${NUMBER}[^\\S\\n]*(?:${UNIT_CHARACTERS}|卷).*)$`,
  'gm',
)
const LEAST_REPEATS = 2
/** EP01, but not EP01-2, which is a scene. */
const EPISODE_MARK =
  /^([^\S\n]*(?:#+[^\S\n]*)?(?:\*\*)?[【[]?)EP\.?[^\S\n]?0*(\d{1,4})(?![\w.]|[^\S\n]*[-–—][^\S\n]*\d)/gim
const CLOSING_BRACKETS = new Map(
  ['【】', '［］', '[]', '（）', '()', '《》'].map((pair) => [pair.charAt(0), pair.charAt(1)]),
)

/** The heading of 【第1章】夜航 is 第1章 夜航. */
function withoutClosingBracket(prefix: string, heading: string): string {
  const bracket = CLOSING_BRACKETS.get(prefix.slice(-1))
  return bracket ? heading.replace(bracket, ' ').trimEnd() : heading
}

/** 第二卷 潮落 第6章 铜铃 as two lines; any other line as it is. */
function separateVolumeFromUnit(line: string, kind: ProjectKind): string[] {
  const [, volume, unit] = BEFORE_UNIT.exec(line.trim()) ?? []
  if (!volume || !unit || extractUnitHeading(line, kind)) return [line]
  return classifyVolumeHeading(volume, kind) && extractUnitHeading(unit, kind) ? [volume, unit] : [line]
}

/** Gives every unit a line of its own that stands on the line of its volume, and the volume a single heading. */
export function separateVolumesFromUnits(text: string, kind: ProjectKind): string {
  let above = ''
  return text.replace(VOLUME_NEAR_START, (line) => {
    const [volume = '', unit] = separateVolumeFromUnit(line, kind)
    const key = volumeKeyOf(stripImportedLinePrefix(volume), kind)
    if (unit && above.startsWith(key)) return unit
    if (classifyVolumeHeading(volume, kind) === 'named') above = key
    return unit ? `${volume}\n${unit}` : line
  })
}

/** Takes away the words, such as 正文, that stand most often before the number of a heading. */
export function withoutRepeatedHeadingPrefix(text: string, kind: ProjectKind): string {
  const isHeading = (line: string) => separateVolumeFromUnit(line, kind).some((part) => extractUnitHeading(part, kind))
  const counts = new Map<string, number>()
  for (const [, words = '', heading = ''] of text.matchAll(BEFORE_NUMBER)) {
    const prefix = words.trim()
    if (isHeading(withoutClosingBracket(prefix, heading))) counts.set(prefix, (counts.get(prefix) ?? 0) + 1)
  }
  const [usual] = [...counts].sort(([, a], [, b]) => b - a)
  if (!usual || usual[1] < LEAST_REPEATS) return text
  return text.replace(BEFORE_NUMBER, (line: string, words: string, rest: string) => {
    const heading = withoutClosingBracket(words.trim(), rest)
    return words.trim() === usual[0] && isHeading(heading) ? heading : line
  })
}

/** Writes EP01 as 第1集 where at least two lines count on with it. One alone may be anything. */
export function withNumberedEpisodes(text: string, kind: ProjectKind): string {
  if (kind === 'novel') return text
  const marks = [...text.matchAll(EPISODE_MARK)].map(({ 2: number, index }) => ({ number: Number(number), index }))
  const run: typeof marks = []
  for (const mark of marks) if (run.length === 0 || mark.number === run.at(-1)!.number + 1) run.push(mark)
  const places = new Set(run.length < LEAST_REPEATS ? [] : run.map(({ index }) => index))
  return text.replace(EPISODE_MARK, (mark: string, opening: string, number: string, index: number) =>
    places.has(index) ? `${opening}第${Number(number)}集` : mark,
  )
}

/** A name has no full stop, and nobody speaks in it. */
const NAME_BELOW = /^[^，,。！？!?；;：:…～~“”"「」]{1,20}[！？!?]?$/
const LEAST_NAMED = 3

/**
 * 第三章 and the name on the next line as one heading, where practically all chapters are written that way. The number of
 * lines stays.
 */
export function withNamesFromBelow(text: string): string {
  const lines = text.split('\n')
  const isBare = (line: string) => readUnitTitle(stripImportedLinePrefix(line))?.name === ''
  function nextOf(at: number): number {
    let next = at + 1
    while (lines[next]?.trim() === '') next++
    return next
  }
  const headed = lines.flatMap((line, at) => {
    if (!/^[\s#*]{0,20}第/.test(line) || !readUnitTitle(stripImportedLinePrefix(line))) return []
    const below = nextOf(at)
    const next = lines[below]?.trim() ?? ''
    // In a table of contents, the next line is another heading.
    if (!next || readUnitTitle(next)) return []
    const text = lines[nextOf(below)] ?? ''
    // What has no text below it is the chapter's text.
    const isName = NAME_BELOW.test(next) && text && !readUnitTitle(text) && !classifyVolumeHeading(text, 'novel')
    return { at, below, name: isBare(line) && isName ? next : '' }
  })
  const named = headed.filter(({ name }) => name)
  const names = new Set(named.map(({ name }) => name))
  if (named.length < LEAST_NAMED || named.length < headed.length * 0.9 || names.size < named.length / 2) return text
  for (const { at, below, name } of named) {
    lines[at] = `${lines[at]?.trimEnd()} ${name}`
    lines[below] = ''
  }
  return lines.join('\n')
}

/** How the headings of a novel may be written. Each changes some lines, and leaves their number as it is. */
export const HEADING_READINGS: readonly ((text: string) => string)[] = [
  withNamesFromBelow,
  (text) => withNamesFromBelow(withoutRepeatedHeadingPrefix(text, 'novel')),
  nameNumberedChapters,
]
