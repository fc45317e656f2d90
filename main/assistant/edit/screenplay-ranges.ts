// Finds the scene, shot or line of a script that a model names.
import { DOMESTIC_SCENE_NUMBER_RE } from '@shared/short-drama/script-lines'
import { findFlexibleTextRange } from '@shared/text/flexible-range'
import { toAsciiDigits } from '@shared/text/unit-numbers'
import type { TextRange } from './request'
import { findAtSelection, rangeAtSelection } from './selected-place'

export const TARGET_TYPES = ['scene', 'shot', 'dialogue', 'text'] as const
export type TargetType = (typeof TARGET_TYPES)[number]

interface Line extends TextRange {
  text: string
}

const OTHER_SCENE_HEADING = /^(?:(?:\d[\d.-]*\s*)?(?:INT|EXT|I\/E)[./\s]|(?:场景?|scene)\s*\d|第\s*\S{1,6}\s*场)/i
const SHOT_NUMBER = /^(?:△\s*)?(?:分?镜头?|shot)\s*(\d+)/i

const bare = (line: string) => toAsciiDigits(line).replace(/^[#*【\s]+/, '')
const shotNumberOf = (line: string) => SHOT_NUMBER.exec(bare(line))?.[1]
const isShotHeading = ({ text }: Line) => shotNumberOf(text) !== undefined
const isSceneHeading = ({ text }: Line) =>
  [DOMESTIC_SCENE_NUMBER_RE, OTHER_SCENE_HEADING].some((form) => form.test(bare(text)))

function splitTextLines(source: string): Line[] {
  return [...source.matchAll(/[^\n]+/g)].map(({ 0: text, index }) => ({ text, start: index, end: index + text.length }))
}

function findStructuredLines(lines: Line[], target: string, type: TargetType): Line[] {
  const holdsTarget = ({ text }: Line) => findFlexibleTextRange(text, target) !== undefined
  if (type === 'scene') return lines.filter(isSceneHeading).filter(holdsTarget)
  if (type === 'dialogue') return lines.filter(holdsTarget)
  if (type === 'text') return []
  const number = Number(shotNumberOf(target) ?? toAsciiDigits(target))
  const isMeant = Number.isNaN(number) ? holdsTarget : ({ text }: Line) => Number(shotNumberOf(text)) === number
  return lines.filter(isShotHeading).filter(isMeant)
}

/** What `target` names, widened to the whole of its type. `target` is trimmed and not empty. */
export function findScreenplayRange(
  source: string,
  target: string,
  type: TargetType,
  selected?: TextRange,
): TextRange | undefined {
  const lines = splitTextLines(source)

  function widened(found: TextRange): TextRange {
    const first = lines.find(({ end }) => end > found.start)
    if (!first || type === 'text') return found
    if (type === 'dialogue') return first
    const endsIt = (line: Line) => isSceneHeading(line) || (type === 'shot' && isShotHeading(line))
    const next = lines.find((line) => line.start > first.start && endsIt(line))
    return { start: first.start, end: next ? next.start - 1 : source.length }
  }

  const named = findStructuredLines(lines, target, type).map(widened)
  if (named.length > 0) return rangeAtSelection(named, selected) ?? named[0]
  const found = findAtSelection(source, target, selected) ?? findFlexibleTextRange(source, target)
  return found && widened(found)
}
