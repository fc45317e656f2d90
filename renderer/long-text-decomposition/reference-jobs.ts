import { useAppStore } from '@renderer/store'
import { hasLongTextService, longTextJobs, refreshLongTextJobs } from './client'
import { isFullyImported, isProjectSourced } from './jobs'

/**
 * What the project's jobs find out about reference works, where the library has not got it yet, in a sentence. The
 * works outlive the project, but the jobs go with it.
 */
export async function describeReferenceJobs(projectId: string): Promise<string | undefined> {
  if (!hasLongTextService()) return undefined
  await refreshLongTextJobs(projectId)
  const adopted = new Set(useAppStore().knowledgeDocuments.map(({ metadata }) => metadata.longTextJobId))
  const titles = [...longTextJobs.value.values()]
    .filter((job) => job.projectId === projectId && !isProjectSourced(job) && job.status !== 'cancelled')
    .filter((job) => !adopted.has(job.id) && !isFullyImported(job))
    .map(({ title }) => title)
  if (titles.length === 0) return undefined
  return `“${[...new Set(titles)].join('”、“')}”是在这个项目里拆的，成果还没有采纳到拆书知识库，会一起删除。`
}
