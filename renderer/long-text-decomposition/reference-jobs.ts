import { useAppStore } from '@renderer/store'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { trimmedText } from '@shared/values'
import { hasLongTextService, longTextJobs, refreshLongTextJobs } from './client'
import { isFullyImported, isProjectSourced } from './jobs'

/** Whether the library has what the job found out about its reference work. */
export const isAdopted = ({ id }: LongTextJobSummary): boolean =>
  useAppStore().knowledgeDocuments.some(({ metadata }) => metadata.longTextJobId === id)

/** What was adopted of other jobs on the same work. A book that was fetched does not name its job any more. */
export function documentsOfOtherJobs({ id, configuration }: LongTextJobSummary): KnowledgeDocument[] {
  return useAppStore().knowledgeDocuments.filter(
    ({ metadata }) =>
      metadata.referenceWorkId === configuration.referenceWorkId &&
      trimmedText(metadata.documentKey).startsWith('long-text::') &&
      metadata.longTextJobId !== id,
  )
}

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
