import { createChapterVersion } from '@shared/chapters/normalize'
import { isPlaceholderSummary } from '@shared/chapters/outline-summary'
import type { ChapterRecord, ChapterVersionRecord } from '@shared/chapters/types'
import { isSameText } from '@shared/text/digest'
import { titleBeforeMark } from '@shared/text/title-marks'
import type { StoreCore } from '../core'

export function addVersion(core: StoreCore, projectId: string, version: ChapterVersionRecord): void {
  core.changeProject(projectId, (held) => ({ ...held, chapterVersions: [version, ...held.chapterVersions] }))
}

/**
 * Before something takes the place of what the author has written: title, summary and text become a version, unless one
 * has them all. The page knows only those that it has made; `known` may hold others.
 */
export function keepChapter(
  core: StoreCore,
  projectId: string,
  chapter: ChapterRecord,
  known: readonly ChapterVersionRecord[] = [],
): void {
  const { id, title, summary, content } = chapter
  if (core.ledger.heldCount(chapter) === 0 && isPlaceholderSummary(summary)) return
  const versions = [...known, ...core.workspaces.getProjectWorkspace(projectId).chapterVersions]
  const isKept = versions.some(
    (version) =>
      version.chapterId === id &&
      isSameText(version.content, content) &&
      version.summary === summary &&
      titleBeforeMark(version.title) === title,
  )
  if (!isKept) addVersion(core, projectId, createChapterVersion(chapter))
}
