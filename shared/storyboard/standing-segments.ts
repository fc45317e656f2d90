// A script was changed in part. Which segments of its storyboard stand, word for word?
import { withoutHeading } from '@shared/chapters/heading'
import { wordsToCompare as wordsOf } from '@shared/chapters/source-mark'
import { sceneOpenings } from '@shared/screenplay/script-line'
import { diffArrays } from 'diff'
import { extractShortDramaDialogueTurns } from './dialogue'
import { splitStoryboardVideoBlocks } from './segments'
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
  const places: { text: string; start: number; end: number }[] = []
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
      places.push(...texts.map((text) => ({ text, start: gone?.from ?? at - 0.5, end: at - 0.5 })))
    } else if (!added && !removed)
      places.push(...texts.map((text, index) => ({ text, start: at + index, end: at + index })))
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
    return {
      video,
      from,
      next,
      isStanding: ![...touched].some((place) => place > from && place < next),
      lines: places.filter((place) => place.end > from && place.start < next).map(({ text }) => text),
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
