// What the passes of one run share. Nothing in it follows the project or the episode that is open.
import type { AiRequest } from '@renderer/ai/client'
import { formInPlan } from '@renderer/ai/context/place'
import type { Series } from '@renderer/ai/series'
import type { TypedTaskKind } from '@shared/ai/tasks/table'
import { delay } from '@shared/async/waits'
import type { ChapterRecord } from '@shared/chapters/types'
import type { ProjectRecord } from '@shared/projects/types'
import type { ShortDramaReviewContextSnapshot } from '@shared/review/basis'
import { updateReviewCheckExecution } from '@shared/review/batch-report'
import type { ChapterReviewConcurrencyController } from '@shared/review/concurrency'
import type { ChapterReviewConfiguration, FrozenEpisode } from '@shared/review/resume'
import { isChapterReviewConcurrencyPressure, isChapterReviewEmptyFinalOutputError } from '@shared/review/retry-policy'
import type { ShortDramaReviewAuditEvent, ShortDramaReviewCheckpoint } from '@shared/review/types'
import { errorMessage } from '@shared/values'
import { whenDiskAllows } from '@shared/workspace/patient-writes'
import type { LiveReport } from '../live-report'
import type { ReviewParts } from '../loading'
import { REVIEW_SKILL_IDS, requestWithRetry } from '../requests'
import { CHAPTER_REVIEW_TASK_PREFIX } from '../state'
import { type StageKey, saveCheckpoint } from '../stored'

/** One run at a time, whatever the project. */
export const RUN_KEY = `${CHAPTER_REVIEW_TASK_PREFIX}run`

export interface Run extends ReviewParts, Pick<Series, 'signal' | 'order'> {
  clientTaskId: string
  model: string
  project: ProjectRecord
  /** The whole book in its order, without bodies. */
  book: readonly ChapterRecord[]
  configuration: ChapterReviewConfiguration
  /** Prepared for prompts. */
  basis: ShortDramaReviewContextSnapshot
  episodes: ReadonlyMap<string, FrozenEpisode>
  live: LiveReport
  /** What an earlier attempt has finished. */
  checkpoints: readonly ShortDramaReviewCheckpoint[]
  lanes: ChapterReviewConcurrencyController
}

/** A request as the report knows it. */
export interface CheckJob {
  checkId: string
  label: string
  channel: ShortDramaReviewAuditEvent['channel']
  episode?: FrozenEpisode
  onPressure?(): void
}

export const taskIdOf = (run: Run, { checkId, episode }: CheckJob) =>
  [run.clientTaskId, checkId, episode?.chapterId].filter(Boolean).join(':')

export function sharedContextOf({ store, project, basis, configuration, episodes }: Run) {
  const book = store.getProjectWorkspace(project.id)
  return {
    workForm: formInPlan(project, book, [...episodes.keys()].at(-1) ?? '', episodes.size),
    projectId: project.id,
    projectKind: project.projectKind,
    projectGenre: basis.projectOverview.genre || project.genre,
    reviewScope: configuration.scope,
    reviewMode: configuration.mode,
    reviewContextSnapshot: basis,
    forcedSkillIds: REVIEW_SKILL_IDS,
  }
}

/** Worth saving, but not worth ending the run for: the next save carries it too. */
function note({ live }: Run, edit: Parameters<LiveReport['change']>[0]): void {
  live.change(edit).catch(() => undefined)
}

export function noteIncident(
  run: Run,
  event: Pick<ShortDramaReviewAuditEvent, 'id' | 'reason' | 'channel' | 'title' | 'detail'>,
  episode?: FrozenEpisode,
): void {
  const place = { chapterId: episode?.chapterId ?? '', chapterTitle: episode?.title ?? '' }
  note(run, ({ auditEvents }) => {
    if (auditEvents.some(({ id }) => id === event.id)) return
    auditEvents.push({ ...event, ...place, sourceText: '', unverified: true })
  })
}

export async function askForCheck<Kind extends TypedTaskKind>(run: Run, job: CheckJob, request: AiRequest<Kind>) {
  const { checkId, label, channel, episode } = job
  const taskId = taskIdOf(run, job)
  const mark = (status: 'running' | 'recovering', error?: string) =>
    note(run, (report) => updateReviewCheckExecution(report, checkId, { status, taskId, error }))

  function onRetry(failure: string): void {
    mark('recovering', failure)
    if (isChapterReviewConcurrencyPressure(failure)) job.onPressure?.()
    if (!isChapterReviewEmptyFinalOutputError(failure)) return
    const id = `reasoning-only:${checkId}:${episode?.chapterId ?? ''}`
    const detail = '上游 HTTP 成功但没有最终结构化正文；当前任务已自动降低推理档位并继续恢复。'
    noteIncident(run, { id, reason: 'reasoning-only', channel, title: label, detail }, episode)
  }

  if (!run.signal.aborted) mark('running')
  const attempt = { label, clientTaskId: taskId, signal: run.signal, onRetry }
  return requestWithRetry(run.state, { ...request, clientKey: RUN_KEY }, attempt)
}

/** A stop is no failure. Rejects when the report cannot be saved, which ends the run. */
export async function failCheck(run: Run, job: CheckJob, cause: unknown): Promise<void> {
  if (run.signal.aborted) return
  const error = [job.episode?.title, errorMessage(cause, 'AI 审阅失败')].filter(Boolean).join(' · ')
  const failure = { status: 'failed' as const, taskId: taskIdOf(run, job), error }
  await run.live.change((report) => updateReviewCheckExecution(report, job.checkId, failure))
}

/** The payload was stored by `once` under the same stage, for the same text. */
export function restored<Payload>({ checkpoints }: Run, { stage, chapterId = '', sourceContentHash = '' }: StageKey) {
  const saved = checkpoints.find((one) => one.stage === stage && one.chapterId === chapterId)
  return saved?.sourceContentHash === sourceContentHash ? (saved.payload as Payload) : undefined
}

const DISK_PAUSE_MS = 5000

/** For what the run has paid for. Meanwhile it shows why it does not go on. */
export const saveWhenPossible = <Saved>({ state, signal }: Run, save: () => Promise<Saved>): Promise<Saved> =>
  whenDiskAllows(save, (reason) => {
    state.progressLabel.value = reason
    return delay(DISK_PAUSE_MS, signal)
  })

/** A stage is paid for once: its result is on disk before anything is made of it. */
export async function once<Payload>(run: Run, stage: StageKey, work: () => Promise<Payload>): Promise<Payload> {
  const saved = restored<Payload>(run, stage)
  if (saved) return saved
  const payload = await work()
  await saveWhenPossible(run, () => saveCheckpoint(run.live.key, stage, payload))
  return payload
}
