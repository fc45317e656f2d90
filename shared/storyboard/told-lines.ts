// Which lines of its script each segment of a storyboard tells. Nobody has noted that, but the speeches are quoted.
import { wordsToCompare as wordsOf } from '@shared/chapters/source-mark'
import { readScriptLine, sceneOpenings } from '@shared/screenplay/script-line'
import { dialogueColonIndex, extractShortDramaDialogueTurns, isNonSpeechLabel } from './dialogue'
import { findBalancedQuotedSpans } from './shot-dialogue'

/** Of a speech. Shorter ones stand in many. */
const SHORTEST_PART = 4

export const openingsOf = (lines: readonly string[]): number[] =>
  sceneOpenings(lines.map((text, place) => ({ text, place }))).map(({ place }) => place)

/** What a line says, for a comparison of two scripts. A scene before which another one was added has a new number. */
export function wordsOfLine(line: string): string {
  const scene = readScriptLine(line).heading?.number?.split('-').at(-1)
  return scene ? wordsOf(line).replace(scene, '') : wordsOf(line)
}

/** For each segment the lines of the speeches in it, wherever it stands. */
function quotedLines(segments: readonly string[], lines: readonly string[]): number[][] {
  const turns = extractShortDramaDialogueTurns(lines.join('\n')).map(({ lineIndex, spokenText }) => ({
    line: lineIndex,
    words: wordsOf(spokenText),
  }))
  /** A long speech is told by several shots. */
  function linesSaying(words: string): number[] {
    const whole = turns.filter((turn) => turn.words === words)
    const isPart = whole.length === 0 && words.length >= SHORTEST_PART
    return (isPart ? turns.filter((turn) => turn.words.includes(words)) : whole).map(({ line }) => line)
  }
  let place = -1
  return segments.map((text) => {
    const quotes = findBalancedQuotedSpans(text).flatMap(({ content }) => {
      const said = linesSaying(wordsOf(content))
      return said.length > 0 ? [said] : []
    })
    const sure = quotes.flatMap((said) => (said.length === 1 ? said : []))
    const distanceOf = (line: number) => Math.min(...sure.map((other) => Math.abs(other - line)))
    // What is said more than once is told beside the rest of the segment, or behind the one before.
    return quotes.map((said) => {
      const nearest = sure.length > 0 ? said.toSorted((a, b) => distanceOf(a) - distanceOf(b))[0] : undefined
      return (place = nearest ?? said.find((line) => line > place) ?? said.at(-1)!)
    })
  })
}

/** Every segment asks for the same places. */
function remembering(read: (place: number) => number[]): typeof read {
  const known = new Map<number, number[]>()
  return (place) => {
    const answer = known.get(place) ?? read(place)
    known.set(place, answer)
    return answer
  }
}

/**
 * Both answer segments by their places in the storyboard. What stands between two speeches may belong to either, but for a
 * new scene, which begins the second. Between two lines is a place as well: 3.5.
 */
export function readToldLines(segments: readonly string[], lines: readonly string[]) {
  const openings = openingsOf(lines)
  const quoted = quotedLines(segments, lines)
  const quotedBy = new Map<number, number[]>()
  for (const [segment, own] of quoted.entries())
    for (const line of new Set(own)) quotedBy.set(line, [...(quotedBy.get(line) ?? []), segment])
  const spoken = [...quotedBy.keys()].toSorted((a, b) => a - b)

  /** The head of a scene, and who is in it, tell nothing by themselves. */
  function isHead(place: number): boolean {
    const line = lines[place] ?? ''
    return openings.includes(place) || isNonSpeechLabel(line.slice(0, Math.max(0, dialogueColonIndex(line))))
  }

  /** One without speech tells what stands between its neighbours. */
  const silent = quoted.flatMap((own, segment) => {
    if (own.length > 0) return []
    const next = quoted.slice(segment).find(({ length }) => length)
    const before = (quoted.slice(0, segment).findLast(({ length }) => length) ?? []).toSorted((a, b) => a - b)
    // A speech that was added at the end stands behind what it tells, though the segment before has taken it over.
    const last = (!next && before.at(-1) === lines.length - 1 ? before.at(-2) : before.at(-1)) ?? -1
    let end = next ? Math.min(...next) : (spoken.find((line) => line > last) ?? lines.length)
    while (end > 0 && isHead(end - 1)) end--
    return { segment, start: next ? (spoken.findLast((line) => line < end) ?? -1) : last, end }
  })
  const isParted = (from: number, to: number) => openings.some((opening) => opening > from && opening <= to)

  const tellersAt = remembering((place) => {
    const own = quotedBy.get(place)
    if (own) return own
    // By day or by night is how the whole scene is filmed.
    const end = openings.includes(place) ? (openings.find((opening) => opening > place) ?? lines.length) : place
    const inScene = spoken.filter((line) => line > place && line < end)
    const before = spoken.findLast((line) => line < place) ?? -1
    const after = spoken.find((line) => line > place) ?? lines.length
    const around = [isParted(before, place) ? -1 : before, isParted(place, after) ? -1 : after]
    const between = silent.filter(({ start, end }) => place > start && place < end).map(({ segment }) => segment)
    const tellers = [...new Set([...[...around, ...inScene].flatMap((line) => quotedBy.get(line) ?? []), ...between])]
    // What stands above the first scene opens it.
    return tellers.length > 0 || before >= 0 ? tellers : (quotedBy.get(after) ?? [])
  })

  const words = segments.map(wordsOf)
  /** Who quotes the line, or tells it alone: if only one has its words, that one. */
  const ownersAt = remembering((place) => {
    const tellers = tellersAt(place)
    if (quotedBy.has(place)) return tellers
    const line = wordsOf(lines[place] ?? '')
    const [owner, ...others] = tellers.length > 1 ? tellers.filter((one) => words[one]!.includes(line)) : tellers
    return owner === undefined || others.length > 0 || isHead(place) ? [] : [owner]
  })
  return { tellersAt, ownersAt }
}
