// Which lines of a manuscript or an outline open a volume or a unit (a chapter or an episode).
import type { ProjectKind } from '@shared/projects/types'
import { isForeign, wholeWords } from './language'
import { NAMELESS_PRELUDE, PRELUDE_NAME, UNIT_NAME } from './unit-names'
import { ENGLISH_NUMBER, UNIT_NUMBER_TOKEN_PATTERN as NUMBER, parseUnitNumberToken } from './unit-numbers'
import { BEFORE_NAME, readUnitTitle } from './unit-titles'

interface UnitHeading {
  title: string
  /** What the heading line holds of the unit's text. */
  inlineContent: string
  /** In an outline, 第5章会揭晓船主是谁。 may tell of a unit or only speak of it. */
  isSentence?: boolean
}

const SEPARATOR_MARKS = '\\-*_=＊＝─━—'
/** The lines of at least three marks, and nothing else but blanks. */
const SEPARATORS = new RegExp(`^(?=(?:[^\\S\\n]*[${SEPARATOR_MARKS}]){3})(?!.*[^\\s${SEPARATOR_MARKS}]).*$`, 'gm')
/**
 * The lines that can open a volume or a unit. A book has few of them, and only they need a closer look. A group that is
 * repeated without an end fails on a line of millions of marks.
 */
export const POSSIBLE_HEADINGS =
  /^(?:(?:[^\S\n]|[#*+•\d.)【-]){0,200}(?:[第卷组]|[上中下][部篇卷册]|Act|Block|Episode)|[^\S\n]*##).*$/gim
export const SENTENCE_MARK = /[。！？!?；;]/

const CLAUSE_MARK = /[，,。！？!?；;]/
const DECORATION = /^(?:[\s#*+•-]|\d+[.)]\s){1,200}/
/** Markdown also takes marks behind a heading. */
const CLOSING_MARKS = /(?<=\s)#+$/
const MARKDOWN_SUBHEADING = /^#{2,6}\s/
const ENGLISH_EPISODE = new RegExp(`^Episode\\s+(${ENGLISH_NUMBER})`, 'i')
const PRELUDE = new RegExp(`^(?:${PRELUDE_NAME}|Prologue)(?:$|[：:、.\\-—–\\s])`, 'i')
const VOLUME_PREFIXES: Record<ProjectKind, RegExp> = {
  novel: new RegExp(`^(?:第\\s*${NUMBER}\\s*卷|卷\\s*${NUMBER})`),
  'short-drama': new RegExp(`^(?:第\\s*${NUMBER}\\s*组|组\\s*${NUMBER}|(?:Act|Block)\\s+\\d+)`, 'i'),
}

const ORDER = '上前中下后'
/** What else a part of a book is called, set apart from its name: 第二部 归来, 下篇, 阶段三：掉马. */
const STAGE = new RegExp(
  `^(?:第\\s*${NUMBER}\\s*(?:部分?|阶段|单元|[卷组篇幕季册辑编])|(?:阶段|单元|[卷组部篇幕]|Act|Part|Block)\\s*${NUMBER}|[${ORDER}][部篇卷册段])(?=$|[\\s：:、.·｜|\\-—–（(【[《】\\]])`,
  'i',
)
const STAGE_NUMBER = new RegExp(`${NUMBER}|[${ORDER}]`)

/** Such a heading has its line to itself and a short title, or a sentence that opens so would be one. */
const NAMED_HEADING = new RegExp(`^[\\s#*]*${UNIT_NAME}(?:[：:、.\\-—–\\s（(]+[^，,。！？!?；;…～~“”]{1,20})?[\\s#*]*$`)

const SET_APART = /^(?:$|[：:、.·｜|\-—–\s（(【[《])/
/** A clause that ends as speech does, even where nobody set a mark behind it. */
const SPOKEN_END = /[了啦吧呢吗]$/
const SPOKEN_CLAUSE = /[了啦吧呢吗][，,]/
/** The author's last words on a volume or a chapter, such as 第一卷 完, are text of the chapter before them. */
const END = /^[\s：:、.·\-—–（(【[]*(?:[全本]?卷?[完终]|完结|结束|[小总]结|(?:完结)?感言|后记)[\s）)】\]]*$/
/** What no volume's name holds. */
const PROSE_MARK = /[。！？!?；;…～~“”]/

const CONTENTS_TITLE = /^[\s#*【[]*(?:目\s*[录錄]|(?:table of )?contents)[\s#*】\]：:]*$/i

const MAX_VOLUME_HEADING_LENGTH = 80
const MAX_RUN_ON_TITLE_LENGTH = 30
const MAX_RUN_ON_EXCLAMATION_LENGTH = 8
const LAST_INLINE_MARK_POSITION = 36

/** Whether the line opens a chapter of a novel that has a name in place of a number, such as 序章 or 番外一：旧灯. */
export const isNamedUnitHeading = (line: string): boolean =>
  line.length <= MAX_VOLUME_HEADING_LENGTH && NAMED_HEADING.test(line)

/** Behind a chapter's text, 序 stands above a poem or a letter, unless it opens a volume. */
export const isForewordHeading = (line: string): boolean => /^[\s#*]*序(?![章幕])/.test(line)

export const withoutSeparators = (text: string): string => text.replace(SEPARATORS, '')

/** Whether the line stands above a table of contents. */
export const isContentsTitle = (line: string): boolean =>
  line.length <= MAX_VOLUME_HEADING_LENGTH && CONTENTS_TITLE.test(line)

/** The line without Markdown heading, list and bold marks. */
export function stripImportedLinePrefix(line: string): string {
  const opening = line.trimStart().startsWith('#') ? line.trimEnd().replace(CLOSING_MARKS, '') : line
  const text = opening.replace(DECORATION, '').trimEnd()
  const isBold = line.includes(`**${text}`)
  return isBold ? text.replace('**', '').trimEnd() : text
}

/** Whether words that follow a number directly are a sentence (第三回，他赢了。) rather than a title (第12章重逢). */
function runsOnAsSentence(words: string): boolean {
  if (SET_APART.test(words)) return false
  if (words.length > MAX_RUN_ON_TITLE_LENGTH || /^[，,]|[。；;]|[：:，,．]$/.test(words)) return true
  const isLong = words.length > MAX_RUN_ON_EXCLAMATION_LENGTH || /[，,]|[！？!?][^！？!?”」]/.test(words)
  return isLong && PROSE_MARK.test(words.slice(-1))
}

interface HeadingParts {
  prefix: string
  rest: string
  isSentence: boolean
}

function splitUnitHeading(line: string, kind: ProjectKind, isPlan = false): HeadingParts | undefined {
  const text = stripImportedLinePrefix(line)
  const episode = kind === 'short-drama' ? ENGLISH_EPISODE.exec(text) : null
  const { label = episode?.[0], last, unit } = readUnitTitle(text) ?? {}
  // 第3-4章 may be one chapter, but episodes are written one by one. Only a plan tells several at once.
  if (!label || (last && unit === '集' && !isPlan)) return undefined
  const words = text.slice(label.length)
  // 第3集的伏笔 speaks of it.
  if (/^的(?!士)/.test(words)) return undefined
  return {
    prefix: episode ? `第${parseUnitNumberToken(episode[1] ?? '') ?? 1}集` : label.replace(/\s+/g, ''),
    rest: words.replace(BEFORE_NAME, ''),
    isSentence: !line.trimStart().startsWith('#') && runsOnAsSentence(words),
  }
}

/** 震惊！全场沸腾 and “你是谁？”（二更） are titles, where text would have a full stop. */
const isExclaimedTitle = (rest: string) => rest.length <= MAX_RUN_ON_TITLE_LENGTH && !/[。；;]/.test(rest)

function headingOf({ prefix, rest }: HeadingParts): UnitHeading {
  const mark = isExclaimedTitle(rest) ? -1 : rest.search(SENTENCE_MARK)
  const runsIntoText = mark >= 0 && mark <= LAST_INLINE_MARK_POSITION && mark < rest.length - 1
  if (!rest || runsIntoText) return { title: prefix, inlineContent: rest }
  return { title: `${prefix}：${rest}`, inlineContent: '' }
}

export function extractUnitHeading(line: string, kind: ProjectKind): UnitHeading | undefined {
  const parts = splitUnitHeading(line, kind)
  return parts && !parts.isSentence ? headingOf(parts) : undefined
}

/** 归航 of 第三回：归航, and all of 尾声. */
export const unitNameOf = (title: string, kind: ProjectKind): string => splitUnitHeading(title, kind)?.rest ?? title

/** Whether a title is no more than a number, such as 第一章. */
export const isBareUnitNumber = (title: string, kind: ProjectKind): boolean => unitNameOf(title, kind) === ''

/** Whether a title without a text, such as 第二章：完, only ends the unit before it. */
export function endsUnit(title: string, before: string): boolean {
  const [number = '', name] = title.split('：')
  return name !== undefined && END.test(name) && before.split('：')[0] === number
}

/** A plot, where a chapter's heading would have a title: 她怒了！一巴掌打醒渣男 */
const TOLD_ON = /[！？!?][^！？!?”」]+$|[。；;]$/
/** 夜航：林晚回到渡口，发现账本缺页。 In 雾港：归来 the name goes on. */
const NAME_AND_PLOT =
  /^([^，,。！？!?；;：:—“”「」]{1,20}?)\s*(?:[：:｜]|—+|--+|\s-\s)\s*(?![“「])(.*[，,。；;].*|.{16,})$/

/** Of a title in English. */
const LONGEST_IN_WORDS = 60

/** An outline often tells a unit's whole plot on its heading line; its first clause then serves as the title. */
export function normalizeOutlineHeadingForImport(line: string, kind: ProjectKind): UnitHeading | undefined {
  const parts = splitUnitHeading(line, kind, true)
  const heading = parts && headingOf(parts)
  if (!heading || !parts?.rest) return heading
  const { prefix, rest, isSentence } = parts
  if (isForeign(rest, 2)) {
    const [sentence = ''] = rest.split(/(?<=[.!?;])\s+/)
    const title = wholeWords(sentence, LONGEST_IN_WORDS)
    return { ...heading, ...(title !== rest && { title: `${prefix}：${title}`, inlineContent: rest }), isSentence }
  }
  const [, name, plot] = NAME_AND_PLOT.exec(rest) ?? []
  if (name && plot) return { title: `${prefix}：${name}`, inlineContent: plot, isSentence }
  const mark = rest.search(CLAUSE_MARK)
  const shortTitle = (mark > 0 ? rest.slice(0, mark) : rest).trim()
  const isTold = heading.inlineContent || TOLD_ON.test(rest)
  if (!isTold && rest.length <= 28 && shortTitle.length <= 18) return { ...heading, isSentence }
  return { title: `${prefix}：${shortTitle.slice(0, 22)}`, inlineContent: rest, isSentence }
}

/** 第部 and 2 of 第二部 归来. */
export function readStage(text: string): { word: string; number: number } | undefined {
  const [label = ''] = STAGE.exec(text) ?? []
  const [token = ''] = STAGE_NUMBER.exec(label) ?? []
  const word = label.replace(token, '').replace(/\s/g, '')
  return word ? { word, number: parseUnitNumberToken(token) ?? ORDER.indexOf(token) + 1 } : undefined
}

/** A "doubtful" line may as well be a scene's heading or a speaker's words: it counts only right before a heading. */
type VolumeHeading = 'named' | 'doubtful'

function classifyVolumeName(text: string, kind: ProjectKind): VolumeHeading | undefined {
  const own = VOLUME_PREFIXES[kind].exec(text)?.[0]
  const prefix = own ?? STAGE.exec(text)?.[0]
  if (!prefix) return undefined
  const name = text.slice(prefix.length)
  // A volume's heading is dropped, so whatever reads like a sentence stays text.
  if (PROSE_MARK.test(name) || SPOKEN_CLAUSE.test(name) || END.test(name)) return undefined
  const isSpeaker = prefix.includes('组') && /^\s*[：:]/.test(name)
  if (own && SET_APART.test(name) && !isSpeaker) return 'named'
  return SPOKEN_END.test(name) || (!isSpeaker && CLAUSE_MARK.test(name)) ? undefined : 'doubtful'
}

export function classifyVolumeHeading(line: string, kind: ProjectKind): VolumeHeading | undefined {
  const text = stripImportedLinePrefix(line)
  if (!text || text.length > MAX_VOLUME_HEADING_LENGTH) return undefined
  const { last, unit } = readUnitTitle(text) ?? {}
  // 第1-10集：开局, where 第3-4章 may be one chapter.
  if (last && unit === '集') return 'doubtful'
  const [, inBrackets] = /^【(.*)】$/.exec(text) ?? []
  if (inBrackets) return classifyVolumeName(inBrackets, kind) && 'doubtful'
  if (!MARKDOWN_SUBHEADING.test(line.trimStart())) return classifyVolumeName(text, kind)
  if (splitUnitHeading(line, kind)) return undefined
  return Object.values(VOLUME_PREFIXES).some((prefix) => prefix.test(text)) ? 'named' : 'doubtful'
}

/** For a manuscript. 第二部 may be a book that the story speaks of, unless 第一部 stands above the first unit. */
export function volumeReader(text: string, kind: ProjectKind): (line: string) => VolumeHeading | undefined {
  const wordOf = (line: string) => readStage(line.replace(/^[\s*【]+/, ''))?.word
  const lines = text.match(POSSIBLE_HEADINGS) ?? []
  const first = lines.findIndex((line) => extractUnitHeading(line, kind))
  const words = new Set(lines.slice(0, first).map(wordOf))
  return (line) => {
    const volume = classifyVolumeHeading(line, kind)
    const word = volume === 'doubtful' && wordOf(line)
    return word && !words.has(word) ? undefined : volume
  }
}

/** 归航 of 第二卷 归航. */
export function volumeNameOf(title: string, kind: ProjectKind): string {
  return title.trim().replace(VOLUME_PREFIXES[kind], '').replace(BEFORE_NAME, '')
}

/** 2 云涌 for 第二卷：云涌 and 卷二 云涌. */
export const volumeKeyOf = (title: string, kind: ProjectKind): string =>
  `${readStage(title)?.number} ${volumeNameOf(title, kind)}`

export function isPreludeHeading(line: string): boolean {
  return line.endsWith(NAMELESS_PRELUDE) || PRELUDE.test(stripImportedLinePrefix(line))
}
