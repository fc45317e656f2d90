import { isAiCanceled, requestAi } from '@renderer/ai/client'
import { auditMaterial } from '@renderer/ai/context/audit-material'
import { trackAi } from '@renderer/ai/tracked'
import { choose, useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { accountResets } from '@renderer/store/account-resets'
import { GLOBAL_ASSISTANT_MODE_OPTIONS, type GlobalAssistantMode } from '@shared/assistant/modes'
import { buildAuditReportDocument } from '@shared/knowledge/audit-report'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, effectScope, ref, shallowReactive } from 'vue'
import { useUnsentMessages } from '../unsent'
import { projectFacts } from './contexts'
import { pastedEpisodes } from './episode-import'
import { generateProposal } from './generate-proposal'
import { IMPORT_OUTLINES } from './quick-actions'
import {
  AI_TASK_KEY,
  AUDIT_TASK_KEY,
  PROPOSAL_TASK_KEY,
  RUN_KINDS,
  type RunScope,
  runKey,
  settingsForSession,
  taskOf,
} from './runs'
import { resolveSkillCommandActivation } from './skill-commands'
import { runTurn, takePasted } from './turn'

const FAILURE_TEXT = '审计失败'
const CUT_NOTE = '\n\n> 报告达到长度上限，以上内容不完整。'

/** Files a consistency report, shows it as a reply, and asks for the corrections as a proposal. */
async function runAudit(scope: RunScope, prompt: string): Promise<void> {
  const { store, toast, project, at } = scope
  if (store.isAiTaskRunning(runKey(AUDIT_TASK_KEY, at))) return
  const userPrompt = prompt || '请基于当前项目设定与章节状态执行一次一致性审计。'
  try {
    const task = { ...taskOf(AUDIT_TASK_KEY, at, '一致性审计'), isOneOrder: true }
    const { result, chapterCount } = await trackAi(task, async (run) => {
      const material = await auditMaterial(store, project.id, prompt)
      const context = { ...projectFacts(project), ...material, userPrompt }
      const request = { clientKey: task.key, settings: settingsForSession(scope), context, failureText: FAILURE_TEXT }
      const { result } = await requestAi({ task: 'story-deep-audit', ...request }, run)
      return { result, chapterCount: material.currentChapterIndex }
    })
    if (!result.content.trim()) throw new Error('审计结果为空')
    if (!store.projects.some(({ id }) => id === project.id)) throw new Error('项目已不存在，本次结果未保存')
    const report = result.content.trim() + (result.truncated ? CUT_NOTE : '')
    store.mergeKnowledgeDocuments([buildAuditReportDocument({ askedIn: 'assistant', project, chapterCount, report })])
    const reply = { id: store.pushAssistantMessage(report, at), content: report }
    const hasProposal = await generateProposal(scope, prompt || '请根据审计报告生成修正提案。', reply)
    toast.success(hasProposal ? '审计完成，报告已归档并生成修正提案' : '审计完成，报告已归档')
  } catch (error) {
    if (!isAiCanceled(error)) toast.error(errorMessage(error, FAILURE_TEXT))
  }
}

// Page and dock share these, so that a question begun in one is finished in the other.
const activeMode = ref<GlobalAssistantMode>('ingest')
const unsentByProject = shallowReactive(new Map<string, string>())
accountResets.add(() => unsentByProject.clear())
effectScope(true).run(() => useUnsentMessages('给全局助手的消息', () => unsentByProject.values()))

/** The active session of the open project. Any number of components may use it: it owns nothing. */
export function useGlobalAssistant() {
  const store = useAppStore()
  const toast = useMessage()
  const confirm = useConfirm()
  const activeSessionId = computed(() => store.activeGlobalAssistantSession?.id ?? '')
  const at = computed(() => ({ projectId: store.selectedProjectId, sessionId: activeSessionId.value }))
  const isRunning = (kind: (typeof RUN_KINDS)[number]) => computed(() => store.isAiTaskRunning(runKey(kind, at.value)))
  const isSending = isRunning(AI_TASK_KEY)

  const composerValue = computed({
    get: () => unsentByProject.get(store.selectedProjectId) ?? '',
    set: (text) => unsentByProject.set(store.selectedProjectId, text),
  })

  function takeScope(): RunScope | undefined {
    const project = store.currentProject
    const workspace = store.currentWorkspace
    return project && { store, toast, project, at: at.value, mode: activeMode.value, workspace }
  }

  const importQuestion = (count: number, prompt: string) => ({
    title: '导入分集集纲？',
    content: `消息里写到 ${count} 集。要把文字原样导入为集纲，还是把这些话交给助手？`,
    positiveText: '原样导入',
    negativeText: '交给助手',
    holds: () => composerValue.value.trim() === prompt,
  })

  async function sendPrompt(): Promise<void> {
    const scope = takeScope()
    const prompt = composerValue.value.trim()
    if (!scope || !prompt || isSending.value) return
    const outlines = resolveSkillCommandActivation(prompt) ? [] : pastedEpisodes(prompt, scope.project)
    const isInDoubt = outlines.length > 0 && !prompt.startsWith(IMPORT_OUTLINES.text.trim())
    const answer = isInDoubt ? await choose(confirm, importQuestion(outlines.length, prompt)) : 'positive'
    if (!answer) return
    composerValue.value = ''
    await (answer === 'positive' && outlines.length > 0 ? takePasted(scope, prompt, outlines) : runTurn(scope, prompt))
  }

  async function runAuditFromAssistant(): Promise<void> {
    const scope = takeScope()
    if (scope) await runAudit(scope, composerValue.value.trim())
  }

  const isSessionBusy = (sessionId: string) =>
    RUN_KINDS.some((kind) => store.isAiTaskRunning(runKey(kind, { projectId: store.selectedProjectId, sessionId })))

  function deleteConversation(sessionId: string): void {
    if (isSessionBusy(sessionId)) return void toast.warning('请等待当前全局助手请求完成')
    store.deleteAssistantSession(sessionId)
    toast.success('已删除历史会话')
  }

  return {
    store,
    activeSessionId,
    activeMode,
    currentModeMeta: computed(
      () => GLOBAL_ASSISTANT_MODE_OPTIONS.find(({ id }) => id === activeMode.value) ?? GLOBAL_ASSISTANT_MODE_OPTIONS[0],
    ),
    isShortDrama: computed(() => store.currentProject?.projectKind === 'short-drama'),
    composerValue,
    isSending,
    isRunningAudit: isRunning(AUDIT_TASK_KEY),
    isProposalLoading: isRunning(PROPOSAL_TASK_KEY),
    isSessionBusy,
    takeScope,
    sendPrompt,
    stopRun: (kind: (typeof RUN_KINDS)[number]) => store.cancelAiTask(runKey(kind, at.value)),
    runAuditFromAssistant,
    deleteConversation,
  }
}
