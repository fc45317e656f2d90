import { whileAwaited } from '@renderer/ai/awaited'
import { isAiCanceled, requestAi } from '@renderer/ai/client'
import { auditMaterial } from '@renderer/ai/context/audit-material'
import { loadEnabledProjectSkillsContext } from '@renderer/ai/context/project-skills'
import { choose, useConfirm } from '@renderer/design/confirm'
import { hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { accountDepartures, payerChanges } from '@renderer/store/account-resets'
import { createKeptList } from '@renderer/store/kept-list'
import { inItsWork } from '@renderer/store/other-work'
import { useProject } from '@renderer/store/use-project'
import { TASK_STOPPED } from '@shared/ai/task-stopped'
import { buildAuditReportDocument } from '@shared/knowledge/audit-report'
import {
  BACKFILL_RUNNING,
  type StateBackfillProgress,
  type StoryStateContext,
  stateBackfillTaskId,
} from '@shared/story-state/types'
import { asText, errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, type Ref, shallowReactive } from 'vue'

const AUDIT_FAILED = '一致性审计失败'
const BACKFILL_FAILED = '状态补录失败'
const CUT_REPORT_NOTE = '\n\n> 报告在此处中断，其后的内容没有写完。'
const MIN_BACKFILL_CHARACTERS = 50

/** The back-fills that came to no end, by their projects. What they have read is paid for. */
const unfinishedBackfills = createKeptList('plotvane:unfinished-backfills', ({ id, chapterId }) => ({
  id: asText(id),
  chapterId: asText(chapterId),
}))

// By project, and outside the panel: it is destroyed while its work goes on, and a second start would pay twice.
const audits = shallowReactive(new Map<string, AbortController>())
const backfills = shallowReactive(new Map<string, StateBackfillProgress | undefined>())

/** Without an account every further chapter would be passed over, and the next one would pay for them. */
function stopBackfills(): void {
  if (!hasDesktopBridge()) return
  for (const id of backfills.keys()) platformApi.cancelAiTask(stateBackfillTaskId(id)).catch(() => undefined)
}
accountDepartures.add(stopBackfills)
payerChanges.add(stopBackfills)

export function useStoryAudit() {
  const store = useAppStore()
  const message = useMessage()

  async function runStoryDeepAudit(): Promise<void> {
    const project = store.currentProject
    if (!project) return void message.warning('请先选择一个项目再执行一致性审计。')
    if (audits.has(project.id)) return void message.info('上一次一致性审计还在进行中，请稍候。')
    const material = auditMaterial(store, project.id)
    const chapterCount = material.currentChapterIndex
    const controller = new AbortController()
    audits.set(project.id, controller)
    const told = (text: string) => inItsWork(store, project.id, text)
    const waiting = message.loading('AI 正在对全局状态进行一致性审计，可能需要 1-2 分钟…', { duration: 0 })
    try {
      const context = {
        projectId: project.id,
        projectTitle: project.title,
        projectGenre: project.genre,
        projectKind: project.projectKind,
        ...material,
        projectSkills: await loadEnabledProjectSkillsContext(project, 'draft'),
      }
      const { result } = await requestAi({ task: 'story-deep-audit', context, failureText: AUDIT_FAILED }, controller)
      if (!result.content.trim()) throw new Error('AI 未返回可读的审计报告内容。')
      if (!store.projects.some(({ id }) => id === project.id)) throw new Error('项目已不存在，本次结果未保存')
      const report = result.content + (result.truncated ? CUT_REPORT_NOTE : '')
      store.mergeKnowledgeDocuments([buildAuditReportDocument({ askedIn: 'panel', project, chapterCount, report })])
      if (result.truncated) message.warning(told('审计报告没有写完，已归档写出的部分。'))
      else message.success(told('一致性审计完成，报告已归档。'))
    } catch (error) {
      if (!isAiCanceled(error)) message.error(told(errorMessage(error, AUDIT_FAILED)))
    } finally {
      waiting.destroy()
      audits.delete(project.id)
    }
  }

  return {
    isRunningStoryAudit: computed(() => audits.has(store.selectedProjectId)),
    runStoryDeepAudit,
    stopStoryAudit: () => audits.get(store.selectedProjectId)?.abort(),
  }
}

export function useStateBackfill(storyState: Readonly<Ref<StoryStateContext | undefined>>) {
  const { store, words } = useProject()
  const message = useMessage()
  const confirm = useConfirm()
  const isBackfillingState = computed(() => backfills.has(store.selectedProjectId))
  const backfillProgress = computed(() => backfills.get(store.selectedProjectId))
  const validChapters = computed(() => {
    const counts = store.getChapterWordCounts()
    return store.chapters.filter(({ id }) => (counts.get(id) ?? 0) >= MIN_BACKFILL_CHARACTERS)
  })
  const backfillButtonLabel = computed(() => {
    const progress = backfillProgress.value
    if (progress) return `补录中 ${progress.current}/${progress.total}`
    return isBackfillingState.value ? '补录中...' : `从已有${words.value.unit}补录状态`
  })

  async function backfill(projectId: string, fromChapterId: string): Promise<void> {
    const { counter } = words.value
    backfills.set(projectId, undefined)
    const unsubscribe = platformApi.onBackfillStateProgress((progress) => {
      if (progress.projectId !== projectId) return
      backfills.set(projectId, progress)
      if (progress.chapterId) unfinishedBackfills.keep({ id: projectId, chapterId: progress.chapterId })
    })
    try {
      const answer = await whileAwaited(
        { task: 'state-backfill', context: { projectId } },
        platformApi.backfillProjectState({ settings: store.appSettings, projectId, fromChapterId }),
      )
      if (!answer.success && answer.error === TASK_STOPPED)
        return void message.info('状态补录已停止，已经补录的状态保留。')
      if (!answer.success) throw new Error(answer.error)
      unfinishedBackfills.forget(projectId)
      const { processedChapters, totalChapters, skipped } = answer.result
      const outcome = `状态补录完成：${processedChapters} / ${totalChapters} ${counter}成功，${skipped} ${counter}跳过。`
      message[skipped > 0 ? 'warning' : 'success'](inItsWork(store, projectId, outcome))
    } catch (error) {
      message.error(inItsWork(store, projectId, errorMessage(error, BACKFILL_FAILED)))
    } finally {
      unsubscribe()
      backfills.delete(projectId)
    }
  }

  /** The chapter from which the state has to be read again, and why not from the first. */
  function findRestart(projectId: string) {
    const reached = unfinishedBackfills.list().find(({ id }) => id === projectId)?.chapterId
    const untold = storyState.value?.untoldChapters.map((place) => store.chapters[place - 1]?.id) ?? []
    const chapters = validChapters.value
    const stopped = chapters.findIndex(({ id }) => id === reached)
    const changed = chapters.findIndex(({ id }) => untold.includes(id))
    const isStopped = stopped > 0 && (changed < 0 || stopped <= changed)
    const done = isStopped ? stopped : changed
    const chapter = done > 0 ? chapters[done] : undefined
    if (!chapter) return undefined
    const { unit } = words.value
    const reason = isStopped
      ? `上次补录在《${chapter.title}》停下，之前的 ${done} 个${unit}已经补录。`
      : `《${chapter.title}》现在的正文还没有补录，之前的 ${done} 个${unit}不用再读。`
    return { chapterId: chapter.id, reason, left: chapters.length - done }
  }

  async function runStateBackfill(): Promise<void> {
    const projectId = store.currentProject?.id
    const { unit, counter } = words.value
    const count = validChapters.value.length
    if (!projectId) return void message.warning('请先选择一个项目再执行状态补录。')
    if (backfills.has(projectId)) return void message.info(BACKFILL_RUNNING)
    if (count === 0) return void message.warning('当前项目还没有正文可以补录状态。')
    const restart = findRestart(projectId)
    const answer = restart
      ? await choose(confirm, {
          title: '继续补录状态库',
          content: `${restart.reason}继续约需 ${restart.left} 次 AI 调用，从头再来约需 ${count} 次。`,
          positiveText: '继续补录',
          negativeText: '从头补录',
        })
      : await confirm({
          title: `从已有${unit}补录状态库`,
          content: `将对 ${count} 个已有${unit}逐${counter}调用 AI 提取状态变更并写入状态库。这会消耗较多 token（约 ${count} 次 AI 调用）。确认继续？`,
          positiveText: '开始补录',
        })
    if (!answer || backfills.has(projectId)) return
    await backfill(projectId, answer === 'positive' && restart ? restart.chapterId : '')
  }

  return {
    isBackfillingState,
    backfillProgress,
    backfillButtonLabel,
    validChapterCount: computed(() => validChapters.value.length),
    runStateBackfill,
    stopStateBackfill: () => platformApi.cancelAiTask(stateBackfillTaskId(store.selectedProjectId)),
  }
}
