// The spoken lines of a screenplay, numbered D01, D02 … Prompt and plan check both number them here.
import { peopleKnownIn } from '@shared/screenplay/known-people'
import { readScriptLine } from '@shared/screenplay/script-line'
import { mayBeName, parseEpisodeSpeaker } from '@shared/screenplay/speaker'
import { countShortDramaDialogueCharacters, isInWords, WORD_LENGTH } from '@shared/screenplay/spoken-characters'
import { spokenLines } from '@shared/screenplay/spoken-lines'
import { toSimplified } from '@shared/text/script'
import { UNIT_NUMBER_TOKEN_PATTERN } from '@shared/text/unit-numbers'
import { dialogueColonIndex, isDialoguePrefix, isNonSpeechLabel, stripMarkdownEmphasis } from './dialogue'
import { dialogueIdOf } from './dialogue-ledger'
import type { StoryboardDialogueLedgerEntry } from './types'

export interface ScreenplayDialogueTurn extends StoryboardDialogueLedgerEntry {
  /** The source line that opens the turn, from 1. */
  line: number
}

export interface ScreenplayDialogueSlice {
  /** Of the turn; `start` and `end` are offsets into its text. */
  id: string
  start: number
  end: number
  charCount: number
}

/** Whatever stands whole in 【】 is shown or done: 【黑屏】, 【系统提示：绑定成功】. */
const ACTION_OR_HEADING = /^(?:[△▲]|#{1,6}(?:\s|$)|【[^】]*】$|[-*—_=]{3,}$)/
/** 第一集完, （全剧终）, ——完——. Somebody may well say 完了 alone. */
const END_OF_SCRIPT = new RegExp(
  String.raw`^(?:[（(]?(?:(?:本集|全剧|第\s*${UNIT_NUMBER_TOKEN_PATTERN}\s*集)\s*(?:完|终|结束)|剧终|未完待续|待续)[）)]?|[—–-]+\s*[完终]\s*[—–-]+)$`,
)
const LABEL_DECORATION = /[【】[\]]|(?<!（)（[^）]*）|(?<!\()\([^)]*\)|。$/g
const OPENING_QUOTE = /^[“"「『]/
/** Speech that has stopped within a sentence. */
const GOES_ON = /[，,、；;：:]$/
const OPEN_QUOTATION = /[“「『][^“”「」『』]*$/
/** Where a writer has forgotten that, actions follow. */
const CLOSES_QUOTATION = /^[^“「『：:]*[”」』]/
const MAX_QUOTED_LINES = 20
/** No action says 我 or 你 outside a quotation, nor begins with a count such as 第二，不许再走。 */
const SPOKEN = /^(?:[^“”"「」『』]*(?:[你您咱]|(?<![自忘])我)|[第其][一二三四五六七八九十][，,、])/
/** Whether a plain line is speech also where nothing tells actions from that. */
export const isSpoken = (line: string): boolean => [OPENING_QUOTE, SPOKEN].some((form) => form.test(line))

const LEADING_DIRECTION = /^(?:（[^）]*）|\([^)]*\))\s*/
const WRAPPED_SPEECH = /^(?:“([^“”]*)”|"([^"]*)"|「([^「」]*)」|『([^『』]*)』)$/
const DIRECTION = /((?<!（)（[^）]*）|(?<!\()\([^)]*\))/
const PAUSE = /[，。！？；、…—]$/

/** Actions, headings of any kind and fields such as "场景：". */
export function isNonSpeechLine(line: string): boolean {
  const colon = dialogueColonIndex(line)
  const label = stripMarkdownEmphasis(colon > 0 ? line.slice(0, colon) : line).replace(LABEL_DECORATION, '')
  const { heading, references } = readScriptLine(line)
  return (
    ACTION_OR_HEADING.test(line) ||
    END_OF_SCRIPT.test(toSimplified(stripMarkdownEmphasis(line))) ||
    isNonSpeechLabel(label.trim()) ||
    heading !== undefined ||
    references.some(({ kind }) => kind === 'scene')
  )
}

/** Directions go; a voice that is heard but not seen keeps its whole label. */
function speakerKey(prefix: string): string {
  const label = stripMarkdownEmphasis(prefix)
  const speaker = parseEpisodeSpeaker(label)
  return speaker && !speaker.voice ? speaker.name : label
}

function spokenWords(text: string): string {
  const words = text.replace(LEADING_DIRECTION, '').trim()
  return words.replace(WRAPPED_SPEECH, '$1$2$3$4')
}

function formatError(line: number, fault: string): Error {
  return new Error(`剧本模式第${line}行${fault}，请使用“角色：台词”格式`)
}

export function numberTurns(turns: readonly Omit<ScreenplayDialogueTurn, 'id'>[]): ScreenplayDialogueTurn[] {
  return turns.map((turn, index) => ({ ...turn, id: dialogueIdOf(index + 1) }))
}

/** Above the first scene stand the fields of an episode: 前情提要：三年前. Only who is known to be somebody speaks there. */
function fieldReader(lines: readonly string[]): (at: number) => boolean {
  const readings = lines.map((line) => readScriptLine(line))
  const firstScene = readings.findIndex(({ heading }) => heading)
  const { listed, proven } = peopleKnownIn(readings)
  const inScenes = readings.slice(firstScene).flatMap(({ body, references }) => (body ? references : []))
  const known = new Set([...listed, ...proven, ...inScenes.map(({ name }) => name)])
  return (at) => {
    const { references = [] } = at < firstScene ? (readings[at] ?? {}) : {}
    return references.length > 0 && !references.some(({ name }) => known.has(name))
  }
}

/** All that is spoken, with the first line that looks like speech but names no speaker. */
function readScreenplayDialogue(source: string): { turns: ScreenplayDialogueTurn[]; fault?: Error } {
  let fault: Error | undefined
  const turns: { speaker: string; text: string; line: number }[] = []
  // Where no △ tells actions from speech that goes on, a plain line is an action, unless speech stands below its names.
  const hasMarkedActions = /^\s*[△▲]/m.test(source)
  let open: (typeof turns)[number] | undefined
  let isBelowName = false
  let isQuoted = false
  const read = spokenLines(source)
  const lines = read.map(({ text }) => text)
  const isField = fieldReader(lines)
  for (const [index, { at }] of read.entries()) {
    const text = lines[index]?.trim() ?? ''
    const colon = dialogueColonIndex(text)
    const prefix = text.slice(0, Math.max(0, colon))
    const isSilent = !text || isNonSpeechLine(text)
    if (isDialoguePrefix(prefix) || (!isSilent && parseEpisodeSpeaker(stripMarkdownEmphasis(prefix), mayBeName))) {
      // In "**林晚：** 你来了" the bold marks close after the colon.
      const speech = text.slice(colon + 1).replace(/^(?:\*\*(?=\s))?\s*/, '')
      open = { speaker: speakerKey(prefix), text: speech, line: at + 1 }
      isBelowName = !spokenWords(speech)
      const next = lines.slice(index + 1, index + MAX_QUOTED_LINES)
      isQuoted = OPEN_QUOTATION.test(speech) && CLOSES_QUOTATION.test(next.join('\n'))
      if (!isField(index)) turns.push(open)
    } else if (isSilent) open = undefined
    else if (prefix) fault ??= formatError(at + 1, '说话人格式无法识别')
    else if (open) {
      const isSpeech = isSpoken(text) || GOES_ON.test(open.text) || (isQuoted && OPEN_QUOTATION.test(open.text))
      if (hasMarkedActions || isBelowName || isSpeech) open.text += `\n${text}`
    } else if (OPENING_QUOTE.test(text)) fault ??= formatError(at + 1, '台词缺少说话人')
  }
  const spoken = turns.flatMap((turn) => {
    const text = spokenWords(turn.text.trim())
    return text.trim() ? { ...turn, text, charCount: countShortDramaDialogueCharacters(text) } : []
  })
  return { turns: numberTurns(spoken), fault }
}

/** Throws a message for the user at the first line that looks like speech but names no speaker. */
export function extractScreenplayDialogue(source: string): ScreenplayDialogueTurn[] {
  const { turns, fault } = readScreenplayDialogue(source)
  if (fault) throw fault
  return turns
}

/** How much is spoken, also in a text with lines of which nobody can tell who says them. */
export const countScreenplayDialogue = (source: string): number =>
  readScreenplayDialogue(source).turns.reduce((sum, { charCount }) => sum + charCount, 0)

interface Boundary {
  end: number
  /** Spoken characters from the start of the turn. */
  count: number
  isPause: boolean
}

/** Where a turn may be cut: behind each character, but never inside a direction. */
function boundariesOf(text: string): Boundary[] {
  const areWords = isInWords(text)
  const segmenter = new Intl.Segmenter('zh', { granularity: areWords ? 'word' : 'grapheme' })
  const tokens = text
    .split(DIRECTION)
    .flatMap((piece, index) => (index % 2 ? piece : Array.from(segmenter.segment(piece), ({ segment }) => segment)))
  let end = 0
  let count = 0
  return tokens.map((token) => {
    end += token.length
    const spoken = countShortDramaDialogueCharacters(token)
    count += areWords ? Math.sign(spoken) * WORD_LENGTH : spoken
    return { end, count: Math.round(count), isPause: (areWords ? /[,.!?;…—]$/ : PAUSE).test(token) }
  })
}

/** The end of the next of `parts` slices: near an even share, at a pause if one is close enough. */
function nextCut(boundaries: Boundary[], from: Boundary, total: number, parts: number, budget: number) {
  const remaining = total - from.count
  const target = Math.ceil(remaining / parts)
  const min = Math.max(1, remaining - (parts - 1) * budget)
  const max = Math.min(budget, remaining - (parts - 1))
  const tolerance = Math.floor(target / 3)
  const distance = ({ count }: Boundary) => Math.abs(count - from.count - target)

  let safe: Boundary | undefined
  let pause: Boundary | undefined
  for (const boundary of boundaries) {
    const sum = boundary.count - from.count
    if (safe && sum > Math.min(max, target + tolerance)) break
    if (sum < min || sum > max) continue
    if (!safe || distance(boundary) <= distance(safe)) safe = boundary
    if (boundary.isPause && distance(boundary) <= (pause ? distance(pause) : tolerance)) pause = boundary
  }
  return pause ?? safe
}

/** The slices touch and cover the whole text. What cannot be cut stays in the last one, above the budget. */
export function splitLongTurn(
  { id, text, charCount }: ScreenplayDialogueTurn,
  budget: number,
): ScreenplayDialogueSlice[] {
  const boundaries = charCount > budget ? boundariesOf(text) : []
  const slices: ScreenplayDialogueSlice[] = []
  let from: Boundary = { end: 0, count: 0, isPause: false }
  for (let parts = Math.ceil(charCount / budget); parts > 1; parts--) {
    const cut = nextCut(boundaries, from, charCount, parts, budget)
    if (!cut) break
    slices.push({ id, start: from.end, end: cut.end, charCount: cut.count - from.count })
    from = cut
  }
  return [...slices, { id, start: from.end, end: text.length, charCount: charCount - from.count }]
}
