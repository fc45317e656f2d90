import { readFile, realpath, stat } from 'node:fs/promises'
import { relativeManagedPath } from '@main/support/managed-path'
import { buildAdaptationChapterIndex, hashAdaptationSource, withLineFeeds } from '@shared/adaptation/chapter-index'
import type { LongTextLegacySource } from '@shared/long-text-decomposition/records'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import type { LongTextGoal } from '@shared/long-text-decomposition/vocabulary'
import { errorCode, finiteNumber, type UnknownRecord } from '@shared/values'
import type { ReferenceFile } from '../protocol'

const MAX_REFERENCE_BYTES = 100 * 1024 * 1024
const CHAPTER_MARK = /^[\t \u3000]*第[\d零一二三四五六七八九十百千万两]+[章节回].*/gm

export async function readReferenceSource({ root, path }: ReferenceFile): Promise<string> {
  const [folder, file] = await Promise.all([realpath(root), realpath(path)]).catch((error) => {
    throw errorCode(error) === 'ENOENT' ? new Error('找不到参考作品原文') : error
  })
  if (!relativeManagedPath(folder, file)) throw new Error('参考原文路径超出资料目录')
  const status = await stat(file)
  if (!status.isFile() || status.size > MAX_REFERENCE_BYTES) throw new Error('参考原文不是文件或超过 100 MiB')
  return readFile(file, 'utf8')
}

export function splitLongTextChapters(text: string, prefix: string, title: string): LongTextSourceChapter[] {
  const marks = [...text.matchAll(CHAPTER_MARK)]
  if (!marks[0]) return [{ id: `${prefix}-chapter-1`, title, text }]
  const chapters = marks.map((mark, index) => ({
    id: `${prefix}-chapter-${index + 1}`,
    title: mark[0].trim(),
    text: text.slice(mark.index, marks[index + 1]?.index),
  }))
  const preface = text.slice(0, marks[0].index)
  return preface.trim() ? [{ id: `${prefix}-preface`, title: '前言', text: preface }, ...chapters] : chapters
}

interface ReferenceJob {
  title?: string
  goals: readonly LongTextGoal[]
  configuration?: UnknownRecord
}

/** The steps of an adaptation are jobs of different titles, and all must number the chapters as its page does. */
export async function readReferenceChapters(
  file: ReferenceFile,
  { title, goals, configuration }: ReferenceJob,
): Promise<{ chapters: LongTextSourceChapter[]; legacySource?: LongTextLegacySource }> {
  const text = await readReferenceSource(file)
  if (!goals.includes('adaptation')) return { chapters: splitLongTextChapters(text, file.id, title || '参考原文') }
  const trimmed = text.trim()
  const index = buildAdaptationChapterIndex(trimmed, finiteNumber(configuration?.chapterReading))
  const indexed = withLineFeeds(trimmed)
  return {
    chapters: index.map(({ id, title, startOffset, endOffset }) => ({
      id,
      title,
      text: indexed.slice(startOffset, endOffset),
    })),
    legacySource: { hash: hashAdaptationSource(trimmed), chapters: index },
  }
}
