// The phase logic of jobs. Every method is synchronous and keeps nothing between calls, so nothing interleaves.
import { sha256Of } from '@main/support/file-digests'
import { splitDecompositionChunks } from '@shared/decomposition/chunks'
import { nextPhase, planPhaseUnits, planReadingUnits } from '@shared/decomposition/phases'
import { assertTargetObserved, buildAssetRegistry } from '@shared/decomposition/registry'
import { withNameIndex } from '@shared/decomposition/registry-edits'
import type {
  AssetRegistry,
  AssetRepairResult,
  DecompositionJob,
  DecompositionModel,
  JobChapter,
  JobControl,
  JobHead,
  JobInput,
  JobUsage,
  PackageFailure,
  SubmissionInput,
} from '@shared/decomposition/types'
import { byTopic, isRepairing } from '@shared/decomposition/units'
import { nowIso, uniqueId } from '@shared/values'
import { releaseReviewGate, restoreSavedAssets } from '../store/earlier-jobs'
import type { DecompositionStore } from '../store/job-store'
import { finishPackage, openPackage, readyUnits, recover, retryUnit } from '../store/packages'
import { listRecords } from '../store/records'
import { skipReading } from '../store/skip'
import type { AssetWriter } from '../writer/asset-writer'
import { finalize } from './delivery'
import { coverage, registryOf, reviewIssues } from './reports'
import { submit } from './submissions'

const USAGE_COUNTERS = ['inputTokens', 'cachedInputTokens', 'outputTokens', 'attempts'] as const

function newJob({ chapters: _all, range, ...input }: JobInput, chapters: JobChapter[]): JobHead {
  const now = nowIso()
  return {
    ...input,
    schemaVersion: 1,
    id: uniqueId('decomposition'),
    createdAt: now,
    updatedAt: now,
    mode: 'assets',
    outputVersion: 1,
    source: {
      revision: sha256Of(JSON.stringify(chapters.map(({ id, title, order, text }) => [id, title, order, text]))).slice(
        0,
        32,
      ),
      hash: sha256Of(chapters.map(({ text }) => text).join('\0')),
      chapterCount: chapters.length,
      characterCount: chapters.reduce((sum, { text }) => sum + text.length, 0),
      range,
    },
    chunks: splitDecompositionChunks(chapters, input.models.reading),
    phase: 'read',
    status: 'idle',
    autoContinue: input.autoContinue ?? false,
    target: { kind: 'project-assets', projectId: input.projectId, state: 'ready', baseRevision: 0 },
  }
}

export type DecompositionCore = ReturnType<typeof createDecompositionCore>

/** The core as another thread or process sees it. */
export type CoreCall<Method extends keyof DecompositionCore = keyof DecompositionCore> = <Name extends Method>(
  method: Name,
  ...args: Parameters<DecompositionCore[Name]>
) => Promise<ReturnType<DecompositionCore[Name]>>

export function createDecompositionCore(store: DecompositionStore, writer: AssetWriter) {
  const { tx } = store

  /** One change in one transaction; answers the job after it. */
  function change(jobId: string, work: () => void): DecompositionJob {
    tx(work)
    return store.get(jobId)
  }

  function create(input: JobInput): DecompositionJob {
    if (store.heads(input.projectId).some(({ status }) => status !== 'completed')) {
      throw new Error('该项目已有未完成的资产拆解任务，请先继续或删除')
    }
    const { start, end } = input.range
    const chapters = input.chapters
      .filter(({ order }) => order >= start && order <= end)
      .sort((a, b) => a.order - b.order)
    if (chapters.length === 0) throw new Error('所选范围内没有可拆解的章节')
    writer.requireProject(input.projectId)
    const job = newJob(input, chapters)
    return change(job.id, () => store.create(job, planReadingUnits(job, chapters), chapters))
  }

  /** Adds the units of the phase or, when it has them all, moves on as far as they allow. */
  function planOrMoveOn(jobId: string): void {
    const head = store.head(jobId)
    if (head.phase === 'review' || isRepairing(head)) {
      restoreSavedAssets(store, jobId)
      releaseReviewGate(store, jobId)
    }
    const job = store.get(jobId)
    const readRegistry = () => registryOf(store, jobId)
    const planned = planPhaseUnits(job, readRegistry)
    const phase = planned.length > 0 ? job.phase : nextPhase(job)
    store.addUnits(jobId, planned)
    store.updateJob(jobId, { phase })
    if (phase === job.phase) return
    if (phase === 'finalize') store.addUnits(jobId, planPhaseUnits({ ...job, phase }, readRegistry))
    if (phase === 'registry') {
      const registry = buildAssetRegistry(job, listRecords(store, jobId))
      assertTargetObserved(job, registry)
      store.saveRegistry(jobId, registry)
    }
    if (phase === 'registry_review') leaveOutDeleted(job)
  }

  /** What the author has deleted is paid for and written only if he takes it in again. A job for one asset is asked for. */
  function leaveOutDeleted({ id: jobId, projectId, extractionMode, takesDeleted, createdAt }: DecompositionJob): void {
    if (extractionMode === 'gap-fill') return
    const registry = registryOf(store, jobId)
    const deleted = new Set(writer.findDeleted(projectId, registry, takesDeleted ? createdAt : undefined))
    if (deleted.size === 0) return
    const lists = byTopic((topic) =>
      registry[topic].map((entry) => (deleted.has(entry.id) ? { ...entry, ignored: true, wasDeleted: true } : entry)),
    )
    store.saveRegistry(jobId, { ...registry, ...lists, updatedAt: nowIso() })
  }

  function steer(jobId: string, { action, unitId, autoContinue = false }: JobControl): void {
    if (action === 'start' || action === 'resume') store.updateJob(jobId, { status: 'running' })
    else if (action === 'pause' || action === 'stop') store.updateJob(jobId, { status: 'stopped' })
    else if (action === 'set-auto-continue') store.updateJob(jobId, { autoContinue })
    else if (action === 'retry-unit' || action === 'skip-unit') {
      if (!unitId) throw new Error('缺少单元')
      const settle = action === 'skip-unit' ? skipReading : retryUnit
      settle(store, jobId, unitId)
    } else planOrMoveOn(jobId)
  }

  function control(jobId: string, command: JobControl): DecompositionJob {
    const { status, phase } = store.head(jobId)
    // A pause that crosses the last step must not make a delivered job an unfinished one.
    if (status === 'completed') return store.get(jobId)
    const isDelivery = phase === 'finalize' && (command.action === 'advance' || command.action === 'retry-review')
    if (isDelivery) finalize(store, writer, jobId)
    else tx(() => steer(jobId, command))
    return store.get(jobId)
  }

  function saveRegistry(jobId: string, edited: AssetRegistry): AssetRegistry {
    const version = Math.max(edited.version, registryOf(store, jobId).version) + 1
    const registry = withNameIndex({ ...edited, version, updatedAt: nowIso(), editedByUser: true })
    tx(() => store.saveRegistry(jobId, registry))
    return registry
  }

  /** Keeps what the author replaces with the description of a card. */
  function keepText(jobId: string, cardId: string, text: string): DecompositionJob {
    return change(jobId, () => {
      const { replacedTexts = {} } = store.head(jobId)
      const kept = [...new Set([text, ...(replacedTexts[cardId] ?? [])])]
      store.updateJob(jobId, { replacedTexts: { ...replacedTexts, [cardId]: kept } })
    })
  }

  function repairAssets(projectId: string): AssetRepairResult {
    const jobs = store.heads(projectId)
    if (jobs.some(({ status }) => status === 'running')) throw new Error('拆解正在运行，请完成或停止任务后刷新图鉴')
    const repairs = jobs
      .filter(({ status, dryRun }) => status === 'completed' && !dryRun)
      .map((job) => writer.repairCards(job, store.cards(job.id)))
    return {
      ids: byTopic((topic) => repairs.flatMap(({ ids }) => ids[topic])),
      skipped: repairs.reduce((sum, { skipped }) => sum + skipped, 0),
    }
  }

  return {
    create,
    control,
    saveRegistry,
    keepText,
    repairAssets,
    get: store.get,
    head: store.head,
    cards: store.cards,
    chapters: store.chapters,
    list: (projectId: string) => store.heads(projectId).map(store.summary),
    records: (jobId: string) => listRecords(store, jobId),
    registry: (jobId: string) => registryOf(store, jobId),
    coverage: (jobId: string) => coverage(store, jobId),
    reviewIssues: (jobId: string) => reviewIssues(store, jobId),
    readyUnits(jobId: string, limit = 20) {
      const { phase } = store.head(jobId)
      return phase === 'review' || phase === 'finalize' ? [] : readyUnits(store, jobId, phase, limit)
    },
    openPackage(jobId: string, unitIds: string[]) {
      const attemptId = tx(() => openPackage(store, jobId, unitIds))
      return { job: store.get(jobId), attemptId }
    },
    submit: (input: SubmissionInput) => tx(() => submit(store, input)),
    finishPackage: (jobId: string, attemptId: string, failure?: PackageFailure) =>
      tx(() => finishPackage(store, jobId, attemptId, failure)),
    recover: (jobId: string) => change(jobId, () => recover(store, jobId)),
    /** In one step, so that a stop cannot fall in between and be undone. */
    recoverAndResume: (jobId: string) =>
      change(jobId, () => {
        const wasStopped = store.head(jobId).status === 'stopped'
        recover(store, jobId)
        if (!wasStopped) store.updateJob(jobId, { status: 'running' })
      }),
    /** Another model may answer on the job's lines by now, and refuse what the former one took. */
    followModels(jobId: string, present: readonly DecompositionModel[]): void {
      const { reading, integration } = store.head(jobId).models
      const asNow = ({ thinkingLevel, ...model }: DecompositionModel) => ({
        ...(present.find(({ modelId }) => modelId === model.modelId) ?? model),
        thinkingLevel,
      })
      store.updateJob(jobId, { models: { reading: asNow(reading), integration: asNow(integration) } })
    },
    beginUnit(jobId: string, unitId: string): void {
      const unit = store.findUnit(jobId, unitId)
      if (unit) store.writeUnit(jobId, unit, { startedAt: nowIso(), finishedAt: undefined })
    },
    recordUsage(jobId: string, added: JobUsage): void {
      const { usage = {} } = store.head(jobId)
      for (const counter of USAGE_COUNTERS) usage[counter] = (usage[counter] ?? 0) + (added[counter] ?? 0)
      store.updateJob(jobId, { usage })
    },
    deleteJob(jobId: string): void {
      store.deleteJobs([jobId])
      writer.forgetJob(jobId)
    },
    deleteProject: (projectId: string) => store.deleteJobs(store.heads(projectId).map(({ id }) => id)),
  }
}
