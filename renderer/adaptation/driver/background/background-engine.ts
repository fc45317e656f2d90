// The steps of a run as long-text jobs. A job goes on when the page is left; its result is taken in by the next page
// that has the run open.
import {
  controlLongTextJob,
  listLongTextResults,
  longTextJobs,
  readAllPages,
  readLongTextResult,
  refreshLongTextJobs,
  startLongTextJob,
} from '@renderer/long-text-decomposition/client'
import { accessOf, isLongTextJobActive } from '@renderer/long-text-decomposition/jobs'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { errorMessage } from '@shared/values'
import { computed, onScopeDispose, ref, watch } from 'vue'
import { withFailedCharacters } from '../../steps/characters'
import { stageStatusOf, withStageStates, withStoppedSteps } from '../../steps/stage-states'
import { readSource } from '../read-source'
import type { AdaptationSession } from '../session'
import { type BackgroundStep, jobRequestOf } from './job-request'
import { takeJobResult } from './take-result'

// What a run says of the step that a background job does for it.

/** A tone changes nothing about how far the run is. */
const STAGES = { stages: 'stages', cards: 'plot-cards', characters: 'characters', tone: undefined } as const

function withRunningJob(run: AdaptationRun): AdaptationRun {
  const stage = STAGES[run.longTextTask ?? 'tone']
  if (!stage) return run
  const status = stage === 'characters' && run.activeStage === 'ready' ? 'completed' : 'running'
  if (stageStatusOf(run, stage) === 'running' && run.status === status) return run
  return withStageStates({ ...run, status, error: '' }, { [stage]: 'running' })
}

function stopReason({ status, error }: LongTextJobSummary): string {
  if (status === 'paused') return '后台任务已暂停，可在任务详情中继续。'
  if (status === 'cancelled') return '后台任务已取消，可重新运行这一步。'
  return error || '后台任务没有完成，可在任务详情中重试。'
}

/** The job has come to rest without a result. It may be continued from its panel. */
function withStoppedJob(run: AdaptationRun, job: LongTextJobSummary): AdaptationRun {
  const reason = stopReason(job)
  if (run.longTextTask === 'tone') return run.error === reason ? run : { ...run, error: reason }
  return withStoppedSteps(run, reason, ['paused', 'cancelled'].includes(job.status) ? 'canceled' : 'failed')
}

/** The result held nothing of use. */
function withFailedTake(run: AdaptationRun, reason: string): AdaptationRun {
  return run.longTextTask === 'characters'
    ? withFailedCharacters(run, reason)
    : { ...withStoppedSteps(run, reason), error: reason }
}

const SOURCE_CHANGED = '原文已变化，旧改编成果已保留，请基于新原文新建一轮。'
const RESULTS_PER_PAGE = 200

function successOf({ longTextTask, longTextOnlyGaps }: AdaptationRun): string {
  if (longTextTask === 'tone') return '全书基调已提取，可在完成页确认或修改。'
  return longTextOnlyGaps ? '缺口补拆已增量接回卡池；原有卡片未清空。' : ''
}

/** `onTaken` is told of every result. */
export function createBackgroundEngine(session: AdaptationSession, onTaken: () => void) {
  const { store, run, sourceStale } = session
  const isStarting = ref(false)
  const isTaking = ref(false)
  const job = computed(() => longTextJobs.value.get(run.value?.longTextJobId ?? ''))
  const isBusy = computed(() => !!job.value && isLongTextJobActive(job.value))
  let isDisposed = false
  let synchronizing: Promise<void> | undefined

  const keptProjectId = (projectId = '') => store.projects.find(({ id }) => id === projectId)?.id

  async function readResult(summary: LongTextJobSummary) {
    const access = accessOf(summary)
    const results = await readAllPages((cursor) => listLongTextResults(access, cursor, RESULTS_PER_PAGE))
    const found = results.findLast(({ kind }) => kind === 'adaptation')
    return found && readLongTextResult(access, found.id)
  }

  async function take(summary: LongTextJobSummary): Promise<void> {
    const isWanted = () =>
      !isDisposed && run.value?.longTextJobId === summary.id && !run.value.longTextAppliedResultId
        ? run.value
        : undefined
    const waiting = isWanted()
    if (!waiting) return
    if (isLongTextJobActive(summary)) return session.replace(withRunningJob(waiting))
    isTaking.value = true
    try {
      const result = summary.status !== 'paused' && (await readResult(summary)) // A change of team lets nobody read.
      const held = isWanted()
      if (!held) return
      if (!result) return await session.replace(withStoppedJob(held, summary))
      const applied = { ...held, longTextAppliedResultId: result.id }
      try {
        run.value = takeJobResult(applied, summary, result.data)
        onTaken()
        if (successOf(applied)) session.messages.success(successOf(applied))
      } catch (cause) {
        session.report(cause)
        run.value = withFailedTake(applied, errorMessage(cause))
      }
      await session.persist()
    } finally {
      isTaking.value = false
    }
  }

  async function takeUntilCurrent(): Promise<void> {
    let seen: LongTextJobSummary | undefined
    while (job.value && job.value !== seen) {
      seen = job.value
      await take(seen)
    }
  }

  /** Brings the run up to its job. */
  function synchronize(): Promise<void> {
    synchronizing ??= takeUntilCurrent()
      .catch(session.report)
      .finally(() => {
        synchronizing = undefined
      })
    return synchronizing
  }

  async function assertSameSource(held: AdaptationRun): Promise<void> {
    const { hash } = await readSource(held.referenceWorkId)
    if (hash === held.sourceContentHash) return
    sourceStale.value = true
    throw new Error(SOURCE_CHANGED)
  }

  async function startJob(held: AdaptationRun, step: BackgroundStep): Promise<void> {
    const projectId = keptProjectId(held.longTextProjectId) ?? store.selectedProjectId
    if (!projectId) throw new Error('请先选择所属项目')
    await assertSameSource(held)
    const request = jobRequestOf(held, projectId, step)
    const started = await startLongTextJob(request, { ...store.appSettings }, { opensPanel: !step.isAutomatic })
    if (run.value?.id !== held.id) return
    const { hash } = started.source
    if (held.longTextSourceHash && held.longTextSourceHash !== hash) {
      sourceStale.value = true
      await controlLongTextJob(accessOf(started), { operation: 'cancel' })
      throw new Error(SOURCE_CHANGED)
    }
    session.change((current) =>
      withRunningJob({
        ...current,
        longTextSourceHash: hash,
        longTextProjectId: projectId,
        longTextJobId: started.id,
        longTextTask: step.task,
        longTextTargetId: step.targetId,
        longTextOnlyGaps: step.onlyGaps,
        longTextAppliedResultId: undefined,
        // What was edited while the job was started came too late for it.
        longTextRequestedEditRevision: held.longTextEditRevision ?? 0,
        error: '',
      }),
    )
    await session.persist()
    await synchronize()
  }

  async function start(step: BackgroundStep): Promise<void> {
    const held = run.value
    if (!held || isBusy.value || isStarting.value) return
    isStarting.value = true
    session.error.value = ''
    try {
      await session.finish(() => startJob(held, step))
    } catch (cause) {
      session.report(cause, '后台改编任务启动失败')
      if (run.value?.id === held.id)
        await session.replace(withStoppedSteps(run.value, session.error.value)).catch(() => {})
    } finally {
      isStarting.value = false
    }
  }

  /** After the run was loaded. Without its job or project it is shown as it was stored. */
  async function findJob(): Promise<void> {
    const projectId = keptProjectId(run.value?.longTextProjectId)
    try {
      if (projectId && run.value?.longTextJobId) await refreshLongTextJobs(projectId)
      if (job.value) await synchronize()
      else if (run.value) await session.replace(withStoppedSteps(run.value, '后台任务已不存在，请重新运行这一步。'))
    } catch (cause) {
      session.report(cause)
    }
  }

  watch(job, synchronize)
  onScopeDispose(() => {
    isDisposed = true
  })

  return { job, isBusy, isStarting, isTaking, synchronize, start, findJob }
}
