import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import { normalizeNovelText } from '@shared/transfer/imported-text'
import { isOneOf } from '@shared/values'
import { assertText, decodeText } from './decode-text'
import { extractDocxText } from './docx'
import { type EpubExtraction, extractEpubText, type SectionRule } from './epub'
import { TEXT_FILE_TYPES, type TextFileType } from './file-types'

export interface NovelText {
  text: string
  extraction?: EpubExtraction
}

async function readNovelText(path: string, fileType: TextFileType, epubSection?: SectionRule): Promise<NovelText> {
  const bytes = await readFile(path)
  if (fileType === 'epub') return extractEpubText(bytes, epubSection)
  if (fileType === 'docx') return { text: await extractDocxText(bytes) }
  assertText(bytes)
  return { text: decodeText(bytes) }
}

/** The normalized text of a TXT, Markdown, DOCX or EPUB file. Any other name is refused. */
export async function readReferenceNovelTextFromFile(path: string, epubSection?: SectionRule) {
  const fileType = extname(path).slice(1).toLowerCase()
  if (!isOneOf(fileType, TEXT_FILE_TYPES))
    throw new Error('暂不支持这种文件，请选择 TXT、Markdown、DOCX 或 EPUB 文件。')
  const { text, extraction } = await readNovelText(path, fileType, epubSection)
  return { text: normalizeNovelText(text), fileType, extraction }
}
