// Finds the scene, shot or line of a script that a model names.
import { peopleKnownIn } from '@shared/screenplay/known-people'
import { readScriptLine, sceneOpenings } from '@shared/screenplay/script-line'
import { CAST_LABEL, parseEpisodeSpeaker, withoutAlignment } from '@shared/screenplay/speaker'
import { spokenCharacters } from '@shared/screenplay/spoken-characters'
import { spokenLines } from '@shared/screenplay/spoken-lines'
import { dialogueColonIndex, isDialoguePrefix, isNonSpeechLabel } from '@shared/storyboard/dialogue'
import { isNonSpeechLine, isSpoken } from '@shared/storyboard/screenplay-dialogue'
import { findFlexibleTextRange, type TextRange } from '@shared/text/flexible-range'
import { toSimplified } from '@shared/text/script'
import { escapeRegExp } from '@shared/text/search'
import { toAsciiDigits } from '@shared/text/unit-numbers'
import { uniqueBy } from '@shared/values'
import { findAtSelection, placesOfQuote, rangeAtSelection } from './selected-place'

export const TARGET_TYPES = ['scene', 'shot', 'dialogue', 'text'] as const
export type TargetType = (typeof TARGET_TYPES)[number]

interface Line extends TextRange {
  text: string
}

const SHOT_NUMBER = /^(?:△\s*)?(?:分?镜头?|shot)\s*(\d+)/i
const HEAD_FIELD = new RegExp(`^(${CAST_LABEL}|时间|地点|道具|服装)\\s*[:：]`)

const ACTION = /^\s*[△▲]/m

const bare = (line: string) => toAsciiDigits(line).replace(/^[#*【\s]+/, '')
const shotNumberOf = (line: string) => SHOT_NUMBER.exec(bare(line))?.[1]
const isShotHeading = ({ text }: Line) => shotNumberOf(text) !== undefined

/** A cue in capitals is one with what is said below it. */
function splitTextLines(source: string): Line[] {
  const lines = [...source.matchAll(/[^\n]+/g)]
  const read = spokenLines(lines.map(([text]) => text).join('\n'))
  return read.flatMap(({ at, written }) => {
    const [first, last] = [lines[at], lines[at + written.split('\n').length - 1]]
    if (!first || !last) return []
    const [start, end] = [first.index, last.index + last[0].length]
    return { text: source.slice(start, end), start, end }
  })
}

function findStructuredLines(lines: Line[], target: string, type: TargetType): Line[] {
  const holdsTarget = ({ text }: Line) => findFlexibleTextRange(text, target) !== undefined
  if (type === 'scene') {
    const scenes = sceneOpenings(lines).filter(holdsTarget)
    // 1-1 also stands in 1-10 and 11-1.
    const number = new RegExp(`(?<!\\d)${escapeRegExp(toAsciiDigits(target))}(?!\\d)`)
    const numbered = scenes.filter(({ text }) => number.test(toAsciiDigits(text)))
    return numbered.length > 0 ? numbered : scenes
  }
  if (type === 'dialogue') return lines.filter(holdsTarget)
  if (type === 'text') return []
  const number = Number(shotNumberOf(target) ?? toAsciiDigits(target))
  const isMeant = Number.isNaN(number) ? holdsTarget : ({ text }: Line) => Number(shotNumberOf(text)) === number
  return lines.filter(isShotHeading).filter(isMeant)
}

/**
 * All that `target` may name, each widened to the whole of its type: one where the author has selected it. `target` is
 * trimmed and not empty.
 */
export function findScreenplayRanges(
  source: string,
  target: string,
  type: TargetType,
  selected?: TextRange,
): TextRange[] {
  const lines = splitTextLines(source)
  const headings = new Set(sceneOpenings(lines))

  function widened(found: TextRange): TextRange {
    const first = lines.find(({ end }) => end > found.start)
    if (!first || type === 'text') return found
    if (type === 'dialogue') return first
    const endsIt = (line: Line) => headings.has(line) || (type === 'shot' && isShotHeading(line))
    const next = lines.find((line) => line.start > first.start && endsIt(line))
    return { start: first.start, end: next ? next.start - 1 : source.length }
  }

  const named = findStructuredLines(lines, target, type).map(widened)
  const chosen = named.length > 0 ? rangeAtSelection(named, selected) : findAtSelection(source, target, selected)
  if (chosen) return [named.length > 0 ? chosen : widened(chosen)]
  const found = named.length > 0 ? named : placesOfQuote(source, target).map(widened)
  return uniqueBy(found, ({ start }) => String(start))
}

/** The label of a line that belongs to the scene's heading. */
const fieldOf = ({ text }: Line) => HEAD_FIELD.exec(toSimplified(withoutAlignment(bare(text))))?.[1]

/**
 * A new heading or cast list is no new scene: it takes the place of the lines at the scene's head that say the same. An
 * empty range is the place behind the heading. Nothing when `content` is more than that.
 */
export function findSceneHead(source: string, scene: TextRange, content: string): TextRange | undefined {
  const given = splitTextLines(content)
  const [newHeading] = sceneOpenings(given)
  const labels = given.filter((line) => line !== newHeading).map(fieldOf)
  if (labels.includes(undefined)) return undefined
  const lines = splitTextLines(source.slice(0, scene.end)).filter(({ start }) => start >= scene.start)
  const [heading] = lines
  if (!heading) return undefined
  // The model may have named the cast list in place of the heading.
  const others = fieldOf(heading) ? lines : lines.slice(1)
  const body = others.findIndex((line) => !fieldOf(line))
  const fields = others.slice(0, body < 0 ? others.length : body)
  const isSaidAnew = (line: Line) => labels.includes(fieldOf(line))
  const from = newHeading ? 0 : Math.max(0, fields.findIndex(isSaidAnew))
  const to = fields.findIndex((line, index) => index >= from && !isSaidAnew(line))
  const replaced = [...(newHeading ? [heading] : []), ...fields.slice(from, to < 0 ? fields.length : to)]
  return { start: replaced[0]?.start ?? heading.end, end: replaced.at(-1)?.end ?? heading.end }
}

const labelOf = (line: string) => line.slice(0, Math.max(0, dialogueColonIndex(line)))

/** 林晚（低声）： before what she says, CLARA above it, or 字幕： before what is read. */
function cueOf(line: string, source: string): string {
  const [speech] = spokenLines(line.replace(/\n+/g, '\n'))
  if (speech && speech.text !== speech.written) return /^.*\n+(?:\(.*\n+)*/.exec(line)?.[0] ?? ''
  const [cue = ''] = /^[^：:]*[：:]\s*/.exec(line.slice(dialogueColonIndex(line))) ?? []
  const label = labelOf(line)
  if (!label || ACTION.test(line)) return ''
  if (isNonSpeechLabel(label) || (isDialoguePrefix(label) && ACTION.test(source))) return label + cue
  // Where actions have no △, 手机屏幕亮起：母亲来电。 looks like speech as well.
  const { listed, proven } = peopleKnownIn(source.split('\n').map((text) => readScriptLine(text)))
  const name = parseEpisodeSpeaker(label)?.name
  const isKnown = name && (listed.has(name) || proven.has(name) || source.includes(`\n${name.toUpperCase()}\n`))
  return isKnown ? label + cue : ''
}

const openingOf = (line: string, source: string) => /^\s*[△▲]\s*/.exec(line)?.[0] ?? cueOf(line, source)

const ASK_WHO_SPEAKS =
  'It is not clear whether the new line is spoken. Give speech with its speaker, as in 林晚：…. For an action, use target_type text and quote the whole line.'

/**
 * What an edit replaces of the scene or the line that it names. Its heading or its speaker stays, unless `content` brings one
 * itself, or an action.
 */
export function withoutOpening(source: string, range: TextRange, type: TargetType, content: string): TextRange {
  const given = splitTextLines(content)
  const [first] = splitTextLines(source.slice(range.start, range.end))
  if (!first || sceneOpenings(given).length > 0) return range
  if (type === 'text') {
    // Words were quoted without their speaker or △, and are given with one.
    const line = splitTextLines(source).find(({ end }) => end > range.start)!
    const isBehindOpening = range.start > line.start && range.start === line.start + openingOf(line.text, source).length
    return isBehindOpening && openingOf(content, source) ? { ...range, start: line.start } : range
  }
  if (type === 'dialogue') {
    const cue = cueOf(first.text, source)
    const isSaid = ({ text }: Line) =>
      !isNonSpeechLine(text) && !cueOf(text, source) && spokenCharacters(text).length > 0
    const said = given.filter(isSaid)
    // Others may answer, or act, in the lines behind it.
    if (!cue || !said[0] || said[0] !== given[0]) return range
    const isSure = ACTION.test(source) || cue.includes('\n') || isNonSpeechLabel(labelOf(first.text))
    if (!isSure && !said.some(({ text }) => isSpoken(text))) {
      // Whoever speaks here for the first time is known by nobody, and an action has no speaker either.
      if (given.some(({ text }) => isDialoguePrefix(labelOf(text)))) return range
      throw new Error(ASK_WHO_SPEAKS)
    }
    return { ...range, start: range.start + cue.length }
  }
  const lines = splitTextLines(source.slice(0, range.end)).filter(({ start }) => start >= range.start)
  const isScene = type === 'scene' && sceneOpenings(splitTextLines(source)).some(({ start }) => start === range.start)
  if (!isScene) return range
  const labels = given.flatMap((line) => fieldOf(line) ?? [])
  const body = lines.slice(1).find((line) => !fieldOf(line) || labels.includes(fieldOf(line)!))
  return { ...range, start: body?.start ?? range.end }
}
