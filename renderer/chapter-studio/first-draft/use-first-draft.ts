import { CHAPTER_DRAFT_BATCH_TASK_PREFIX, CHAPTER_DRAFT_TASK_KEY } from '@renderer/ai/locks/first-draft'
import { runSeries } from '@renderer/ai/series'
import { trackAi } from '@renderer/ai/tracked'
import { useAppStore } from '@renderer/store'
import type { AiTaskInput } from '@renderer/store/ai-tasks'
import { findEpisode } from '@renderer/store/chapters/episode-text'
import { inItsWork, isInStudio } from '@renderer/store/other-work'
import { nameEpisodes } from '@renderer/storyboard/episode-batch'
import { errorMessage, uniqueId } from '@shared/values'
import { defineStore } from 'pinia'
import { computed, onScopeDispose, ref, shallowReactive, shallowRef } from 'vue'
import { countTaken, createDraftBatch, noteFlaws, runBatch } from './batch'
import { type DraftConfig, keepTypedLength, ownLengthOf } from './config'
import { buildEpisodeRangeQueue } from './episode-queue'
import { describeProgress } from './progress'
import { runDraft } from './run'
import { createDraftRun, type DraftBatch, type DraftRun } from './state'
import type { DraftTarget } from './target'

type DraftTask = Pick<AiTaskInput, 'key' | 'label' | 'description'>

/** The first draft that runs or has just run. A store, so that it outlives the page that shows it. */
export const useChapterFirstDraft = defineStore('first-draft', () => {
  const store = useAppStore()
  const run = shallowRef<DraftRun | null>(null)
  const batch = shallowRef<DraftBatch | null>(null)
  const isBusy = ref(false)
  const minimized = ref(false)
  const projectId = ref('')
  const outcome = computed(() => (batch.value ?? run.value)?.outcome)
  /** One may be read in another work. */
  const told = (text: string) => inItsWork(store, projectId.value, text)
  const elapsedSeconds = ref(0)
  let taskKey = ''
  let stopReason = ''
  let lastStart: Parameters<typeof start> | undefined
  let clock: ReturnType<typeof setInterval> | undefined
  onScopeDispose(() => clearInterval(clock))

  function begin(task: DraftTask, projectId: string) {
    taskKey = task.key
    elapsedSeconds.value = 0
    clock = setInterval(() => elapsedSeconds.value++, 1000)
    stopReason = ''
    const onCancel = (reason = '') => void (stopReason = reason)
    return { ...task, projectId, kind: 'chapter-draft', panel: 'chapters', timeoutMs: 0, onCancel }
  }

  /** A second attempt goes on from what the failed one has paid for. */
  function beginRun(target: DraftTarget, config: DraftConfig): DraftRun {
    const before = run.value?.outcome === 'failed' && run.value.chapterId === target.chapterId ? run.value : undefined
    const begun = shallowReactive(createDraftRun(target, config, before))
    run.value = begun
    return begun
  }

  function startSingle(target: DraftTarget, config: DraftConfig): Promise<void> {
    const title = store.projectWorkspaces[target.projectId]?.chapters.find(({ id }) => id === target.chapterId)?.title
    const task = {
      key: CHAPTER_DRAFT_TASK_KEY,
      label: target.isShortDrama ? 'AI 生成单集剧本' : 'AI 生成初稿',
      description: `正在生成《${title}》`,
    }
    return trackAi(begin(task, target.projectId), async ({ signal }) => {
      batch.value = null
      const begun = beginRun(target, config)
      await runDraft(store, begun, config, signal).catch((error) => {
        if (begun.outcome !== 'stopped') throw error
        begun.executionLabel = stopReason
      })
    })
  }

  function withOwnLength(projectId: string, chapterId: string, config: DraftConfig): DraftConfig {
    const project = store.projects.find(({ id }) => id === projectId)
    const chapter = findEpisode(store, { projectId, chapterId })
    return project && chapter ? { ...config, targetWordCount: ownLengthOf(project, chapter) } : config
  }

  async function startBatch(target: DraftTarget, config: DraftConfig): Promise<void> {
    const { projectId } = target
    const { queue, unplanned } = buildEpisodeRangeQueue(store, projectId, config)
    lastStart = [target, { ...config, episodeIds: [...queue, ...unplanned].map(({ id }) => id) }]
    if (!config.hasOwnLengths) for (const { id } of queue) keepTypedLength(store, id, config.targetWordCount)
    const task = {
      key: CHAPTER_DRAFT_BATCH_TASK_PREFIX + uniqueId('batch'),
      label: 'AI 批量生成短剧剧本',
      description: `正在批量生成 ${queue.length} 集短剧剧本`,
    }
    const begun = shallowReactive(createDraftBatch(queue.length, nameEpisodes(store.chapters, unplanned)))
    const tell = (notice = '') => (begun.notice = notice)
    await runSeries({ ...begin(task, projectId), tell }, (series) => {
      batch.value = begun
      run.value = null
      return runBatch(begun, queue, {
        ...series,
        hasText: ({ id }) => store.getChapterWordCount(id, projectId) > 0,
        async draft({ id: chapterId, title }) {
          // Whoever works on another page meanwhile stays there.
          if (isInStudio(store, projectId)) store.selectChapter(chapterId)
          const ofEpisode = config.hasOwnLengths ? withOwnLength(projectId, chapterId, config) : config
          const episode = beginRun({ projectId, chapterId, isShortDrama: true }, ofEpisode)
          try {
            await runDraft(store, episode, ofEpisode, series.signal)
          } finally {
            noteFlaws(begun, title, episode)
          }
        },
      })
    })
  }

  /** Resolves when the work has ended or was stopped, and rejects with the reason of a failure. */
  async function start(target: DraftTarget, config: DraftConfig): Promise<void> {
    if (isBusy.value) return
    isBusy.value = true
    lastStart = [target, config]
    projectId.value = target.projectId
    try {
      const isRange = target.isShortDrama && config.generationMode === 'range'
      store.flushEditorContent()
      await (isRange ? startBatch(target, config) : startSingle(target, config))
    } finally {
      clearInterval(clock)
      isBusy.value = false
    }
  }

  /** A chapter goes on from its memo, which is paid for, and a batch with the episodes that are still blank. */
  async function retry(): Promise<void> {
    if (lastStart) await start(...lastStart)
  }

  /** For an author who has read what seemed to be no manuscript, and wants it. */
  async function takeOffer(): Promise<void> {
    const offered = run.value
    if (isBusy.value || !offered?.offer) return
    isBusy.value = true
    try {
      await offered.offer.accept()
      Object.assign(offered, { offer: null, outcome: 'done', executionLabel: '已写入正文' })
      if (batch.value) countTaken(batch.value)
    } catch (error) {
      offered.executionLabel = errorMessage(error)
    } finally {
      isBusy.value = false
    }
  }

  /** What the author asked of a chapter in an order that has failed or that he has stopped: he need not write it again. */
  function unmetWish(chapterId: string): string {
    const [target, config] = lastStart ?? []
    return target?.chapterId === chapterId ? (config?.userPrompt ?? '') : ''
  }

  function closeModal(): void {
    if (isBusy.value) return
    if (outcome.value === 'done') lastStart = undefined
    run.value = null
    batch.value = null
    minimized.value = false
  }

  return {
    run,
    batch,
    isBusy,
    isStopping: computed(() => store.runningAiTasks.some((run) => run.key === taskKey && run.cancelRequested)),
    minimized,
    elapsedSeconds,
    modalVisible: computed(() => (batch.value ?? run.value) !== null),
    outcome,
    progress: computed(() => {
      const { percent, text } = describeProgress(run.value, batch.value)
      return { percent, text: told(text) }
    }),
    told,
    start,
    retry,
    takeOffer,
    stop: () => store.cancelAiTask(taskKey),
    unmetWish,
    closeModal,
  }
})
