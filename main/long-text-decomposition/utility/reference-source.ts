import { readFile, realpath, stat } from 'node:fs/promises'
import { relativeManagedPath } from '@main/support/managed-path'
import { buildAdaptationChapterIndex, hashAdaptationSource, withLineFeeds } from '@shared/adaptation/chapter-index'
import type { LongTextLegacySource } from '@shared/long-text-decomposition/records'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import { errorCode } from '@shared/values'
import type { ReferenceFile } from '../protocol'

const MAX_REFERENCE_BYTES = 100 * 1024 * 1024

export async function readReferenceSource({ root, path }: ReferenceFile): Promise<string> {
  const [folder, file] = await Promise.all([realpath(root), realpath(path)]).catch((error) => {
    throw errorCode(error) === 'ENOENT' ? new Error('找不到参考作品原文') : error
  })
  if (!relativeManagedPath(folder, file)) throw new Error('参考原文路径超出资料目录')
  const status = await stat(file)
  if (!status.isFile() || status.size > MAX_REFERENCE_BYTES) throw new Error('参考原文不是文件或超过 100 MiB')
  return readFile(file, 'utf8')
}

/**
 * The chapters of a new job, in the coordinates of `source`. A later step of an adaptation brings those of its run, so
 * that no newer rule of headings can move them.
 */
export function cutReference(text: string, source = indexReference(text)): LongTextSourceChapter[] {
  const indexed = withLineFeeds(text.trim())
  return source.chapters.map(({ id, title, startOffset, endOffset }) => ({
    id,
    title,
    text: indexed.slice(startOffset, endOffset),
  }))
}

export function indexReference(text: string): LongTextLegacySource {
  const trimmed = text.trim()
  return { hash: hashAdaptationSource(trimmed), chapters: buildAdaptationChapterIndex(trimmed) }
}
