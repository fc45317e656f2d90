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

const quoted = (titles: readonly string[]) => [...new Set(titles)].join('、')

/**
 * What is lost with the project's jobs on reference works, in a sentence: what they find out and the library has not got
 * yet, and the reading that every further step of an adaptation rests on. The works outlive the project.
 */
export async function describeReferenceJobs(projectId: string): Promise<string | undefined> {
  if (!hasLongTextService()) return undefined
  await refreshLongTextJobs(projectId)
  const { knowledgeDocuments, referenceWorks } = useAppStore()
  const adopted = new Set(knowledgeDocuments.map(({ metadata }) => metadata.longTextJobId))
  const jobs = [...longTextJobs.value.values()].filter(
    (job) => job.projectId === projectId && !isProjectSourced(job) && job.status !== 'cancelled',
  )
  const unadopted = jobs.filter((job) => !adopted.has(job.id) && !isFullyImported(job)).map(({ title }) => `“${title}”`)
  const adaptedIds = new Set(
    jobs.filter(({ goals }) => goals.includes('adaptation')).map(({ configuration }) => configuration.referenceWorkId),
  )
  const adapted = referenceWorks.filter(({ id }) => adaptedIds.has(id)).map(({ title }) => `《${title}》`)
  const losses = [
    unadopted.length > 0 && `${quoted(unadopted)}是在这个项目里拆的，成果还没有采纳到拆书知识库，会一起删除。`,
    adapted.length > 0 && `${quoted(adapted)}的改编拆书用的是这个项目里的通读记录，删除后再拆，要重新通读、重新付费。`,
  ]
  return losses.filter(Boolean).join('') || undefined
}
