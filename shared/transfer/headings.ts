// Which lines of a manuscript or an outline open a volume or a unit (a chapter or an episode).
import type { ProjectKind } from '@shared/projects/types'
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER } from '@shared/text/unit-numbers'

export interface UnitHeading {
  title: string
  /** What the heading line holds of the unit's text. */
  inlineContent: string
}

export const IMPORT_SEPARATOR_PATTERN = /^\s*(?:[-*_=＊＝─━—]\s*){3,}$/
export const SENTENCE_MARK = /[。！？!?；;]/

const CLAUSE_MARK = /[，,。！？!?；;]/
const DECORATION = /^(?:[\s#*+•-]|\d+[.)]\s)+/
const LEADING_SEPARATORS = /^[：:、.\-—–\s]+/
const MARKDOWN_SUBHEADING = /^#{2,6}\s/
// 第二节课 and 第三回合 open many a paragraph, and no chapter.
const UNIT_PREFIX = new RegExp(`^第\\s*${NUMBER}\\s*(?!节课|节车厢|回合|集团)[集章回节话]`)
const ENGLISH_EPISODE = /^Episode\s+(\d+)/i
const PRELUDE_NAME = /^(?:序章|楔子|前言|引子|序幕|Prologue)(?:$|[：:、.\-—–\s])/i
const VOLUME_PREFIXES: Record<ProjectKind, RegExp> = {
  novel: new RegExp(`^(?:第\\s*${NUMBER}\\s*卷|卷\\s*${NUMBER})`),
  'short-drama': new RegExp(`^(?:第\\s*${NUMBER}\\s*组|组\\s*${NUMBER}|(?:Act|Block)\\s+\\d+)`, 'i'),
}

const MAX_VOLUME_HEADING_LENGTH = 80
const LAST_INLINE_MARK_POSITION = 36

/** The line without Markdown heading, list and bold marks. */
export function stripImportedLinePrefix(line: string): string {
  const text = line.replace(DECORATION, '').trimEnd()
  const isBold = line.includes(`**${text}`)
  return isBold ? text.replace('**', '').trimEnd() : text
}

function splitUnitHeading(line: string, kind: ProjectKind): { prefix: string; rest: string } | undefined {
  const text = stripImportedLinePrefix(line)
  const episode = kind === 'short-drama' ? ENGLISH_EPISODE.exec(text) : null
  const match = episode ?? UNIT_PREFIX.exec(text)
  if (!match) return undefined
  return {
    prefix: episode ? `第${Number(episode[1]) || 1}集` : match[0].replace(/\s+/g, ''),
    rest: text.slice(match[0].length).replace(LEADING_SEPARATORS, ''),
  }
}

export function extractUnitHeading(line: string, kind: ProjectKind): UnitHeading | undefined {
  const parts = splitUnitHeading(line, kind)
  if (!parts) return undefined
  const { prefix, rest } = parts
  const mark = rest.search(SENTENCE_MARK)
  const runsIntoText = mark >= 0 && mark <= LAST_INLINE_MARK_POSITION && mark < rest.length - 1
  if (!rest || runsIntoText) return { title: prefix, inlineContent: rest }
  return { title: `${prefix}：${rest}`, inlineContent: '' }
}

/** An outline often tells a unit's whole plot on its heading line; its first clause then serves as the title. */
export function normalizeOutlineHeadingForImport(line: string, kind: ProjectKind): UnitHeading | undefined {
  const heading = extractUnitHeading(line, kind)
  const parts = splitUnitHeading(line, kind)
  if (!heading || !parts?.rest) return heading
  const { prefix, rest } = parts
  const mark = rest.search(CLAUSE_MARK)
  const shortTitle = (mark > 0 ? rest.slice(0, mark) : rest).trim()
  if (!heading.inlineContent && rest.length <= 28 && shortTitle.length <= 18) return heading
  return { title: `${prefix}：${shortTitle.slice(0, 22)}`, inlineContent: rest }
}

function opensWithVolumeName(text: string, kind: ProjectKind): boolean {
  const prefix = VOLUME_PREFIXES[kind].exec(text)?.[0]
  if (!prefix) return false
  // 卷一床铺盖就走了。 is a sentence, and would be lost as a heading.
  const rest = text.slice(prefix.length)
  return LEADING_SEPARATORS.test(rest) || !SENTENCE_MARK.test(rest)
}

/** "named" says that it is a volume; "markdown" is any other heading of level 2 to 6, which may as well be a scene's. */
export function classifyVolumeHeading(line: string, kind: ProjectKind): 'named' | 'markdown' | undefined {
  const text = stripImportedLinePrefix(line)
  if (!text || text.length > MAX_VOLUME_HEADING_LENGTH) return undefined
  if (!MARKDOWN_SUBHEADING.test(line.trimStart())) return opensWithVolumeName(text, kind) ? 'named' : undefined
  if (splitUnitHeading(line, kind)) return undefined
  return Object.values(VOLUME_PREFIXES).some((prefix) => prefix.test(text)) ? 'named' : 'markdown'
}

export function isPreludeHeading(line: string): boolean {
  return PRELUDE_NAME.test(stripImportedLinePrefix(line))
}
