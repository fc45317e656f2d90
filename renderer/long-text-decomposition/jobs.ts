// What a job's summary says about it.
import { type AssetExtractionType, assetExtractionTypes } from '@shared/extraction/types'
import type { LongTextAccess, LongTextJobSummary } from '@shared/long-text-decomposition/records'
import type { LongTextGoal, LongTextJobStatus } from '@shared/long-text-decomposition/vocabulary'
import { asRecord, asText, isOneOf } from '@shared/values'

/** Jobs with this policy put their certain assets into the project by themselves. */
export const AUTO_IMPORT_POLICY = 'safe-v1'

const ACTIVE_JOB_STATES: readonly LongTextJobStatus[] = ['queued', 'running', 'pausing']
export const RESUMABLE_JOB_STATES: readonly LongTextJobStatus[] = ['paused', 'blocked', 'failed']
/** A job that can be resumed still holds its asset types. */
export const CONFLICTING_ASSET_JOB_STATES: readonly LongTextJobStatus[] = [
  ...ACTIVE_JOB_STATES,
  ...RESUMABLE_JOB_STATES,
  'awaiting_review',
]

export const accessOf = ({ projectId, id }: LongTextJobSummary): LongTextAccess => ({ projectId, jobId: id })

export const isLongTextJobActive = ({ status }: LongTextJobSummary) => ACTIVE_JOB_STATES.includes(status)

function namesOfActive(jobs: Iterable<LongTextJobSummary>): string | undefined {
  const titles = new Set([...jobs].filter(isLongTextJobActive).map(({ title }) => title))
  return titles.size > 0 ? `“${[...titles].join('”、“')}”` : undefined
}

/** What stops with the program, in a sentence: a book is read over night only while the studio runs. */
export function describeActiveJobs(jobs: Iterable<LongTextJobSummary>): string | undefined {
  const names = namesOfActive(jobs)
  return names && `${names}正在后台执行，程序退出后会停下，下次打开点“继续”才接着读。`
}

/** The host pauses the jobs of whoever goes. Nothing else would say so: the next account or team sees none of them. */
export function describeLeftJobs(jobs: Iterable<LongTextJobSummary>): string | undefined {
  const names = namesOfActive(jobs)
  return names && `${names}已暂停：任务属于刚才的账号和团队，切换回去后点“继续”接着读。`
}

export const usesAutoImport = (job: LongTextJobSummary) => job.configuration.assetImportPolicy === AUTO_IMPORT_POLICY

export const assetGoalsOf = (job: LongTextJobSummary) => assetExtractionTypes.filter((type) => job.goals.includes(type))

export function isProjectSourced({ configuration: { sourceKind, referenceWorkId } }: LongTextJobSummary): boolean {
  return sourceKind === 'project' || (!referenceWorkId && sourceKind !== 'reference')
}

/** The result that was taken over for this type; empty while there is none. */
export function acknowledgedResultId(job: LongTextJobSummary, assetType: AssetExtractionType): string {
  return asText(asRecord(job.configuration.reviewAcknowledged)[assetType])
}

/** All that the job was for was taken over: nothing is left to do about it. */
export function isFullyImported(job: LongTextJobSummary): boolean {
  const assets = assetGoalsOf(job)
  const isTaken = (goal: LongTextGoal) => assets.some((type) => type === goal && acknowledgedResultId(job, type))
  // An adaptation fetches its result by itself.
  const isFetched = isOneOf(job.status, ['awaiting_review', 'completed'])
  return job.goals.every((goal) => (goal === 'adaptation' ? isFetched : isTaken(goal)))
}

/** The jobs over a project's own chapters that extract one of these types, the newest first. */
export function projectAssetJobs(
  jobs: Iterable<LongTextJobSummary>,
  projectId: string,
  goals: readonly AssetExtractionType[],
): LongTextJobSummary[] {
  return [...jobs]
    .filter((job) => job.projectId === projectId && isProjectSourced(job))
    .filter((job) => goals.some((goal) => job.goals.includes(goal)))
    .sort((a, b) => b.createdAt.localeCompare(a.createdAt))
}

export function findConflictingProjectAssetJob(
  jobs: Iterable<LongTextJobSummary>,
  projectId: string,
  goals: readonly AssetExtractionType[],
): LongTextJobSummary | undefined {
  return projectAssetJobs(jobs, projectId, goals).find((job) =>
    job.status === 'awaiting_review'
      ? goals.some((goal) => job.goals.includes(goal) && !acknowledgedResultId(job, goal))
      : CONFLICTING_ASSET_JOB_STATES.includes(job.status),
  )
}
