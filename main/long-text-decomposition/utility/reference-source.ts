import { readFile, realpath, stat } from 'node:fs/promises'
import { relativeManagedPath } from '@main/support/managed-path'
import { buildAdaptationChapterIndex, hashAdaptationSource, withLineFeeds } from '@shared/adaptation/chapter-index'
import type { LongTextLegacySource } from '@shared/long-text-decomposition/records'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import type { LongTextGoal } from '@shared/long-text-decomposition/vocabulary'
import { findChapterPlaces } from '@shared/reference-library/chapter-places'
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

/** `reading` is that of the job's configuration. */
export function splitLongTextChapters(
  text: string,
  prefix: string,
  title: string,
  reading = 1,
): LongTextSourceChapter[] {
  const places = findChapterPlaces(text, reading)
  const marks = places.length
    ? places
    : [...text.matchAll(CHAPTER_MARK)].map(({ 0: line, index }) => ({ title: line.trim(), start: index }))
  if (!marks[0]) return [{ id: `${prefix}-chapter-1`, title, text }]
  const chapters = marks.map((mark, index) => ({
    id: `${prefix}-chapter-${index + 1}`,
    title: mark.title,
    text: text.slice(mark.start, marks[index + 1]?.start),
  }))
  const preface = text.slice(0, marks[0].start)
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
  const reading = finiteNumber(configuration?.chapterReading)
  if (!goals.includes('adaptation')) {
    return { chapters: splitLongTextChapters(text, file.id, title || '参考原文', reading) }
  }
  const trimmed = text.trim()
  const index = buildAdaptationChapterIndex(trimmed, reading)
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
