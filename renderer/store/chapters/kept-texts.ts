import { createChapterVersion } from '@shared/chapters/normalize'
import { isPlaceholderSummary } from '@shared/chapters/outline-summary'
import type { ChapterRecord, ChapterVersionRecord } from '@shared/chapters/types'
import { isSameText } from '@shared/text/digest'
import { isHumanizedVersion, titleInVersion } from '@shared/text/title-marks'
import type { StoreCore } from '../core'

export function addVersion(core: StoreCore, projectId: string, version: ChapterVersionRecord): void {
  core.changeProject(projectId, (held) => ({ ...held, chapterVersions: [version, ...held.chapterVersions] }))
}

type Versions = readonly ChapterVersionRecord[]

/** The page knows only those that it has made; `known` may hold others. */
const versionsOf = (core: StoreCore, projectId: string, chapterId: string, known: Versions) =>
  [...known, ...core.workspaces.getProjectWorkspace(projectId).chapterVersions].filter(
    (version) => version.chapterId === chapterId,
  )

/**
 * Before something takes the place of what the author has written: title, summary and text become a version, unless one
 * has them all.
 */
export function keepChapter(core: StoreCore, projectId: string, chapter: ChapterRecord, known: Versions = []): void {
  const { id, title, summary, content } = chapter
  if (core.ledger.heldCount(chapter) === 0 && isPlaceholderSummary(summary)) return
  const isKept = versionsOf(core, projectId, id, known).some(
    (version) =>
      !isHumanizedVersion(version) &&
      isSameText(version.content, content) &&
      version.summary === summary &&
      titleInVersion(version, chapter) === title,
  )
  if (!isKept) addVersion(core, projectId, createChapterVersion(chapter))
}
