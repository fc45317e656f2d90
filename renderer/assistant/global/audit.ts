import { isAiCanceled, requestAi } from '@renderer/ai/client'
import { auditMaterial } from '@renderer/ai/context/audit-material'
import { trackAi } from '@renderer/ai/tracked'
import { buildAuditReportDocument } from '@shared/knowledge/audit-report'
import { errorMessage } from '@shared/values'
import { projectFacts } from './contexts'
import { generateProposal } from './generate-proposal'
import { AUDIT_TASK_KEY, type RunScope, runKey, settingsForSession, taskOf } from './runs'

const FAILURE_TEXT = '审计失败'
const CUT_NOTE = '\n\n> 报告达到长度上限，以上内容不完整。'

/** Files a consistency report, shows it as a reply, and asks for the corrections as a proposal. */
export async function runAudit(scope: RunScope, prompt: string): Promise<void> {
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
