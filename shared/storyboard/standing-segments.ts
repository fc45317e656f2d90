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

/**
 * The numbers of the segments all whose lines are as they were. What stands between two of them belongs to both, but for a
 * new scene, which begins the second.
 */
export function standingSegments(storyboard: string, before: string, now: string): number[] {
  const lines = linesOf(before)
  const written = linesOf(now)
  const [openings, newOpenings] = [lines, written].map(openingsOf)
  // Where a line is gone, changed or has got a new neighbour.
  const touched = new Set<number>()
  let [at, present] = [0, 0]
  for (const { added, removed, count } of diffArrays(lines.map(wordsOf), written.map(wordsOf))) {
    // A new scene between two others touches neither.
    const isScene = newOpenings!.includes(present) && (at === lines.length || openings!.includes(at))
    if (added && !isScene) touched.add(at - 0.5)
    if (removed) for (let line = at; line < at + count; line++) touched.add(line)
    if (!added) at += count
    if (!removed) present += count
  }
  const quoted = quotedPlaces(storyboard, lines)
  const segments = splitStoryboardVideoBlocks(storyboard)
  return segments.flatMap(({ video }, index) => {
    const [first, last] = [quoted.get(index)?.[0], quoted.get(index)?.at(-1)]
    const others = [...quoted].sort(([a], [b]) => a - b)
    const start = others.findLast(([other]) => other < index)?.[1].at(-1) ?? -1
    const end = others.find(([other]) => other > index)?.[1][0] ?? lines.length
    const scene = openings!.findLast((place) => place > start && place <= (first ?? start))
    const from = scene === undefined ? start : scene - 0.4
    const next = last === undefined ? end : (openings!.find((place) => place > last && place < end) ?? end)
    return [...touched].some((place) => place > from && place < next) ? [] : [video]
  })
}
