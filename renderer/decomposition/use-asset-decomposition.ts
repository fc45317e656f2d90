// The jobs of one project, and the one of them that is shown and driven. It is driven on while its author works elsewhere.
import { saveFirst } from '@renderer/archives/save-first'
import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { inItsWork } from '@renderer/store/other-work'
import type {
  AssetCard,
  AssetRegistry,
  DecompositionJob,
  DecompositionJobSummary,
  JobControl,
  JobInput,
  ReviewIssue,
} from '@shared/decomposition/types'
import { collectWrittenAssetIds, selectedAssetTopics, skippedChapterIds, unitsOf } from '@shared/decomposition/units'
import { buildAssetExtractionRecord } from '@shared/extraction/state'
import { errorMessage } from '@shared/values'
import { defineStore } from 'pinia'
import { shallowReactive } from 'vue'
import { sendDecomposition as send } from './client'
import { driveDecomposition } from './drive'
import { forgetNameList, keepNameList, withKeptEdits } from './kept-name-lists'
import { decompositionProgress, phaseLabel, restText } from './labels'
import type { CardOffer } from './offered-texts'
import { decompositionTaskKey } from './task-key'

const POLL_MS = 2000
const STALLED = '任务暂未完成，已保存成果保留。请查看失败或冲突项后继续未完成项。'

interface State {
  jobs: DecompositionJobSummary[]
  job?: DecompositionJob
  registry?: AssetRegistry
  cards: AssetCard[]
  issues: ReviewIssue[]
  /** An operation or a drive is under way. */
  running: boolean
  /** The author sees it, and need not be told how it ends. */
  isShown: boolean
  error: string
  recovery: string
}

export type AssetDecomposition = ReturnType<typeof createAssetDecomposition>

function createAssetDecomposition(projectId: string) {
  const store = useAppStore()
  const taskKey = decompositionTaskKey(projectId)
  const state = shallowReactive<State>({
    jobs: [],
    cards: [],
    issues: [],
    running: false,
    isShown: false,
    error: '',
    recovery: '',
  })
  /** The shown job's name list without the author's edits. */
  let savedRegistry: AssetRegistry | undefined
  let stop = new AbortController()

  // Cards fill what is blank in the database, and the page's copy of a written asset is replaced afterwards.
  const saveEdits = () => saveFirst(store, '项目保存失败，已停止写入图鉴')
  const tell = (error: unknown) => void (state.error = errorMessage(error, '资产拆解操作失败'))

  function updateJob(job: DecompositionJob): void {
    if (job.id !== state.job?.id || job.updatedAt < state.job.updatedAt) return
    state.job = job
    const { saved, total } = decompositionProgress(job)
    store.updateAiTaskProgress(taskKey, { completed: saved, total })
    store.updateAiTaskDescription(taskKey, job.lastError || phaseLabel(job))
  }

  function show(job?: DecompositionJob): void {
    Object.assign(state, { job, registry: undefined, cards: [], issues: [], error: '' })
  }

  async function loadJobs(): Promise<void> {
    state.jobs = await send({ operation: 'list', projectId })
  }

  async function refresh(jobId: string): Promise<void> {
    const job = await send({ operation: 'get', jobId })
    const saved = await send({ operation: 'registry', jobId })
    const cards = await send({ operation: 'cards', jobId })
    const issues = await send({ operation: 'issues', jobId })
    if (state.job?.id === jobId) {
      savedRegistry = saved
      Object.assign(state, { registry: withKeptEdits(jobId, saved), cards, issues })
    }
    updateJob(job)
    await loadJobs()
  }

  async function control(jobId: string, command: JobControl): Promise<void> {
    updateJob(await send({ operation: 'control', jobId, ...command }))
  }

  /** A delivery that broke off has written some units, which the host announces only at the job's end. */
  async function takeOverWrittenAssets(): Promise<void> {
    if (state.job?.phase !== 'finalize' || store.hasUnsavedWork || store.persistenceError) return
    await store.refreshProjectAssets(projectId, collectWrittenAssetIds(state.job))
  }

  /** Whoever has begun the job, and however long ago: what it has read is not to be paid for again. */
  async function markChapters(job: DecompositionJob): Promise<void> {
    if (job.dryRun || job.extractionMode === 'gap-fill') return
    const skipped = skippedChapterIds(job)
    const chapters = await send({ operation: 'chapters', jobId: job.id })
    const records = chapters.filter(({ id }) => !skipped.has(id)).map((chapter) => buildAssetExtractionRecord(chapter))
    for (const topic of selectedAssetTopics(job)) store.markAssetExtractionChapters(topic, records, projectId)
  }

  /** `reason`: it was not the author. */
  async function pause(reason = ''): Promise<void> {
    stop.abort()
    if (state.job) await control(state.job.id, { action: 'stop' }).catch(tell)
    if (reason) state.error = reason
  }

  async function drive(jobId: string): Promise<void> {
    const { signal } = stop
    store.registerManualTask({
      key: taskKey,
      kind: 'asset-decomposition',
      label: '资产拆解',
      projectId,
      timeoutMs: 0,
      onCancel: pause,
    })
    // The job waits for a disk that is away, and cannot be read meanwhile.
    const showWaiting = (error: unknown) => state.job && updateJob({ ...state.job, lastError: errorMessage(error) })
    const poll = setInterval(() => send({ operation: 'get', jobId }).then(updateJob, showWaiting), POLL_MS)
    try {
      const onRecovery = (text: string) => void (state.recovery = text)
      const outcome = await driveDecomposition({
        send,
        jobId,
        signal,
        onJob: updateJob,
        onRecovery,
        beforeDelivery: saveEdits,
      })
      if (outcome === 'done') await markChapters(await send({ operation: 'get', jobId }))
      await refresh(jobId)
      if (outcome === 'stalled' && !signal.aborted && state.job?.status !== 'stopped') state.error = STALLED
    } catch (error) {
      tell(error)
      await refresh(jobId).then(takeOverWrittenAssets, () => {})
    } finally {
      clearInterval(poll)
      const ending = state.error ? 'error' : 'done'
      store.finalizeAiTask(taskKey, signal.aborted ? 'canceled' : ending, state.error)
    }
  }

  /** One at a time. A failure is shown, and leaves the author's edits of the registry as they are. */
  async function operate(operation: () => Promise<unknown>): Promise<void> {
    if (state.running) return
    stop = new AbortController()
    Object.assign(state, { running: true, error: '' })
    await operation().catch(tell)
    Object.assign(state, { running: false, recovery: '' })
    const { job, error, isShown } = state
    const hasEnded = job && (error || job.status !== 'stopped')
    const isKept = store.projects.some(({ id }) => id === projectId)
    if (hasEnded && isKept && !isShown) {
      store.notifyAuthor(inItsWork(store, projectId, `资产拆解：${error || restText(job)}`))
    }
  }

  /** Changes the shown job, and drives it on. */
  const proceed = (change: (jobId: string) => Promise<unknown>) =>
    operate(async () => {
      const jobId = state.job?.id
      if (!jobId) return
      await change(jobId)
      await drive(jobId)
    })

  const unsubscribe = getPlatformBridgeOrNull()?.onDecompositionProgress?.(updateJob)

  return {
    state,
    close: () => unsubscribe?.(),
    loadJobs,
    showSetup: () => show(),
    /** Only shows: nothing is paid for before the author says so. */
    loadJob: (jobId: string) =>
      operate(async () => {
        show(await send({ operation: 'get', jobId }))
        await refresh(jobId)
      }),
    start: (input: JobInput) =>
      operate(async () => {
        await saveEdits()
        const job = await send({ operation: 'create', input })
        show(job)
        await control(job.id, { action: 'start' })
        await loadJobs()
        await drive(job.id)
      }),
    pause: () => pause(),
    /** Goes on with all that is unfinished; failed units get new attempts. */
    resume: () =>
      proceed(async (jobId) => {
        for (const { id, status } of unitsOf(await send({ operation: 'get', jobId }))) {
          if (status === 'failed') await control(jobId, { action: 'retry-unit', unitId: id })
        }
      }),
    editRegistry(registry: AssetRegistry): void {
      state.registry = registry
      if (state.job && savedRegistry) keepNameList(projectId, state.job.id, savedRegistry, registry)
    },
    confirmRegistry: () =>
      proceed(async (jobId) => {
        if (state.registry) state.registry = await send({ operation: 'save-registry', jobId, registry: state.registry })
        forgetNameList(jobId)
        await control(jobId, { action: 'set-auto-continue', autoContinue: true })
        await control(jobId, { action: 'advance' })
      }),
    retryUnit: (unitId: string) => proceed((jobId) => control(jobId, { action: 'retry-unit', unitId })),
    skipUnit: (unitId: string) => proceed((jobId) => control(jobId, { action: 'skip-unit', unitId })),
    /** In the place of the description that stands there, which the job keeps. */
    takeDescription: ({ card, asset }: CardOffer, description: string) =>
      operate(async () => {
        const jobId = state.job?.id
        if (!jobId || !asset) return
        if (asset.description !== card.description)
          updateJob(await send({ operation: 'keep-text', jobId, cardId: card.id, text: asset.description }))
        const write = {
          characters: store.updateCharacterInProject,
          scenes: store.updateSceneLocationInProject,
          props: store.updatePropItemInProject,
        }[card.topic]
        write(projectId, asset.id, { description })
      }),
    removeJob: (jobId: string) =>
      operate(async () => {
        await send({ operation: 'delete', jobId })
        forgetNameList(jobId)
        if (state.job?.id === jobId) show()
        await loadJobs()
      }),
    /** Answers how many assets were left alone because the author had changed them. */
    async repairAssets(): Promise<number> {
      await saveEdits()
      const { ids, skipped } = await send({ operation: 'repair-assets', projectId })
      await store.refreshProjectAssets(projectId, ids)
      return skipped
    },
  }
}

const useHeldJobs = defineStore('asset-decompositions', () => ({ held: new Map<string, AssetDecomposition>() }))

/** Each panel begins anew, but goes on with a job that is under way. */
export function useAssetDecomposition(projectId: string): AssetDecomposition {
  const { held } = useHeldJobs()
  const earlier = held.get(projectId)
  if (earlier?.state.running) return earlier
  earlier?.close()
  const jobs = createAssetDecomposition(projectId)
  held.set(projectId, jobs)
  return jobs
}
