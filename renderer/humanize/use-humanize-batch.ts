import { runSeries, type Series } from '@renderer/ai/series'
import { findUnrenewed, noteRenewed, noteUnrenewed } from '@renderer/ai/unrenewed'
import { useAppStore } from '@renderer/store'
import { findOutdated } from '@renderer/store/outdated'
import { doubtAboutRewriting, UNCHANGED } from '@shared/ai/doubtful-text'
import { LINE_DOWN } from '@shared/ai/line-pause'
import { createGate } from '@shared/async/gate'
import { chapterKey } from '@shared/chapters/chapter-key'
import { isOfText, sourceMarkOf } from '@shared/chapters/source-mark'
import type { ChapterRecord } from '@shared/chapters/types'
import { exceedsHumanizeLimit, MAX_HUMANIZE_CHARACTERS } from '@shared/humanize/request'
import type { ProjectRecord } from '@shared/projects/types'
import { fingerprintOf, isSameText } from '@shared/text/digest'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { unitWordsOf } from '@shared/text/unit-words'
import { errorMessage } from '@shared/values'
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import { type HumanizeBatchConfig, laneCountOf, resolveHumanizeBatchTargets } from './batch-targets'
import { logHumanizedText, type Outcome, refused, rewriteInCloud, storeHumanizedText } from './rewrite'

const TASK_KEY = 'chapter-humanize-batch'

interface Target {
  chapterId: string
  title: string
}

export const unrenewedId = (projectId: string, chapterId: string) => `humanized:${chapterKey(projectId, chapterId)}`

const KEPT_VERSION = '去 AI 版在处理期间被修改过，已保留修改后的文本'

/** An export and the canvas would show the old words in place of the new ones. */
const SOURCE_CHANGED = '正文在处理期间有改动，没有写入这份去 AI 版'

const freshProgress = (total: number) => ({ total, completed: 0, succeeded: 0, failed: 0, skipped: 0, stopped: false })

/** Rewrites whole chapters in the background, and stores each result as soon as it is there. */
export const useChapterHumanizeBatch = defineStore('chapter-humanize-batch', () => {
  const store = useAppStore()
  const saves = createGate(1)
  const configVisible = ref(false)
  const isRunning = ref(false)
  const run = computed(() => store.runningAiTasks.find(({ key }) => key === TASK_KEY))
  const hasRun = ref(false)
  const batchProjectId = ref('')
  const counter = ref('集')
  const active = ref<Target[]>([])
  const failures = ref<(Target & { reason: string })[]>([])
  const progress = ref(freshProgress(0))

  /** The de-AI texts that the batch began with. Whoever has corrected one since does not want it written anew. */
  let versions = new Map<string, string>()
  const isVersionChanged = ({ id, humanizedContent }: ChapterRecord) =>
    !isSameText(humanizedContent, versions.get(id) ?? '')

  const statusText = computed(() => {
    if (!hasRun.value) return ''
    const { total, completed, succeeded, failed, skipped, stopped } = progress.value
    const atWork = run.value?.description?.startsWith(LINE_DOWN) ? `${LINE_DOWN}，已处理` : '正在处理'
    const state = isRunning.value ? atWork : stopped ? '已停止于' : '批量去 AI 已完成'
    return `${state} ${completed}/${total} ${counter.value}（成功 ${succeeded}，失败 ${failed}，跳过 ${skipped}）`
  })

  /** Also what an earlier batch has failed to make anew. */
  async function findOutdatedVersions(): Promise<readonly string[]> {
    const projectId = store.selectedProjectId
    const { humanized } = await findOutdated(store)
    const isUnrenewed = findUnrenewed()
    const unrenewed = store.chapters.filter(({ id, humanizedContent }) =>
      isUnrenewed(unrenewedId(projectId, id), fingerprintOf(humanizedContent)),
    )
    return [...humanized, ...unrenewed.map(({ id }) => id)]
  }

  /** Answers why nothing is better than before, if so. Such a version is stored, too: the next batch would pay for it again. */
  async function saveChapterResult(
    projectId: string,
    chapterId: string,
    source: string,
    text: string,
  ): Promise<string | undefined> {
    store.flushEditorContent()
    const chapter = await store.readChapterWithBody(chapterId, projectId)
    if (!chapter) throw new Error('对应章节已不存在，未写入结果')
    if (isVersionChanged(chapter)) throw new Error(KEPT_VERSION)
    if (!isOfText(sourceMarkOf(source), getPlainTextFromEditorContent(chapter.content))) throw new Error(SOURCE_CHANGED)
    const doubt = doubtAboutRewriting(text, source)
    if (doubt && doubt !== UNCHANGED) throw new Error(`${doubt}，没有写入去 AI 版`)
    const error = await storeHumanizedText(store, { projectId, chapterId }, text)
    if (error) throw new Error(`本地自动保存失败：${error}`)
    return doubt
  }

  /** Answers why there was nothing to do, if so. */
  async function rewriteChapter(
    { id: projectId, projectKind }: ProjectRecord,
    chapterId: string,
  ): Promise<string | undefined> {
    // The lanes hold more bodies than the store does, so each works on its own copy.
    const chapter = await store.readChapterWithBody(chapterId, projectId).catch(() => {
      throw new Error('正文读取失败')
    })
    if (!chapter) throw new Error('对应章节已不存在')
    if (isVersionChanged(chapter)) throw new Error(KEPT_VERSION)
    const source = getPlainTextFromEditorContent(chapter.content)
    if (!source) return '正文为空，已跳过'
    if (exceedsHumanizeLimit(source)) {
      throw new Error(`正文超过 ${MAX_HUMANIZE_CHARACTERS} 字单次上限，未截断也未调用接口`)
    }
    const text = await rewriteInCloud(source, { projectId, projectKind, chapterId }, '云端去 AI 接口未返回可用结果')
    return saves
      .run(() => saveChapterResult(projectId, chapterId, source, text))
      .catch((error) => {
        logHumanizedText(store, projectId, chapterId, text)
        throw new Error(`${errorMessage(error)}。AI 写的在“AI 调用记录”里`)
      })
  }

  function count(outcome: 'succeeded' | 'failed' | 'skipped', target: Target, reason = ''): void {
    progress.value[outcome]++
    progress.value.completed++
    if (reason) failures.value.push({ ...target, reason })
  }

  async function runTarget(project: ProjectRecord, target: Target, { order }: Series): Promise<void> {
    active.value.push(target)
    try {
      const idle = await order(() => rewriteChapter(project, target.chapterId))
      noteRenewed(unrenewedId(project.id, target.chapterId))
      count(idle ? 'skipped' : 'succeeded', target, idle)
    } finally {
      active.value = active.value.filter(({ chapterId }) => chapterId !== target.chapterId)
    }
  }

  async function runTargets(project: ProjectRecord, targets: Target[], lanes: number, series: Series): Promise<void> {
    store.flushEditorContent()
    await store.flushChapterMutations()
    // Results that cannot be stored would be paid for nothing.
    if (store.persistenceError) throw new Error(`本地自动保存失败：${store.persistenceError}`)
    const replaced = [...versions].filter(([, version]) => version)
    const marks = replaced.map(([id, version]) => [unrenewedId(project.id, id), fingerprintOf(version)] as const)
    noteUnrenewed(project.id, marks)
    const noteFailure = (error: unknown, target: Target) => count('failed', target, errorMessage(error, '去 AI 失败'))
    await series.each(targets, lanes, (target) => runTarget(project, target, series), noteFailure)
    progress.value.stopped = series.signal.aborted
  }

  async function start(config: HumanizeBatchConfig): Promise<Outcome> {
    const project = store.currentProject
    if (isRunning.value) return refused('批量去 AI 已在运行')
    if (!project) return refused('请先打开一个项目')
    const { targets, error } = resolveHumanizeBatchTargets(store.chapters, store.selectedChapterId, config)
    if (targets.length === 0) return refused(error ?? '所选范围没有可处理章节')

    versions = new Map(targets.map(({ id, humanizedContent }) => [id, humanizedContent]))
    const lanes = laneCountOf(config)
    batchProjectId.value = project.id
    counter.value = unitWordsOf(project.projectKind).counter
    progress.value = freshProgress(targets.length)
    failures.value = []
    configVisible.value = false
    isRunning.value = hasRun.value = true
    const task = {
      key: TASK_KEY,
      kind: 'chapter-assistant',
      label: '批量去 AI',
      description: `正在以 ${lanes} 个并发处理 ${targets.length} ${counter.value}，成功结果自动保存`,
      panel: 'chapters',
    }
    const waiting = targets.map(({ id, title }) => ({ chapterId: id, title: title || id }))
    const rewriting = runSeries(task, (series) => runTargets(project, waiting, lanes, series))
    const reason = await rewriting.catch((cause) => errorMessage(cause, '批量去 AI 失败'))
    isRunning.value = false
    if (reason) progress.value.stopped = true
    if (progress.value.stopped || failures.value.length > 0) {
      store.finalizeManualTask(TASK_KEY, 'error', reason || statusText.value)
    }
    return reason ? refused(reason) : { ok: true }
  }

  function dismissStatus(): void {
    if (isRunning.value) return
    hasRun.value = false
    failures.value = []
  }

  return {
    configVisible,
    isRunning,
    isStopping: computed(() => run.value?.cancelRequested === true),
    hasRun,
    batchProjectId,
    activeChapterTitles: computed(() => active.value.map(({ title }) => title)),
    failures,
    progress,
    statusText,
    findOutdated: findOutdatedVersions,
    start,
    /** What is on its way to the cloud is still stored. */
    stop: () => store.cancelAiTask(TASK_KEY),
    dismissStatus,
  }
})
