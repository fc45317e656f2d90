import { isNoCharacter, isScriptFieldLabel, LATIN_NAME, withoutAlignment } from '@shared/screenplay/speaker'
import { countShortDramaDialogueCharacters, PARENTHETICAL } from '@shared/screenplay/spoken-characters'
import { spokenLines } from '@shared/screenplay/spoken-lines'

export const SHORT_DRAMA_DIALOGUE_RECOMMENDED_MAX = 25
export const SHORT_DRAMA_DIALOGUE_RISK_MIN = 31
export const SHORT_DRAMA_DIALOGUE_HIGH_RISK_MIN = 46
export const SHORT_DRAMA_DIALOGUE_CRITICAL_MIN = 71
export const SHORT_DRAMA_DIALOGUE_ESTIMATED_CHARS_PER_SECOND = 4

export type ShortDramaDialogueRisk = 'normal' | 'risk' | 'high-risk' | 'critical'

export interface ShortDramaDialogueTurn {
  lineIndex: number
  rawLine: string
  spokenText: string
  effectiveCharacters: number
  estimatedSeconds: number
  risk: ShortDramaDialogueRisk
}

export interface ShortDramaDialogueSummary {
  turns: ShortDramaDialogueTurn[]
  turnCount: number
  totalCharacters: number
  /** These three describe the longest turn. */
  maxCharacters: number
  maxEstimatedSeconds: number
  risk: ShortDramaDialogueRisk
}

const MAX_PREFIX_LENGTH = 42
// Only a prefix made of nothing else is a scene heading: 外婆, 夜华 and 内侍 do speak.
const SCENE_MARKS = /^(?:[内外日夜]景?|[\s/／、·-])+$/
/** （合唱）：啦啦啦 */
const WHOLLY_IN_BRACKETS = /^[（(]([^（）()]+)[）)]$/
const SPEAKER_SEPARATOR = /[、，,/／&＆+＋]| and /i
const SPEAKER_NAME = /^[\p{L}\p{N}·・\-—_]{1,20}$/u

export function resolveShortDramaDialogueLengthRisk(characters: number): ShortDramaDialogueRisk {
  if (characters >= SHORT_DRAMA_DIALOGUE_CRITICAL_MIN) return 'critical'
  if (characters >= SHORT_DRAMA_DIALOGUE_HIGH_RISK_MIN) return 'high-risk'
  return characters >= SHORT_DRAMA_DIALOGUE_RISK_MIN ? 'risk' : 'normal'
}

/** Without marks of emphasis, those around a name (【林晚】), and the one of a list. */
export function stripMarkdownEmphasis(text: string): string {
  return text
    .replace(/^\s*(?:[-•]\s+|\d{1,3}[.、)）]\s*(?=[^\s\d]))|\*+|__|`/g, '')
    .trim()
    .replace(/^【([^【】]{1,20})】(?=$|[（(])/, '$1')
}

/** That of a time such as 08:30 or 8:30 is none, and “路人1：3块钱” is speech. */
const SPEECH_COLON = /(?<!\d\d)：|：(?!\d\d)|(?<!\d):|:(?!\d\d)/

/** The first colon of speech outside parentheses, or -1. */
export function dialogueColonIndex(line: string): number {
  return line.replace(PARENTHETICAL, (direction) => ' '.repeat(direction.length)).search(SPEECH_COLON)
}

/** Heads a field, a numbered unit or a scene. */
export function isNonSpeechLabel(label: string): boolean {
  return isScriptFieldLabel(label) || SCENE_MARKS.test(label)
}

/** Who speaks, by the text before a colon; nobody when it is no speaker's label. */
export function speakersOf(value: string): string[] {
  const prefix = withoutAlignment(stripMarkdownEmphasis(value)).replace(WHOLLY_IN_BRACKETS, '$1')
  if (!prefix || prefix.startsWith('△') || prefix.length > MAX_PREFIX_LENGTH) return []
  // Commercials have a VO that belongs to nobody.
  if (isNoCharacter(prefix)) return [prefix]
  const label = prefix
    .replace(/(?<![a-z])(?:OS|VO)$/i, '')
    .replace(PARENTHETICAL, '')
    .trim()
  if (isNonSpeechLabel(label)) return []
  const names = label.split(SPEAKER_SEPARATOR).map((name) => name.trim())
  return names.every((name) => SPEAKER_NAME.test(name) || LATIN_NAME.test(name)) ? names : []
}

export const isDialoguePrefix = (value: string) => speakersOf(value).length > 0

function speechAfterSpeaker(line: string): string {
  const colon = dialogueColonIndex(line)
  return colon > 0 && isDialoguePrefix(line.slice(0, colon)) ? line.slice(colon + 1).trim() : ''
}

function wholeLineAsSpeech(line: string): string {
  return line.startsWith('△') || isNonSpeechLabel(line.slice(0, Math.max(0, dialogueColonIndex(line)))) ? '' : line
}

function readTurns(text: string, speechOf: (line: string) => string): ShortDramaDialogueTurn[] {
  return spokenLines(text).flatMap(({ text, written: rawLine, at: lineIndex }) => {
    const spokenText = speechOf(text.trim())
    if (!spokenText) return []
    const effectiveCharacters = countShortDramaDialogueCharacters(spokenText)
    const seconds = effectiveCharacters / SHORT_DRAMA_DIALOGUE_ESTIMATED_CHARS_PER_SECOND
    const risk = resolveShortDramaDialogueLengthRisk(effectiveCharacters)
    return {
      lineIndex,
      rawLine,
      spokenText,
      effectiveCharacters,
      estimatedSeconds: Math.round(seconds * 10) / 10,
      risk,
    }
  })
}

export function extractShortDramaDialogueTurns(text = ''): ShortDramaDialogueTurn[] {
  return readTurns(text, speechAfterSpeaker)
}

/** With `assumeDialogue`, a text that names no speaker is measured line by line as speech. */
export function analyzeShortDramaDialogueText(text = '', { assumeDialogue = false } = {}): ShortDramaDialogueSummary {
  const labelled = extractShortDramaDialogueTurns(text)
  const turns = labelled.length || !assumeDialogue ? labelled : readTurns(text, wholeLineAsSpeech)
  const [longest] = turns.toSorted((a, b) => b.effectiveCharacters - a.effectiveCharacters)
  return {
    turns,
    turnCount: turns.length,
    totalCharacters: turns.reduce((sum, turn) => sum + turn.effectiveCharacters, 0),
    maxCharacters: longest?.effectiveCharacters ?? 0,
    maxEstimatedSeconds: longest?.estimatedSeconds ?? 0,
    risk: longest?.risk ?? 'normal',
  }
}
