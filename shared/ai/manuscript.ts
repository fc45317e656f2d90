// Prose is stored as it comes. What a model says around it, to the one who asked, is no part of it.
import { parseEpisodeSpeaker } from '../screenplay/speaker'
import { toSimplified } from '../text/script'
import { readUnitTitle } from '../text/unit-titles'
import { isRecord, scalarText } from '../values'
import { findWholeRecord } from './extract-json'
import { isBrokenOff, isOmitted } from './left-out'
import { isRepeated, withoutRepeatedEnding } from './repetition'
import {
  bareForm,
  CLOSINGS,
  COURTESIES,
  DOCUMENT_CLOSINGS,
  DOCUMENT_OPENINGS,
  isAboutText,
  isRemark,
  isSaid,
  isWritersHeading,
  LABEL,
  LISTED,
  OPENINGS,
  type Saying,
  SET_OFF,
  TALK_CLOSINGS,
  TALK_OPENINGS,
  withoutMarks,
} from './sayings'
import { lastWriting } from './second-writing'
import { findMarkedText, type MarkedText, withoutTextMarks } from './text-marks'

interface ManuscriptOptions {
  /** The text that the reply goes back to. A line that stands in it is the author's, whatever it looks like. */
  own?: string
  /** Of a chapter whose title stands above its text. Without one, a title line stays. */
  title?: string
  /** The reply was given in a conversation, where a model talks more. */
  isTalk?: boolean
  /** What stands before the text. A model may begin with its last lines once more. */
  before?: string
  /** The text orders a picture or a video, and may itself speak of texts and their length. */
  isPrompt?: boolean
  /** The reply speaks of a text. Only its courtesies and Markdown go. */
  isAdvice?: boolean
}

const WHOLE_FENCE = /^```[\w-]*[ \t]*\r?\n((?:(?!```)[\s\S])*)```$/
const SEPARATOR = /^(?:(?:[-—*_=][ \t]*){3,}|```[\w-]*|<\/?(?:content|chapter|text|output|answer)>)$/i
const LONGEST_REMARKS = 5
const GIVEN_TEXT = /^(?:原文|原稿|(?:修改|改写|润色)前)(?:[：:]|$)/

/** What follows the number of a title. In prose, it follows directly: 第三章写的是他 */
function behindNumber(line: string): string | undefined {
  const rest = readUnitTitle(line)?.rest
  return rest !== undefined && /^(?:[\s：:·《]|$)/.test(rest) ? rest : undefined
}
const keyOf = (line: string) => toSimplified(line).replace(/[\s#*：:《》【】]/g, '')

/** With or without its number, however that is written. */
function isTitle(line: string, title: string): boolean {
  const [bare, own] = [line, title].map(withoutMarks)
  if (!bare || !own) return false
  if (keyOf(bare) === keyOf(own) || keyOf(bare) === keyOf(behindNumber(own) ?? own)) return true
  return behindNumber(bare) !== undefined && bare.length <= 40 && !/[，。！？“”]/.test(bare)
}

/**
 * The first half of the text may speak of changes only when what follows is set off from it. Behind more than some
 * paragraphs, the story itself has spoken of them, and so it has where it goes on below a panel such as 【自检结果：…】.
 */
function withoutRemarks(
  lines: string[],
  isOwn: (line: string) => boolean,
  isOpening: (line: string) => boolean,
  isClosing: (line: string) => boolean,
) {
  const isLabel = (line: string) => LABEL.test(bareForm(line))
  const isSeparator = (line: string) => SEPARATOR.test(line.trim())
  const opening = lines.findIndex((line) => !isOpening(line))
  const repeatsGiven = GIVEN_TEXT.test(bareForm(lines[opening] ?? '')) && lines.slice(opening).some(isLabel)
  const start = repeatsGiven ? opening : lines.findIndex((line) => isRemark(line) && !isOwn(line))
  if (start < 0) return lines
  const [before, rest] = [lines.slice(0, start), lines.slice(start)]
  const comesFirst = before.every(isOpening)
  const isParagraph = (line: string, at: number) => at > 0 && line.trim() !== '' && !LISTED.test(line)
  const isStory = (line: string, at: number) => isParagraph(line, at) && !isClosing(line) && !isAboutText(line)
  const isSurelyRemark = isWritersHeading(rest[0] ?? '') || isSeparator(before.findLast((line) => line.trim()) ?? '')
  const isTold = (part: string[]) =>
    part.filter(isParagraph).length <= LONGEST_REMARKS && (isSurelyRemark || !part.some(isStory))

  const body = rest.findIndex((line) => isLabel(line) || (!repeatsGiven && isSeparator(line)))
  const isAhead = body >= 0 && (comesFirst || rest.slice(body).join('').length > rest.slice(0, body).join('').length)
  if (isAhead && (repeatsGiven || isTold(rest.slice(0, body)))) return [...before, ...rest.slice(body)]
  if (comesFirst) return rest.some(isStory) ? rest.slice(rest.findIndex(isParagraph)) : before
  return isTold(rest) ? before : lines
}

/** Above a first line of dashes and below a last one it takes fewer signs to know who speaks of the text. */
function withoutSetOff(lines: string[], isAhead: (line: string) => boolean, isBehind: (line: string) => boolean) {
  const isSeparator = (line: string) => SEPARATOR.test(line.trim())
  const first = lines.findIndex((line) => !isAhead(line))
  const last = lines.findLastIndex((line) => !isBehind(line))
  if (first < 0 || last < 0) return lines
  const above = lines.slice(0, first).findLastIndex(isSeparator)
  const below = lines.slice(last).findIndex(isSeparator)
  return lines.slice(above + 1, below < 0 ? undefined : last + below)
}

/** A label may stand on the line that it speaks of. 【剧本】 and 【摘要】 are also papers of the story. */
function withoutLabel(line: string): string {
  const [label] = /^【[^】]*(?:[后版稿]|正文)】|^[^：:]*[：:]/.exec(line) ?? []
  return label && LABEL.test(bareForm(label)) ? line.slice(label.length).replace(/^[\s*_】：:]+/, '') : line
}

/** The text without a code fence that wraps all of it. */
export function withoutFence(reply: string): string {
  const text = reply.trim()
  return (WHOLE_FENCE.exec(text)?.[1] ?? text).trim()
}

/** Beside it may stand a title. Some models write a list of paragraphs, or a record in a record. */
function longestTextIn(value: unknown): string {
  if (Array.isArray(value)) return value.map(longestTextIn).filter(Boolean).join('\n\n')
  if (!isRecord(value)) return scalarText(value)
  return Object.values(value)
    .map(longestTextIn)
    .reduce((longest, text) => (text.length > longest.length ? text : longest), '')
}

/** The manuscript of a reply that sets it off from what is said about it, in a fence or as the text of a record. */
function setOffText(reply: string, own: string): string {
  const text = withoutFence(reply)
  if (/^(?:```|\{)/m.test(own)) return text
  const parts = text.split(/^```.*$/m)
  const [before = '', fenced = '', after = ''] = parts
  if (parts.length === 3 && fenced.length > before.length + after.length) return fenced
  const record = /^\{[\s\S]*\}$/.test(text) ? findWholeRecord(text)?.data : undefined
  return longestTextIn(record) || text
}

const DOCUMENT_FENCE = /^(?:(?!#)[^\n`]*\n)*```[\w-]*[ \t]*\r?\n(#[\s\S]*)\n```(?:\n(?!#)[^`]*)?$/

/** A document keeps its Markdown, but neither the fence around it nor what was said before and after. */
export function readDocument(reply: string): string {
  const text = withoutFence(reply)
  const lines = (DOCUMENT_FENCE.exec(text)?.[1] ?? text).split(/\r?\n/)
  // A heading, in whatever marks, belongs to it.
  const isChat = (sayings: readonly Saying[], heading: RegExp) => (line: string) =>
    /^(?:\s*|-{3,})$/.test(line) || (!heading.test(line) && isSaid(line, sayings))
  const first = lines.findIndex((line) => !isChat(DOCUMENT_OPENINGS, /^\s*[#>*|【]/)(line))
  return lines
    .slice(Math.max(first, 0), lines.findLastIndex((line) => !isChat(DOCUMENT_CLOSINGS, /^\s*[#>*|]/)(line)) + 1)
    .join('\n')
}

const hasOddMarks = (line = '') => (line.match(/["“”]/g)?.length ?? 0) % 2 === 1

/** Marks around the whole text, which leave its first and its last line with one too many. */
function withoutOuterQuotes(text: string): string {
  const lines = text.split('\n')
  const isQuoted = /^["“][\s\S]*["”]$/.test(text) && lines.length > 1
  const isOuter =
    isQuoted && hasOddMarks(lines[0]) && hasOddMarks(lines.at(-1)) && !lines.slice(1, -1).some(hasOddMarks)
  // A speech over several paragraphs has none inside.
  return isOuter && /["“”]/.test(text.slice(1, -1)) ? text.slice(1, -1) : text
}

export const BOLD = /(?<!\*)\*\*([^*\n]+)\*\*(?!\*)/g
/**
 * Around words. In a curse or a number an asterisk stands for a character, in 30*20*15 it multiplies, and in a row they
 * part two scenes.
 */
const ITALIC =
  /(?<![*\d])\*([\p{L}\p{N}]{2,20})\*(?![*\d])|(?<![*\p{L}\p{N}])\*([^\s*](?:[^*\n]*[^\s*])?)\*(?![*\p{L}\p{N}])/gu

/** A manuscript knows no Markdown, unless its author does. */
export function withoutMarkdown(text: string, own: string): string {
  const plain = /\*\*|^#/m.test(own) ? text : text.replace(BOLD, '$1').replace(/^#{1,6}[ \t]+/gm, '')
  return /[^\s*]\*|\*[^\s*]/.test(own) ? plain : plain.replace(ITALIC, '$1$2')
}

/** A name may stand on a line of its own above what its bearer says. */
function isSpoken(line: string, at: number, lines: readonly string[]): boolean {
  if (!isSaid(line, COURTESIES)) return false
  const introduction = withoutMarks(lines.slice(0, at).findLast((before) => before.trim()) ?? '')
  return /[：:]$/.test(introduction) || parseEpisodeSpeaker(introduction) !== undefined
}

/** The lines without the marks of a quotation that holds them all. */
const withoutBlockquote = (lines: string[]) =>
  lines.every((line) => /^\s*(?:>|$)/.test(line)) ? lines.map((line) => line.replace(/^\s*> ?/, '')) : lines

/** Longer, a remark would be a part of the story, and sooner so where it doesn't speak of a text. */
const LONGEST_AROUND = { all: 300, ofStory: 100 }
const SPOKEN_OR_SHOWN = /^(?:[“"「][^”"」]*[，。！？!?…—][”"」]|△|\d+-\d+\s)/

/** Whether a model has marked only a part of what it wrote: a scene, or the paragraph that it has changed. */
function goesOnBeyond({ texts, around }: MarkedText, own: string): boolean {
  const linesOf = (parts: string[]) => parts.flatMap((text) => text.split('\n')).map((line) => line.trim())
  const marked = new Set(linesOf(texts))
  const ownLines = new Set(linesOf([own]).filter((line) => !marked.has(line)))
  const prose = linesOf(around).filter((line) => line && !LISTED.test(line))
  const story = prose.filter((line) => !isAboutText(line) && !isSaid(line, [...TALK_OPENINGS, ...TALK_CLOSINGS]))
  return (
    prose.some((line) => ownLines.has(line)) ||
    story.some((line) => SPOKEN_OR_SHOWN.test(line)) ||
    story.join('').length > LONGEST_AROUND.ofStory ||
    prose.join('').length > Math.max(LONGEST_AROUND.all, texts.join('').length / 4)
  )
}

/** The text that a reply marks as such: whole, for no pattern knows better. */
function readMarkedText(reply: string, { own = '', title = '', isTalk }: ManuscriptOptions): string | undefined {
  const marked = findMarkedText(reply)
  if (!marked?.isWhole || (!isTalk && goesOnBeyond(marked, own))) return undefined
  const lines = withoutBlockquote(marked.texts.map(withoutFence).join('\n\n').split(/\r?\n/))
  const isOwn = (line: string) => own.split('\n').some((one) => one.trim() === line.trim())
  const first = lines.findIndex((line) => line.trim() && (isOwn(line) || !isTitle(line.trim(), title)))
  // Behind its end a model may say that this is but the first half.
  const missing = (isTalk ? [] : marked.around)
    .flatMap((text) => withoutBlockquote(withoutMarkdown(text, own).split('\n')))
    .filter((line) => isBrokenOff(line) || isOmitted(line))
  return withoutMarkdown([lines.slice(Math.max(first, 0)).join('\n').trim(), ...missing].join('\n\n'), own)
}

/** Without the marks, and without what stands beyond them, if there are any. */
function unmarked(reply: string, own: string): string {
  const marked = findMarkedText(reply)
  return marked && !goesOnBeyond(marked, own) ? marked.texts.join('\n\n') : withoutTextMarks(reply, '\n')
}

/** Whether the reply itself says which part of it is the text. */
export const tellsText = (reply: string, options: ManuscriptOptions = {}): boolean =>
  readMarkedText(reply, options) !== undefined

/** Whether a mark, the chapter's title or a word on the text stands above it. */
function isHandedOver(text: string, reply: string, title: string): boolean {
  const [opening = ''] = text.split('\n')
  const above = reply.slice(0, Math.max(0, reply.lastIndexOf(opening))).trimEnd()
  const line = above.slice(above.lastIndexOf('\n') + 1).trim()
  return (
    withoutTextMarks(line) !== line ||
    isSaid(line, OPENINGS) ||
    (title !== '' && keyOf(line) === keyOf(title)) ||
    (/[：:]$/.test(line) && isAboutText(line))
  )
}

export function readManuscript(reply: string, options: ManuscriptOptions = {}): string {
  const { own = '', title = '', before = '', isAdvice, isTalk, isPrompt } = options
  if (isAdvice) return readUnmarkedText(withoutTextMarks(reply), options)
  const text = readMarkedText(reply, options) ?? readUnmarkedText(unmarked(reply, own), options)
  // Who talks may want several versions, and two shots are told in much the same words.
  if (isTalk || isPrompt || lastWriting(own) !== own) return text
  const last = lastWriting(text)
  // A verse, a letter or a day may come again in a story, and then it is told in other words.
  const isSecond = isHandedOver(last, reply, title) || isRepeated(last, text.slice(0, text.length - last.length))
  return withoutRepeatedEnding(isSecond ? last : text, own ? '' : before)
}

function readUnmarkedText(
  reply: string,
  { own = '', title = '', isTalk, isPrompt, isAdvice }: ManuscriptOptions,
): string {
  const linesOfOwn = own
    .trim()
    .split('\n')
    .map((line) => line.trim())
  const ownLines = new Set(linesOfOwn)
  const ownEnds = [linesOfOwn[0], linesOfOwn.at(-1)]
  const isOwn = (line: string) => ownLines.has(line.trim())
  const isChat = (...sayings: readonly Saying[]) => {
    // A note that the author has put there may come back in other words.
    const told = sayings.filter((saying) => !ownEnds.some((line = '') => isSaid(line, [saying])))
    return (line: string) => {
      const text = line.trim()
      // What parts two of the author's scenes may part the model's remarks from them, too.
      if (SEPARATOR.test(text)) return !ownEnds.includes(text)
      if (isOwn(text)) return text === ''
      return text === '' || isSaid(text, told)
    }
  }

  const openings = isTalk ? TALK_OPENINGS : OPENINGS
  const closings = isTalk ? TALK_CLOSINGS : CLOSINGS
  const isOpening = isChat(...openings)
  const isClosing = isChat(...closings)
  const isSetOff = isChat(...closings, ...SET_OFF)
  const isEnd = (line: string) => isClosing(line) || (/^\s*\p{Extended_Pictographic}/u.test(line) && isSetOff(line))
  const isTitleLine = (line: string) => !isOwn(line) && isTitle(line.trim(), title)
  const all = (isAdvice ? reply : setOffText(reply, own)).split(/\r?\n/)
  const given = isAdvice ? all : withoutRemarks(all, isOwn, isOpening, isClosing)
  const lines = isPrompt || isAdvice ? given : withoutSetOff(given, isChat(...openings, ...SET_OFF), isSetOff)
  const first = lines.findIndex((line) => !isOpening(line) && !isTitleLine(line))
  const last = lines.findLastIndex((line, at) => !isEnd(line) || isSpoken(line, at, lines))

  const [opening = '', ...others] = lines.slice(first < 0 ? lines.length : first, last + 1)
  const told = [isOwn(opening) ? opening : withoutLabel(opening), ...others]
  const whole = withoutBlockquote(told).join('\n').trim()
  const text = withoutOuterQuotes(own.trim()) === own.trim() ? withoutOuterQuotes(whole) : whole
  return withoutMarkdown(text, own)
}
