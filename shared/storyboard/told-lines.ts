// Which lines of its script each segment of a storyboard tells. Nobody has noted that, but the speeches are quoted, and what
// is filmed keeps most of its words.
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

/** 林晚弯腰捡起香 has most of 她弯腰捡起香, and hardly another clause about 林晚 does. */
function hasMostOf(clause: string, text: string): boolean {
  const pairs = Array.from({ length: clause.length - 1 }, (_, at) => clause.slice(at, at + 2))
  return pairs.filter((pair) => text.includes(pair)).length > pairs.length / 2
}

/** Both answer segments by their places in the storyboard. Between two lines is a place as well: 3.5. */
export function readToldLines(segments: readonly string[], lines: readonly string[]) {
  const openings = openingsOf(lines)
  /** What stands above the first scene opens it. */
  const sceneOf = (place: number) => Math.max(1, openings.filter((opening) => opening <= place).length)
  const places = [...lines.keys()]
  /** The head of a scene, and who is in it, tell nothing by themselves. */
  const telling = places.filter((place) => {
    const line = lines[place]!
    return !openings.includes(place) && !isNonSpeechLabel(line.slice(0, Math.max(0, dialogueColonIndex(line))))
  })
  const words = segments.map(wordsOf)
  const quoted = quotedLines(segments, lines)
  const spoken = [...new Set(quoted.flat())].toSorted((a, b) => a - b)
  const quotersOf = (line = -1) => quoted.flatMap((own, segment) => (own.includes(line) ? segment : []))

  /** The nearest of these lines on either side, as far as they are of the same scene. */
  const beside = (place: number, among: readonly number[]) =>
    [among.findLast((line) => line < place) ?? [], among.find((line) => line > place) ?? []]
      .flat()
      .filter((line) => sceneOf(line) === sceneOf(place))

  /** What stands between two speeches may belong to either, or to a silent segment between: whoever has its words. */
  function filmersOf(line: number): number[] {
    const before = quotersOf(spoken.findLast((other) => other < line))
    // A speech that was added at the end stands behind what a silent segment tells, though the one before has taken it over.
    const after = quotersOf(spoken.find((other) => other > line && other < lines.length - 1))
    const silent = quoted.flatMap((own, segment) =>
      own.length === 0 && segment > Math.max(-1, ...before) && segment < Math.min(Infinity, ...after) ? segment : [],
    )
    const able = [...beside(line, spoken).flatMap(quotersOf), ...silent]
    const clauses = lines[line]!.split(/[，。！？；,!?;]/).map(wordsOf)
    const told = clauses.filter(Boolean).flatMap((clause) => {
      const sure = able.filter((segment) => hasMostOf(clause, words[segment]!))
      return sure.length > 0 ? sure : able
    })
    return [...new Set(told)]
  }
  const tellers = new Map(telling.map((line) => [line, spoken.includes(line) ? quotersOf(line) : filmersOf(line)]))

  return {
    tellersAt(place: number): number[] {
      const own = tellers.get(place)
      if (own) return own
      // By day or by night is how the whole scene is filmed.
      const scene = openings.includes(place) && telling.filter((line) => sceneOf(line) === sceneOf(place))
      return [...new Set((scene || beside(place, telling)).flatMap((line) => tellers.get(line)!))]
    },
    /** Who quotes the line, or tells it alone. */
    ownersAt(place: number): number[] {
      const own = tellers.get(place) ?? []
      return own.length === 1 || spoken.includes(place) ? own : []
    },
  }
}
