// Which lines of its script each segment of a storyboard tells. Nobody has noted that, but the speeches are quoted, and what
// is filmed keeps most of its words.
import { withoutHeading } from '@shared/chapters/heading'
import { wordsToCompare as wordsOf } from '@shared/chapters/source-mark'
import { readScriptLine, sceneOpenings } from '@shared/screenplay/script-line'
import { FILMED_LABEL } from '@shared/screenplay/speaker'
import { spokenLines } from '@shared/screenplay/spoken-lines'
import { pairsOf } from '@shared/text/wording'
import { dialogueColonIndex, extractShortDramaDialogueTurns, isNonSpeechLabel } from './dialogue'
import { TRANSITION } from './segments'
import { findBalancedQuotedSpans } from './shot-dialogue'

/** Of a speech. Shorter ones stand in many. */
const SHORTEST_PART = 4

export const openingsOf = (lines: readonly string[]): number[] =>
  sceneOpenings(lines.map((text, place) => ({ text, place }))).map(({ place }) => place)

const labelOf = (line: string) => line.slice(0, Math.max(0, dialogueColonIndex(line)))
/** 人物：林晚 stands below many heads. */
export const isLabelled = (line: string) => isNonSpeechLabel(labelOf(line))

/** A head with nothing below it is no scene yet. */
export function linesOf(script: string): string[] {
  const lines = spokenLines(withoutHeading(script.trim()))
    .map(({ written }) => written)
    .filter(wordsOf)
  const openings = new Set(openingsOf(lines)).add(lines.length)
  return lines.filter((_, at) => !openings.has(at) || !openings.has(at + 1))
}

/** What a line says, for a comparison of two scripts. A scene before which another one was added has a new number. */
export function wordsOfLine(line: string): string {
  const scene = readScriptLine(line).heading?.number?.split('-').at(-1)
  return scene ? wordsOf(line).replace(scene, '') : wordsOf(line)
}

/** A script that begins in the middle of a scene, below the head that the scene had in its former one. */
export function withSceneHead(script: string, former: string): string {
  const lines = linesOf(former)
  const [first = ''] = linesOf(script).map(wordsOfLine)
  const at = lines.findIndex((line) => wordsOfLine(line) === first)
  const opening = openingsOf(lines).findLast((place) => place <= at) ?? at
  const head = lines.slice(opening, at).filter((line, place) => place === 0 || isLabelled(line))
  return [...head, withoutHeading(script.trim())].join('\n')
}

/** Whether a storyboard quotes the speech, or has the action in the script's own words. */
export function tellsVerbatim(storyboard: string, line: string): boolean {
  const turns = extractShortDramaDialogueTurns(line)
  const words = wordsOf(line)
  if (turns.length === 0) return words.length > SHORTEST_PART && wordsOf(storyboard).includes(words)
  const quotes = findBalancedQuotedSpans(storyboard).map(({ content }) => wordsOf(content))
  return turns.every(({ spokenText }) => quotes.includes(wordsOf(spokenText)))
}

/** Whether a storyboard has the speeches of a line, which several shots may share, or the line as the script writes it. */
export function quotesSpeeches(storyboard: string, line: string): boolean {
  const said = findBalancedQuotedSpans(storyboard).map(({ content }) => wordsOf(content))
  const speeches = extractShortDramaDialogueTurns(line).flatMap(({ spokenText }) => spokenText.split(/[（(].*?[）)]/))
  return storyboard.includes(line) || speeches.every((speech) => said.join('').includes(wordsOf(speech)))
}

/** For each segment the lines of the speeches in it, wherever it stands. */
function quotedLines(segments: readonly string[], lines: readonly string[]): number[][] {
  const turns = lines.flatMap((text, line) =>
    extractShortDramaDialogueTurns(text).map(({ spokenText }) => ({ line, words: wordsOf(spokenText) })),
  )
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

/** Both answer segments by their places in the storyboard. Between two lines is a place as well: 3.5. */
export function readToldLines(segments: readonly string[], lines: readonly string[], toldBy: Map<string, number[]>) {
  const openings = openingsOf(lines)
  /** What stands above the first scene opens it. */
  const sceneOf = (place: number) => Math.max(1, openings.filter((opening) => opening <= place).length)
  /** The head of a scene tells nothing by itself. */
  const telling = [...lines.keys()].filter((place) => !openings.includes(place))
  const quoted = quotedLines(segments, lines)
  const spoken = [...new Set(quoted.flat())].toSorted((a, b) => a - b)
  const quotersOf = (line = -1) => quoted.flatMap((own, segment) => (own.includes(line) ? segment : []))

  const words = segments.map((text) => wordsOf(text.replace(TRANSITION, '')))
  const pairs = lines.flatMap((line) => [...pairsOf(wordsOf(line))]).toSorted()
  const repeated = new Set(pairs.filter((pair, at) => pair === pairs[at - 1]))
  /** 林晚弯腰捡起香 has most of what only 她弯腰捡起香 says. 林晚 stands in many lines, and tells none from another. */
  function hasMostOf(clause: string, segment: number): boolean {
    const own = [...pairsOf(clause)].filter((pair) => !repeated.has(pair))
    return own.filter((pair) => words[segment]!.includes(pair)).length > Math.max(1, own.length / 2)
  }

  /** What stands between two speeches is filmed with either, or by a silent segment between. Its words tell by whom. */
  const actions = telling.flatMap((line) => {
    if (spoken.includes(line)) return []
    const next = spoken.find((other) => other > line)
    const [before, after] = [quotersOf(spoken.findLast((other) => other < line)), quotersOf(next)]
    // A speech that was added at the end stands behind what a silent segment tells, though the one before has taken it over.
    const end = next === lines.length - 1 ? Infinity : Math.min(Infinity, ...after)
    const isBetween = (segment: number) => segment > Math.max(-1, ...before) && segment < end
    const silent = quoted.flatMap((own, segment) => (own.length === 0 && isBetween(segment) ? segment : []))
    const action = wordsOf(lines[line]!)
    // A segment that was made anew may film what its neighbour does.
    const verbatim = words.flatMap((own, segment) =>
      own.includes(action) && hasMostOf(action, segment) ? segment : [],
    )
    const able = [...new Set([...before, ...silent, ...after, ...verbatim])]
    const clauses = lines[line]!.split(/[，。！？；,!?;]/)
      .map(wordsOf)
      .filter(Boolean)
    const sure = clauses.map((clause) => able.filter((segment) => hasMostOf(clause, segment)))
    // Nor does 人物：林晚, and 字幕：三年后 only does where somebody shows it. Many storyboards leave that out.
    if (isLabelled(lines[line]!) && !(FILMED_LABEL.test(labelOf(lines[line]!)) && sure.flat().length > 0)) return []
    return { line, able, verbatim, clauses, sure }
  })
  const scenes = quoted.map((own, segment) => {
    const filmed = actions.flatMap(({ line, sure }) => (sure.flat().includes(segment) ? line : []))
    return [...own, ...filmed].map(sceneOf)
  })
  const tellers = new Map(spoken.map((line) => [line, quotersOf(line)]))
  for (const { line, able, verbatim, clauses, sure } of actions) {
    const inScene = able.filter((segment) => !scenes[segment]!.length || scenes[segment]!.includes(sceneOf(line)))
    const others = toldBy.get(lines[line]!) ?? [verbatim, inScene, able].find(({ length }) => length > 0) ?? []
    // 当，当 is too short to find a line by. Where the rest of that is found, whoever has 当 films it.
    const isFound = sure.flat().length > 0
    const having = (clause: string) => others.filter((segment) => isFound && words[segment]!.includes(clause))
    const found = clauses.map((clause, at) => [sure[at]!, having(clause), others].find(({ length }) => length > 0))
    tellers.set(line, [...new Set(found.flatMap((segments = []) => segments))])
  }

  const shown = new Map(actions.map(({ line, sure }) => [line, sure.flat()]))
  return {
    /** Who has the words of an action, whoever else may film it. */
    showersAt: (place: number): number[] => shown.get(place) ?? [],
    tellersAt(place: number): number[] {
      const own = tellers.get(place)
      if (own) return own
      const inScene = telling.filter((line) => tellers.has(line) && sceneOf(line) === sceneOf(place))
      const beside = [inScene.findLast((line) => line < place) ?? [], inScene.find((line) => line > place) ?? []].flat()
      // By day or by night is how the whole scene is filmed.
      return [...new Set((openings.includes(place) ? inScene : beside).flatMap((line) => tellers.get(line)!))]
    },
    /** Who quotes the line, or tells it alone. */
    ownersAt(place: number): number[] {
      const own = tellers.get(place) ?? []
      return own.length === 1 || spoken.includes(place) ? own : []
    },
  }
}
