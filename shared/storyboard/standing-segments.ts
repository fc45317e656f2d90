// A script was changed in part. Which segments of its storyboard stand, word for word?
import { withoutHeading } from '@shared/chapters/heading'
import { wordsToCompare as wordsOf } from '@shared/chapters/source-mark'
import { sceneOpenings } from '@shared/screenplay/script-line'
import { diffArrays } from 'diff'
import { extractShortDramaDialogueTurns } from './dialogue'
import { splitStoryboardVideoBlocks, twoDigits } from './segments'
import { findBalancedQuotedSpans } from './shot-dialogue'

const openingsOf = (lines: readonly string[]) =>
  sceneOpenings(lines.map((text, place) => ({ text, place }))).map(({ place }) => place)

const linesOf = (script: string) =>
  withoutHeading(script.trim())
    .split('\n')
    .filter((line) => wordsOf(line))

/** Where each speech of the script is quoted: both tell the same in the same order. */
function quotedPlaces(storyboard: string, lines: readonly string[]) {
  const turns = extractShortDramaDialogueTurns(lines.join('\n'))
  const quotes = splitStoryboardVideoBlocks(storyboard).flatMap(({ block }, segment) =>
    findBalancedQuotedSpans(block).map(({ content }) => ({ segment, words: wordsOf(content) })),
  )
  const places = new Map<number, number[]>()
  let [turn, quote] = [0, 0]
  const spoken = turns.map(({ spokenText }) => wordsOf(spokenText))
  for (const { added, removed, count } of diffArrays(
    spoken,
    quotes.map(({ words }) => words),
  )) {
    for (let step = 0; step < count; step++) {
      if (!added && !removed) {
        const { segment } = quotes[quote]!
        places.set(segment, [...(places.get(segment) ?? []), turns[turn]!.lineIndex])
      }
      if (!added) turn++
      if (!removed) quote++
    }
  }
  return places
}

export interface ScriptChanges {
  segments: {
    video: number
    /** Between which former lines it stands. */
    from: number
    next: number
    /** All lines that it tells are as they were. */
    isStanding: boolean
    /** What the script tells there by now. */
    lines: string[]
    /** The places of the first and the last of these in the script, or -1. */
    span: [first: number, last: number]
  }[]
  /** The heads of scenes that no segment can tell yet. */
  newScenes: string[]
  /** What the storyboard is of once this segment alone has been made anew. */
  sourceWith(video: number): string
}

/**
 * What a later script means for each segment. Lines between two segments belong to both, but for a new scene, which begins
 * the second.
 */
export function scriptChangesFor(storyboard: string, before: string, now: string): ScriptChanges {
  const lines = linesOf(before)
  const written = linesOf(now)
  const [openings, newOpenings] = [lines, written].map(openingsOf) as [number[], number[]]
  // Where a line is gone, changed or has got a new neighbour.
  const touched = new Set<number>()
  /** The former lines in whose place each present one stands. */
  const places: { text: string; at: number; start: number; end: number }[] = []
  const newScenes: string[] = []
  let [at, present] = [0, 0]
  /** What the next lines may replace. */
  let gone: { from: number; scenes: number } | undefined
  for (const { added, removed, count } of diffArrays(lines.map(wordsOf), written.map(wordsOf))) {
    const texts = removed ? [] : written.slice(present, present + count)
    // A new scene between two others touches neither.
    const isBetween = !gone && (at === lines.length || openings.includes(at)) && newOpenings.includes(present)
    if (added) {
      const scenes = texts.filter((_, index) => newOpenings.includes(present + index))
      newScenes.push(...scenes.slice(gone?.scenes))
    }
    if (added && !isBetween) {
      touched.add(at - 0.5)
      const [start, end] = [gone?.from ?? at - 0.5, at - 0.5]
      places.push(...texts.map((text, index) => ({ text, at: present + index, start, end })))
    } else if (!added && !removed)
      places.push(...texts.map((text, index) => ({ text, at: present + index, start: at + index, end: at + index })))
    if (removed) for (let line = at; line < at + count; line++) touched.add(line)
    const isGone = (place: number) => place >= at && place < at + count
    gone = removed ? { from: at, scenes: openings.filter(isGone).length } : undefined
    if (!added) at += count
    if (!removed) present += count
  }

  const quoted = quotedPlaces(storyboard, lines)
  const inOrder = [...quoted].toSorted(([a], [b]) => a - b)
  const segments = splitStoryboardVideoBlocks(storyboard).map(({ video }, index) => {
    const [first, last] = [quoted.get(index)?.[0], quoted.get(index)?.at(-1)]
    const start = inOrder.findLast(([other]) => other < index)?.[1].at(-1) ?? -1
    const end = inOrder.find(([other]) => other > index)?.[1][0] ?? lines.length
    const scene = openings.findLast((place) => place > start && place <= (first ?? start))
    const from = scene === undefined ? start : scene - 0.4
    const next = last === undefined ? end : (openings.find((place) => place > last && place < end) ?? end)
    const told = places.filter((place) => place.end > from && place.start < next)
    return {
      video,
      from,
      next,
      isStanding: ![...touched].some((place) => place > from && place < next),
      lines: told.map(({ text }) => text),
      span: [told[0]?.at ?? -1, told.at(-1)?.at ?? -1] as [number, number],
    }
  })

  function sourceWith(renewed: number): string {
    const { from = -1, next = -1, lines: told = [] } = segments.find(({ video }) => video === renewed) ?? {}
    // What another segment may still tell stays beside that.
    const others = segments.filter(({ video }) => video !== renewed)
    const isLeft = (place: number) =>
      touched.has(place) && others.some((other) => place > other.from && place < other.next)
    const after = lines.filter((_, place) => place >= next || (place > from && isLeft(place)))
    return [...lines.filter((_, place) => place <= from), ...told, ...after].join('\n')
  }
  return { segments, newScenes, sourceWith }
}

type Told = ScriptChanges['segments']

/** Where no line belongs to both sides, as between two scenes. */
const isCut = (segments: Told, at: number) =>
  at === 0 || at === segments.length || segments[at - 1]!.span[1] < segments[at]!.span[0]

/** How many segments from here on tell the very same lines in both storyboards, up to the next cut. */
function sharedRun(before: Told, first: number, now: Told, start: number): number {
  if (start < 0 || !isCut(before, first) || !isCut(now, start)) return 0
  for (let count = 1; before[first + count - 1]?.isStanding && now[start + count - 1]; count++) {
    const isSameEnd = before[first + count - 1]!.span[1] === now[start + count - 1]!.span[1]
    if (isSameEnd && isCut(before, first + count) && isCut(now, start + count)) return count
  }
  return 0
}

/**
 * A new storyboard of a script that has changed in part, with the former segments wherever the script is as it was: their
 * clips are paid for. `kept` are their numbers now.
 */
export function withStandingSegments(
  storyboard: string,
  former: { storyboard: string; script: string },
  script: string,
): { storyboard: string; kept: number[] } {
  const before = scriptChangesFor(former.storyboard, former.script, script).segments
  const now = scriptChangesFor(storyboard, script, script).segments
  const formerBlocks = splitStoryboardVideoBlocks(former.storyboard)
  const blocks = splitStoryboardVideoBlocks(storyboard)
  const texts = blocks.map(({ block }) => block)
  const kept: number[] = []
  for (let first = 0, run = 0; first < before.length; first += run || 1) {
    const [line] = before[first]!.span
    const start = now.findIndex(({ span }) => line >= 0 && span[0] === line)
    run = sharedRun(before, first, now, start)
    for (let at = start; at < start + run; at++) {
      const { video } = blocks[at]!
      texts[at] = formerBlocks[first + at - start]!.block.replace(/\d+/, twoDigits(video))
      kept.push(video)
    }
  }
  const whole = blocks.reduceRight(
    (text, { offset, block }, at) => text.slice(0, offset) + texts[at] + text.slice(offset + block.length),
    storyboard,
  )
  return { storyboard: whole, kept }
}
