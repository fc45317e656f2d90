import { whileAwaited } from '@renderer/ai/awaited'
import { isAiCanceled, requestAi } from '@renderer/ai/client'
import { auditMaterial } from '@renderer/ai/context/audit-material'
import { loadEnabledProjectSkillsContext } from '@renderer/ai/context/project-skills'
import { choose, useConfirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { messagesOf } from '@renderer/store/other-work'
import { useProject } from '@renderer/store/use-project'
import { TASK_STOPPED } from '@shared/ai/task-stopped'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { asidesOf } from '@shared/episodes/asides'
import { buildAuditReportDocument } from '@shared/knowledge/audit-report'
import { BACKFILL_RUNNING } from '@shared/story-state/types'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, shallowReactive, watch } from 'vue'
import { runningBackfills, stopBackfill, takeBackfill, whileBackfilling } from './running-backfills'
import type { useStoryState } from './use-story-state'

const AUDIT_FAILED = '一致性审计失败'
const BACKFILL_FAILED = '状态补录失败'
const CUT_REPORT_NOTE = '\n\n> 报告在此处中断，其后的内容没有写完。'
const MIN_BACKFILL_CHARACTERS = 50

// By project, and outside the panel: it is destroyed while its work goes on, and a second start would pay twice.
const audits = shallowReactive(new Map<string, AbortController>())

export function useStoryAudit() {
  const store = useAppStore()
  const message = useMessage()

  async function runStoryDeepAudit(): Promise<void> {
    const project = store.currentProject
    if (!project) return void message.warning('请先选择一个项目再执行一致性审计。')
    if (audits.has(project.id)) return void message.info('上一次一致性审计还在进行中，请稍候。')
    const controller = new AbortController()
    audits.set(project.id, controller)
    const closing = messagesOf(store, project.id, message)
    const waiting = message.loading('AI 正在对全局状态进行一致性审计，可能需要 1-2 分钟…', { duration: 0 })
    try {
      const material = await auditMaterial(store, project.id)
      const chapterCount = material.currentChapterIndex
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
      if (result.truncated) closing.warning('审计报告没有写完，已归档写出的部分。')
      else closing.success('一致性审计完成，报告已归档。')
    } catch (error) {
      if (!isAiCanceled(error)) closing.error(errorMessage(error, AUDIT_FAILED))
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

export function useStateBackfill({
  storyState,
  loadStoryState,
}: Pick<ReturnType<typeof useStoryState>, 'storyState' | 'loadStoryState'>) {
  const { store, words } = useProject()
  const message = useMessage()
  const confirm = useConfirm()
  const isBackfillingState = computed(() => runningBackfills.has(store.selectedProjectId))
  const backfillProgress = computed(() => runningBackfills.get(store.selectedProjectId))
  const chapters = computed(() => chaptersOfBook(store.chapters))
  const chaptersFrom = (leastCharacters: number) => {
    const counts = store.getChapterWordCounts()
    return chapters.value.filter(({ id }) => (counts.get(id) ?? 0) >= leastCharacters)
  }
  const validChapters = computed(() => chaptersFrom(MIN_BACKFILL_CHARACTERS))
  const materialText = computed(() => {
    const written = chaptersFrom(1).length
    const short = written - validChapters.value.length
    const left = short > 0 ? `，${short} 个不足 ${MIN_BACKFILL_CHARACTERS} 字，不补录` : ''
    return `共 ${chapters.value.length} 个${words.value.unit}，${written} 个有正文${left}`
  })
  /** 《夜渡》等 3 个章节现在的正文还没有补录 */
  function tellDue([first, ...others]: readonly { title: string }[] = []): string {
    const more = others.length > 0 ? `等 ${others.length + 1} 个${words.value.unit}` : ''
    return first ? `《${first.title}》${more}现在的正文还没有补录` : ''
  }
  const outdatedText = computed(() =>
    tellDue(storyState.value?.untoldChapters.flatMap(({ place }) => store.chapters[place - 1] ?? [])),
  )
  const backfillButtonLabel = computed(() => {
    const progress = backfillProgress.value
    if (progress?.total) return `补录中 ${progress.current}/${progress.total}`
    return isBackfillingState.value ? '补录中...' : `从已有${words.value.unit}补录状态`
  })

  watch(storyState, (state) => state && takeBackfill(store.selectedProjectId, state.backfill))

  async function backfill(projectId: string, isAnew: boolean): Promise<void> {
    const { counter } = words.value
    const closing = messagesOf(store, projectId, message)
    const request = { settings: store.appSettings, projectId, isAnew }
    try {
      const answer = await whileBackfilling(projectId, () =>
        whileAwaited({ task: 'state-backfill', context: { projectId } }, platformApi.backfillProjectState(request)),
      )
      if (!answer.success && answer.error === TASK_STOPPED)
        return void closing.info('状态补录已停止，已经补录的状态保留。')
      if (!answer.success) throw new Error(answer.error)
      const { processedChapters, totalChapters, skipped, reason } = answer.result
      const outcome = `状态补录完成：${processedChapters} / ${totalChapters} ${counter}成功，${skipped} ${counter}跳过。${reason ?? ''}`
      closing[skipped > 0 ? 'warning' : 'success'](outcome)
    } catch (error) {
      closing.error(errorMessage(error, BACKFILL_FAILED))
    }
  }

  /** Whether all are to be read, also those that the state knows; nothing when the author steps back. */
  async function askHowMany(): Promise<{ isAnew: boolean } | undefined> {
    const { unit, counter } = words.value
    const { isNotice } = asidesOf(store.currentWorkspace)
    const readable = validChapters.value.filter((chapter) => !isNotice(chapter))
    const count = readable.length
    const untold = new Set(storyState.value?.untoldChapters.map(({ place }) => store.chapters[place - 1]?.id))
    const due = readable.filter(({ id }) => untold.has(id))
    // Notices need no model, nor does what emptied chapters have told, which is taken back.
    if (untold.size > 0 && due.length === 0) return { isAnew: false }
    if (due.length > 0 && due.length < count) {
      const answer = await choose(confirm, {
        title: '继续补录状态库',
        content: `${tellDue(due)}，其余的不用再读。继续要付约 ${due.length} 次 AI 调用的费用，从头再来约 ${count} 次。`,
        positiveText: '继续补录',
        negativeText: '从头补录',
      })
      return answer ? { isAnew: answer !== 'positive' } : undefined
    }
    const isAnew = due.length === 0 && storyState.value !== undefined
    const again = isAnew ? '现在的正文都已经补录，再来一遍会再次计费。' : ''
    const isAgreed = await confirm({
      title: `从已有${unit}补录状态库`,
      content: `${again}将对 ${count} 个已有${unit}逐${counter}调用 AI 提取状态变更并写入状态库。这会消耗较多 token（约 ${count} 次 AI 调用）。确认继续？`,
      positiveText: '开始补录',
    })
    return isAgreed ? { isAnew } : undefined
  }

  async function runStateBackfill(): Promise<void> {
    const projectId = store.currentProject?.id
    if (!projectId) return void message.warning('请先选择一个项目再执行状态补录。')
    if (runningBackfills.has(projectId)) return void message.info(BACKFILL_RUNNING)
    if (validChapters.value.length === 0) return void message.warning('当前项目还没有正文可以补录状态。')
    // A teammate's text may have come since the panel was opened.
    await loadStoryState()
    const wanted = await askHowMany()
    if (wanted && !runningBackfills.has(projectId)) await backfill(projectId, wanted.isAnew)
  }

  return {
    isBackfillingState,
    backfillProgress,
    backfillButtonLabel,
    materialText,
    outdatedText,
    runStateBackfill,
    stopStateBackfill: () => stopBackfill(store.selectedProjectId),
  }
}
