import type { ProjectRecord } from '@shared/projects/types'
import type { ProjectArchivePreview } from './types'

type Work = Pick<ProjectRecord, 'id' | 'title'>

/** The work that the archive was made from, or a copy of it, if there is one here; else the one that is open. */
export function suggestOverwriteTarget(
  { projectId, projectTitle }: Pick<ProjectArchivePreview, 'projectId' | 'projectTitle'>,
  projects: readonly Work[],
  openId: string,
): Work | undefined {
  const openFirst = projects.toSorted((a, b) => Number(b.id === openId) - Number(a.id === openId))
  return (
    openFirst.find(({ id }) => id === projectId) ??
    openFirst.find(({ title }) => title === projectTitle) ??
    openFirst[0]
  )
}
