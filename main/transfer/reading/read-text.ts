import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import type { ProjectKind } from '@shared/projects/types'
import { extractUnitHeading } from '@shared/text/headings'
import { normalizeNovelText } from '@shared/transfer/imported-text'
import { isOneOf } from '@shared/values'
import { assertFormat, readPlainText } from './decode-text'
import { extractDocxText } from './docx'
import { type EpubExtraction, extractEpubText } from './epub'
import { TEXT_FILE_TYPES, type TextFileType } from './file-types'
import { visibleSection } from './visible-text'

interface NovelText {
  text: string
  extraction?: EpubExtraction
  /** The remarks in the margin of a DOCX, which are no part of its text. */
  commentCount?: number
  hasHiddenText?: boolean
  hasDeletedText?: boolean
}

const FRONT_MATTER = /^---\n([\p{L}_][^\n:]{0,40}:[\s\S]*?\n)(?:---|\.\.\.)[ \t]*(?:\n|$)/u
const PROPERTY_LINE = /^(?:[\p{L}_][^:]{0,40}:(?:\s|$)|[ \t]+\S|- |$)/u

/** Note programs write names with their values above a text. A scene between two rows of dashes stays. */
function withoutFrontMatter(markdown: string): string {
  const [whole = '', properties = ''] = FRONT_MATTER.exec(markdown) ?? []
  const isRead = properties.split('\n').every((line) => PROPERTY_LINE.test(line))
  return isRead ? markdown.slice(whole.length).trim() : markdown
}

async function readNovelText(
  path: string,
  fileType: TextFileType,
  kind: ProjectKind,
  keepsRows: boolean,
): Promise<NovelText> {
  const bytes = await readFile(path)
  assertFormat(bytes, fileType)
  const isHeading = (line: string) => !!extractUnitHeading(line, kind)
  if (fileType === 'epub') return extractEpubText(bytes, visibleSection(isHeading))
  if (fileType === 'docx') return extractDocxText(bytes, keepsRows)
  return { text: readPlainText(bytes) }
}

/**
 * The normalized text of a TXT, Markdown, DOCX or EPUB file. Any other name is refused. Scripts have all the headings of
 * novels, and some of their own. An outline `keepsRows` of a DOCX's tables; in a script, a place would become a speaker.
 */
export async function readReferenceNovelTextFromFile(path: string, kind: ProjectKind, keepsRows = false) {
  const fileType = extname(path).slice(1).toLowerCase()
  if (!isOneOf(fileType, TEXT_FILE_TYPES))
    throw new Error('暂不支持这种文件，请选择 TXT、Markdown、DOCX 或 EPUB 文件。')
  const { text, ...report } = await readNovelText(path, fileType, kind, keepsRows)
  const normalized = normalizeNovelText(text)
  return { text: fileType === 'md' ? withoutFrontMatter(normalized) : normalized, fileType, ...report }
}
