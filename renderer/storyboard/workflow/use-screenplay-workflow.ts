import { type AskToContinue, openKeptRun } from '@renderer/ai/kept-run'
import { trackAi } from '@renderer/ai/tracked'
import { useOutcome } from '@renderer/ai/use-outcome'
import { useAppStore } from '@renderer/store'
import { EPISODE_GONE, findEpisode, readEpisode } from '@renderer/store/chapters/episode-text'
import { isInStudio, messagesOf } from '@renderer/store/other-work'
import { withTextMarks } from '@shared/ai/text-marks'
import { abortable, deferred } from '@shared/async/waits'
import { isOfText, sourceMarkOf } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument, ChapterRecord } from '@shared/chapters/types'
import type { ProjectRecord } from '@shared/projects/types'
import { formatScreenplayResult } from '@shared/review/screenplay-text'
import type { SplitSkill } from '@shared/storyboard/split-target'
import { uniqueId } from '@shared/values'
import { useMessage } from 'naive-ui'
import { runScriptSplit } from '../split/run'
import { runScreenplayWorkflow, type WorkflowReports } from './run'
import { STATUS_LOOKS } from './stage-looks'
import type { WorkflowMode, WorkflowStage } from './stages'
import { useScreenplayWorkflow, WORKFLOW_TASK_KEY } from './view'

const STAGE_NOTICE_MS = 1800

interface WorkflowOrder {
  mode: WorkflowMode
  project: ProjectRecord
  chapterId: string
  skill: SplitSkill
  modelKey: string
  userPrompt: string
  orderedDocuments: readonly ChapterParallelDocument[]
  askToContinue?: AskToContinue
}

const GATE_NOTICE = '剧本全流程在等你决定是否进入精细分镜：请到分集正文，点底部状态栏的“剧本流程”'

const gateMessage = (reports: WorkflowReports) =>
  [
    '【剧本全流程 · 人工 Gate】',
    `剧本医生报告：\n${formatScreenplayResult(reports['script-doctor'])}`,
    `台词专家报告：\n${formatScreenplayResult(reports['dialogue-diagnostic'])}`,
    '请在 Gate 中确认是否进入精细分镜。',
  ].join('\n\n')

export function useScreenplayWorkflowEntry() {
  const store = useAppStore()
  const view = useScreenplayWorkflow()
  const message = useMessage()
  const tell = useOutcome()

  async function waitForHumanGate(
    projectId: string,
    reports: WorkflowReports,
    draftText: string,
    signal: AbortSignal,
  ): Promise<boolean> {
    store.pushAssistantMessage(gateMessage(reports), { projectId })
    const sessionId = store.getGlobalAssistantSession(projectId)?.id
    const { promise, resolve } = deferred<boolean>()
    view.gate = { answer: resolve, draftText, sessionId }
    view.isShown = projectId === store.selectedProjectId
    if (!isInStudio(store, projectId)) messagesOf(store, projectId, message).warning(GATE_NOTICE)
    try {
      return await abortable(promise, signal)
    } finally {
      view.gate = undefined
      view.isShown = false
    }
  }

  /** A text that the author has changed meanwhile counts more than the skill's draft. */
  async function splitFine(order: WorkflowOrder, sourceText: string, draftText?: string, signal?: AbortSignal) {
    const { project, chapterId, skill, modelKey, userPrompt, orderedDocuments, askToContinue } = order
    const latest = (await readEpisode(store, { projectId: project.id, chapterId })).sourceText
    const isEdited = latest !== '' && !isOfText(sourceMarkOf(sourceText), latest)
    let failure: unknown = new Error('精细分镜没有生成有效平行文档')
    const document = await runScriptSplit({ id: chapterId }, skill, modelKey, {
      project,
      userPrompt,
      orderedDocuments,
      signal,
      sourceTextOverride: isEdited ? undefined : draftText,
      askToContinue,
      onError: (error) => (failure = error),
    })
    if (!document) throw failure
  }

  async function start(order: WorkflowOrder): Promise<void> {
    const { mode, project, chapterId, modelKey, userPrompt } = order
    const episode = { projectId: project.id, chapterId }
    if (!findEpisode(store, episode)) throw new Error(`${EPISODE_GONE}，无法运行剧本全流程。`)
    await store.assertNoCanonicalChapterConflict(chapterId, project.id)
    const { title: chapterTitle, sourceText } = await readEpisode(store, episode)
    if (!sourceText) return void message.warning('当前分集正文为空，无法运行剧本全流程。')

    const orderOf = (text: string) => [mode, text, userPrompt]
    const kept = openKeptRun(
      `workflow:${project.id}:${chapterId}`,
      orderOf(sourceMarkOf(sourceText)),
      orderOf(sourceText),
    )
    /** Holds for the storyboard, too, which keeps its own parts. */
    let answer: boolean | undefined = true
    const ask = order.askToContinue
    if (!(await kept.begin(ask && (async (results) => (answer = await ask(results)))))) return

    const workflowRunId = uniqueId('workflow')
    const closing = messagesOf(store, project.id, message)
    function showStages(stages: readonly WorkflowStage[], changed?: WorkflowStage): void {
      view.workflow = { workflowRunId, projectId: project.id, chapterTitle, stages }
      const completed = stages.filter(({ status }) => status === 'completed').length
      store.updateAiTaskProgress(WORKFLOW_TASK_KEY, { completed, total: stages.length })
      if (!changed) return
      const state = STATUS_LOOKS[changed.status].label
      store.updateAiTaskDescription(WORKFLOW_TASK_KEY, `《${chapterTitle}》${changed.label}：${state}`)
      if (changed.status === 'running') closing.info(`剧本流程 · ${changed.label}`, { duration: STAGE_NOTICE_MS })
    }
    const task = {
      key: WORKFLOW_TASK_KEY,
      kind: 'screenplay-workflow',
      label: '剧本全流程',
      description: `《${chapterTitle}》`,
      panel: 'chapters',
      projectId: project.id,
      timeoutMs: 0,
    }

    message.loading('正在启动剧本全流程…', { duration: STAGE_NOTICE_MS })
    const isComplete = await trackAi(task, ({ signal }) =>
      runScreenplayWorkflow({
        ...episode,
        projectTitle: project.title,
        projectGenre: project.genre,
        workflowRunId,
        mode,
        chapterTitle,
        sourceText,
        userPrompt,
        settings: { model: modelKey, modelSelectionMode: 'manual' },
        signal,
        kept,
        onStages: showStages,
        keepDraft: (draftText) =>
          store.pushAssistantMessage(`【剧本全流程 · 候选剧本】\n\n${withTextMarks(draftText)}`, {
            projectId: project.id,
          }),
        waitForHumanGate: (reports, draftText) => waitForHumanGate(project.id, reports, draftText, signal),
        runFineStoryboard: (draftText) =>
          splitFine({ ...order, askToContinue: async () => answer }, sourceText, draftText, signal),
      }),
    )
    if (!isComplete) return
    kept.forget()
    closing.success('剧本全流程完成：精细分镜稿已列在本集下方。')
  }

  /** Tells the outcome itself. */
  async function handleScreenplayWorkflowConfirm(
    mode: WorkflowMode,
    { id: chapterId }: Pick<ChapterRecord, 'id'>,
    skill: SplitSkill,
    modelKey: string,
    userPrompt = '',
    askToContinue?: AskToContinue,
  ): Promise<void> {
    const { currentProject: project, chapterParallelDocuments: orderedDocuments } = store
    if (!project) return
    const order = { mode, project, chapterId, skill, modelKey, userPrompt, orderedDocuments, askToContinue }
    await tell(start(order), '剧本全流程执行失败')
  }

  return { handleScreenplayWorkflowConfirm }
}
