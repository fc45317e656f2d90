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

/** The version that has title, summary and text of the chapter. */
export const findVersion = (core: StoreCore, projectId: string, chapter: ChapterRecord, known: Versions = []) =>
  versionsOf(core, projectId, chapter.id, known).find(
    (version) =>
      !isHumanizedVersion(version) &&
      isSameText(version.content, chapter.content) &&
      version.summary === chapter.summary &&
      titleInVersion(version, chapter) === chapter.title,
  )

/** Before something takes the place of what the author has written, it becomes a version, unless one has it all. */
export function keepChapter(core: StoreCore, projectId: string, chapter: ChapterRecord, known: Versions = []): void {
  if (core.ledger.heldCount(chapter) === 0 && isPlaceholderSummary(chapter.summary)) return
  if (!findVersion(core, projectId, chapter, known)) addVersion(core, projectId, createChapterVersion(chapter))
}
