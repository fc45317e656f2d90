import { platformApi } from '@renderer/platform/api'
import { normalizeChapterVersion } from '@shared/chapters/normalize'
import type { ChapterVersionRecord } from '@shared/chapters/types'
import { uniqueBy } from '@shared/values'
import type { StoreCore } from '../core'

/** With the page's own, which may not be stored yet. The newest first. */
export function joinVersions(own: readonly ChapterVersionRecord[], stored: readonly ChapterVersionRecord[]) {
  const versions = uniqueBy([...own, ...stored], ({ id }) => id)
  return versions.sort((a, b) => b.createdAt.localeCompare(a.createdAt))
}

/**
 * The versions of these chapters, or of the whole book. In the place of a long text may stand its digest. Rejects when they
 * cannot be read: a page has only those that it has made.
 */
export async function listChapterVersions(
  { workspaces }: Pick<StoreCore, 'workspaces'>,
  projectId: string,
  chapterIds?: string[],
): Promise<ChapterVersionRecord[]> {
  const answer = await platformApi.listChapterVersions({ projectId, chapterIds })
  if (!answer.success) throw new Error(answer.error)
  const { chapterVersions } = workspaces.getProjectWorkspace(projectId)
  const kind = workspaces.getProjectKind(projectId)
  return joinVersions(
    chapterVersions.filter(({ chapterId }) => !chapterIds || chapterIds.includes(chapterId)),
    answer.versions.map((version) => normalizeChapterVersion(version, kind)),
  )
}
