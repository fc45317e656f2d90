// The spoken lines of an episode that repeat a line of their scene or are too long. The model decides which matter.
import { readScriptLine } from '@shared/screenplay/script-line'
import { spokenCharacters } from '@shared/screenplay/spoken-characters'
import { spokenLines } from '@shared/screenplay/spoken-lines'
import {
  dialogueColonIndex,
  extractShortDramaDialogueTurns,
  type ShortDramaDialogueRisk,
  speakersOf,
} from '@shared/storyboard/dialogue'
import { fnv1aBase36 } from '@shared/text/fingerprint'
import { pairsOf } from '@shared/text/wording'
import { pickFields } from '@shared/values'

/**
 * Counted in spoken units of the episode, before the filter by scene, so lines of another scene
 * within the window use up places.
 */
const WINDOW_SIZE = 10
/**
 * Inclusive: a similarity of exactly this value still makes a candidate.
 */
const MINIMUM_SIMILARITY = 0.68
const MAX_CANDIDATES = 60
/**
 * Measured on the normalized text, so that short calls such as 站住 are not reported each time they
 * come back.
 */
const MIN_COMPARED_LENGTH = 3
/**
 * Below this length, being part of a longer line says little, and only the shared pairs count.
 */
const MIN_CONTAINED_LENGTH = 5
const CONTEXT_UNITS = 2

/**
 * One speech by one named speaker. The lineIndex is zero-based while the number inside the id
 * starts at 1, and normalizedText serves for comparison, not for display.
 */
export interface ShortDramaDialogueUnit {
  id: string
  sceneId: string
  lineIndex: number
  speaker: string
  rawLine: string
  spokenText: string
  normalizedText: string
  effectiveCharacters: number
  lengthRisk: ShortDramaDialogueRisk
}

export interface ShortDramaDialogueRepeatCandidate {
  id: string
  sceneId: string
  /** The earlier line first, as in `speakers`. */
  unitIds: string[]
  speakers: string[]
  /**
   * A change of speaker hides whether the words were the same or merely close; the similarity
   * still tells.
   */
  kind: 'exact' | 'near' | 'cross-speaker'
  /** The later line. */
  sourceText: string
  repeatedText: string
  similarity: number
  contextBefore: string[]
  contextAfter: string[]
}

/**
 * Both the type of the length candidates and the fields copied into them come from this list, so
 * the two can't drift apart.
 */
const LENGTH_FIELDS = ['id', 'sceneId', 'speaker', 'rawLine', 'effectiveCharacters', 'lengthRisk'] as const

/** As requests carry it: the candidates, without the lines that nothing is wrong with. */
export interface ShortDramaDialogueLocalEvidence {
  repeatCandidates: ShortDramaDialogueRepeatCandidate[]
  lengthCandidates: Pick<ShortDramaDialogueUnit, (typeof LENGTH_FIELDS)[number]>[]
}

/**
 * Folds character width and case and drops what isn't spoken, so that 站住！ and 站住。 compare as
 * equal.
 */
const normalizeSemantics = (text: string) => spokenCharacters(text.normalize('NFKC').toLowerCase()).join('')

export function extractShortDramaDialogueUnits(text: string): ShortDramaDialogueUnit[] {
  // Carried from line to line by the callback below, so the lines must be visited in text order.
  let sceneId = 'scene-unknown'
  return spokenLines(text).flatMap(({ text: line, written: rawLine, at: lineIndex }) => {
    const { heading } = readScriptLine(line)
    // A heading's number is preferred to its place; a heading with neither, like an ordinary line,
    // leaves the current scene as it is.
    sceneId = heading?.number ?? heading?.place ?? sceneId
    const [turn] = heading ? [] : extractShortDramaDialogueTurns(line)
    const [speaker, ...chorus] = turn ? speakersOf(line.slice(0, dialogueColonIndex(line))) : []
    // Lines spoken by several people together are dropped, since a unit has room for one speaker.
    if (!turn || !speaker || chorus.length) return []
    const { spokenText, effectiveCharacters, risk } = turn
    // The line number is part of the id, which keeps two identical speeches apart but also changes
    // the id when lines are inserted above.
    return {
      id: `dialogue-${lineIndex + 1}-${fnv1aBase36([sceneId, speaker, spokenText].join('|'))}`,
      sceneId,
      lineIndex,
      speaker,
      rawLine,
      spokenText,
      normalizedText: normalizeSemantics(spokenText),
      effectiveCharacters,
      lengthRisk: risk,
    }
  })
}

/** Of two normalized texts: the share of common character pairs, or of the longer text that the shorter one fills. */
function similarityOf(left: string, right: string): number {
  if (left === right) return 1
  const [a, b] = [[...left], [...right]]
  const [pairsA, pairsB] = [pairsOf(left), pairsOf(right)]
  // The pairs are compared as sets, so a pair that recurs within a line counts once. The lower
  // bound of 1 avoids dividing by zero when neither text has a pair.
  const dice = (2 * [...pairsA].filter((pair) => pairsB.has(pair)).length) / Math.max(1, pairsA.size + pairsB.size)
  const shorter = Math.min(a.length, b.length)
  const isContained = shorter >= MIN_CONTAINED_LENGTH && (left.includes(right) || right.includes(left))
  // The better of two measures wins. 你给我站住别动 fills 7 of the 9 characters of 你给我站住别动啊喂, which gives
  // 0.778 and already passes the threshold.
  return Math.round(Math.max(dice, isContained ? shorter / Math.max(a.length, b.length) : 0) * 1000) / 1000
}

/**
 * Handed directly to flatMap, so the parameters must stay item, index and whole array. It yields
 * at most one candidate for a later line, and an empty array stands for none.
 */
function repeatOf(later: ShortDramaDialogueUnit, index: number, units: readonly ShortDramaDialogueUnit[]) {
  const isComparable = ({ normalizedText }: ShortDramaDialogueUnit) => normalizedText.length >= MIN_COMPARED_LENGTH
  const inScene = (from: number, to: number) =>
    units.slice(Math.max(0, from), to).filter(({ sceneId }) => sceneId === later.sceneId)
  if (!isComparable(later)) return []
  // The slice ends before the line itself, so it isn't compared with itself. Exact matches sort
  // first, then higher similarity, and ties keep text order: of three identical lines, the third
  // is paired with the first, not the second.
  const [best] = inScene(index - WINDOW_SIZE, index)
    .filter(isComparable)
    .map((earlier) => ({
      earlier,
      isExact: earlier.normalizedText === later.normalizedText,
      similarity: similarityOf(earlier.normalizedText, later.normalizedText),
    }))
    .sort((a, b) => Number(b.isExact) - Number(a.isExact) || b.similarity - a.similarity)
  if (!best || best.similarity < MINIMUM_SIMILARITY) return []

  const { earlier, isExact, similarity } = best
  const ownKind = isExact ? 'exact' : 'near'
  const kind = earlier.speaker === later.speaker ? ownKind : 'cross-speaker'
  // The context surrounds the later line, up to two units on each side, and shrinks at a scene's
  // edge because neighbours from other scenes are filtered out.
  const candidate: ShortDramaDialogueRepeatCandidate = {
    id: `dialogue-repeat-${fnv1aBase36([earlier.id, later.id, kind].join('|'))}`,
    sceneId: later.sceneId,
    unitIds: [earlier.id, later.id],
    speakers: [earlier.speaker, later.speaker],
    kind,
    sourceText: later.rawLine,
    repeatedText: earlier.rawLine,
    similarity,
    contextBefore: inScene(index - CONTEXT_UNITS, index).map(({ rawLine }) => rawLine),
    contextAfter: inScene(index + 1, index + 1 + CONTEXT_UNITS).map(({ rawLine }) => rawLine),
  }
  return candidate
}

export function buildShortDramaDialogueLocalEvidence(text: string): ShortDramaDialogueLocalEvidence {
  const units = extractShortDramaDialogueUnits(text)
  const tooLong = units.filter(({ lengthRisk }) => lengthRisk !== 'normal')
  // Both lists are cut in text order, so in an episode with more candidates the later ones are
  // left out, not the weaker ones.
  return {
    repeatCandidates: units.flatMap(repeatOf).slice(0, MAX_CANDIDATES),
    lengthCandidates: pickFields(tooLong.slice(0, MAX_CANDIDATES), ...LENGTH_FIELDS),
  }
}
