// The window's one way to long-text jobs, and its copy of their summaries.
import { getPlatformBridgeOrNull, platformApi } from '@renderer/platform/api'
import type { AiSettingsInput } from '@shared/ai/types'
import { withTimeLimit } from '@shared/async/waits'
import type { LongTextAnswer, LongTextCommand, LongTextStartInput } from '@shared/long-text-decomposition/commands'
import type { LongTextAccess, LongTextJobSummary, LongTextPage } from '@shared/long-text-decomposition/records'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import type { LongTextGoal } from '@shared/long-text-decomposition/vocabulary'
import { ref, shallowRef } from 'vue'
import { isLongTextJobActive } from './jobs'

const READ_LIMIT_MS = 10_000

/** Replaced at every change. A summary never gives way to an older one. */
export const longTextJobs = shallowRef<ReadonlyMap<string, LongTextJobSummary>>(new Map())
/** Over a work of the library, in whichever project. */
export const newestJobOver = (referenceWorkId: string, goal: LongTextGoal): LongTextJobSummary | undefined =>
  [...longTextJobs.value.values()]
    .filter(({ configuration, goals }) => configuration.referenceWorkId === referenceWorkId && goals.includes(goal))
    .sort((a, b) => b.createdAt.localeCompare(a.createdAt))[0]
/** The job that the task panel shows. */
export const selectedJobId = ref<string | null>(null)

const requestedProjects = new Set<string>()
const inFlight = new Map<string, Promise<LongTextJobSummary>>()
/** Rises when the copy is dropped, so that nothing asked before reaches the next one. */
let generation = 0

export const hasLongTextService = () => typeof getPlatformBridgeOrNull()?.longTextDecomposition === 'function'

export async function longTextCommand<const Command extends LongTextCommand>(command: Command) {
  const answer = await platformApi.longTextDecomposition(command)
  if (!answer.success) throw new Error(answer.error)
  return answer.result as LongTextAnswer<Command>
}

/** Follows the cursor to the end, or until the list is no longer wanted. */
export async function readAllPages<Item>(
  readPage: (cursor: number) => Promise<LongTextPage<Item>>,
  isWanted = () => true,
  invalidCursor = '分页游标无效',
): Promise<Item[]> {
  const all: Item[] = []
  for (let cursor = 0; ; ) {
    const { items, hasMore, nextCursor = cursor } = await readPage(cursor)
    all.push(...items)
    if (!hasMore || !isWanted()) return all
    if (nextCursor <= cursor) throw new Error(invalidCursor)
    cursor = nextCursor
  }
}

export function acceptLongTextJob(...summaries: LongTextJobSummary[]): void {
  const newer = summaries.filter(({ id, projectId, revision, lastSequence }) => {
    const held = longTextJobs.value.get(id)
    return !held || (held.projectId === projectId && held.revision <= revision && held.lastSequence <= lastSequence)
  })
  if (!newer.length) return
  for (const { projectId } of newer) requestedProjects.add(projectId)
  longTextJobs.value = new Map([...longTextJobs.value, ...newer.map((job) => [job.id, job] as const)])
}

export const isProjectRequested = (projectId: string) => requestedProjects.has(projectId)

export function forgetLongTextProject(projectId: string): void {
  requestedProjects.delete(projectId)
  longTextJobs.value = new Map([...longTextJobs.value].filter(([, job]) => job.projectId !== projectId))
}

export function forgetLongTextJobs(): void {
  generation++
  inFlight.clear()
  requestedProjects.clear()
  selectedJobId.value = null
  longTextJobs.value = new Map()
}

async function accepted(request: Promise<LongTextJobSummary>): Promise<LongTextJobSummary> {
  const asked = generation
  const job = await request
  if (asked === generation) acceptLongTextJob(job)
  return job
}

/** Callers that ask at the same time share one read. */
export function refreshLongTextJob(access: LongTextAccess): Promise<LongTextJobSummary> {
  const { jobId } = access
  const pending = inFlight.get(jobId)
  if (pending) return pending
  const timedOut = () => new Error('任务状态同步超时，正在重新连接后台')
  const request = withTimeLimit(longTextCommand({ operation: 'get', ...access }), READ_LIMIT_MS, timedOut)
  const read = accepted(request).finally(() => inFlight.get(jobId) === read && inFlight.delete(jobId))
  inFlight.set(jobId, read)
  return read
}

const listLongTextJobs = (projectId: string) =>
  readAllPages((cursor) => longTextCommand({ operation: 'list', projectId, cursor, limit: 100 }))

export async function refreshLongTextJobs(projectId: string): Promise<void> {
  if (!projectId) return
  requestedProjects.add(projectId)
  const asked = generation
  const jobs = await listLongTextJobs(projectId)
  if (asked === generation) acceptLongTextJob(...jobs)
}

/** After a clean-up of the disk. */
export async function forgetRemovedLongTextJobs(): Promise<void> {
  const projectIds = new Set([...longTextJobs.value.values()].map(({ projectId }) => projectId))
  const listed = await Promise.all([...projectIds].map(listLongTextJobs))
  const kept = new Set(listed.flat().map(({ id }) => id))
  longTextJobs.value = new Map([...longTextJobs.value].filter(([id, job]) => kept.has(id) || isLongTextJobActive(job)))
}

/** Every further key would change the hash by which the host knows a job's source. */
export function plainChapters(chapters: readonly LongTextSourceChapter[]): LongTextSourceChapter[] {
  return chapters.map(({ id, title, text, volume }) => ({ id, title, text, ...(volume && { volume }) }))
}

export function openLongTextJob(jobId: string): void {
  selectedJobId.value = jobId
}

/** The panel opens on the job, unless it starts by itself behind what the author is doing. */
export async function startLongTextJob(
  input: LongTextStartInput,
  settings: AiSettingsInput,
  { opensPanel = true } = {},
): Promise<LongTextJobSummary> {
  if (!input.projectId || !input.goals.length) throw new Error('请选择项目和拆解目标')
  if (!input.referenceWorkId && !input.chapters?.length) throw new Error('请先选择正文来源')
  const plain = { ...input, chapters: input.chapters && plainChapters(input.chapters) }
  const job = await accepted(longTextCommand({ operation: 'start', input: plain, settings }))
  if (opensPanel) openLongTextJob(job.id)
  return job
}

export type LongTextControl =
  { operation: 'pause' | 'cancel' | 'resume' } | { operation: 'retry'; unitId: string; skips?: boolean }

interface ContinuationOptions {
  /** The user has agreed to repeat a request that may have been paid for. */
  allowUnknownRetry?: boolean
  /** The user has agreed that the job goes on with the text that it began with. */
  keepsSource?: boolean
  chapters?: readonly LongTextSourceChapter[]
}

export function controlLongTextJob(
  access: LongTextAccess,
  control: LongTextControl,
  { allowUnknownRetry, keepsSource, chapters }: ContinuationOptions = {},
): Promise<LongTextJobSummary> {
  return accepted(
    longTextCommand({
      ...control,
      ...access,
      ...(allowUnknownRetry && { allowUnknownRetry, retryUnknown: true }),
      ...(keepsSource && { keepsSource }),
      ...(chapters && { chapters: plainChapters(chapters) }),
    }),
  )
}

export const listLongTextUnits = (access: LongTextAccess, cursor: number, limit: number) =>
  longTextCommand({ operation: 'units', ...access, cursor, limit })

export const listLongTextResults = (access: LongTextAccess, cursor: number, limit: number) =>
  longTextCommand({ operation: 'results', ...access, cursor, limit })

export const readLongTextResult = (access: LongTextAccess, resultId: string) =>
  longTextCommand({ operation: 'results', ...access, resultId })

export const readLongTextSource = (access: LongTextAccess) => longTextCommand({ operation: 'source', ...access })
