import type { ModelPort } from '@main/ports/model'
import { logError } from '@main/support/log-error'
import type { AgentRunParams, AgentRunResult, AgentToolCall, TaskStreamHandlers } from '@shared/ai/tools'
import { asList, trimmedText } from '@shared/values'
import { normalizeReply } from '../runner/handler-task'
import type { PreparedTask, RunnerPorts, TaskRun } from '../runner/task-run'
import { type AgentPlan, planAgentRun } from './agent-plan'
import { resolveAgentMaxSteps, resolveStreamingAgentMaxSteps } from './step-limits'
import { buildAgentSystemPrompt } from './system-prompt'
import { type AgentToolGroup, type AgentToolScope, createAgentTools } from './tool-groups'

const CONVERSATIONS = ['global-assistant', 'chapter-assistant']

export interface AgentPorts extends RunnerPorts {
  toolGroups: readonly AgentToolGroup[]
}

function createToolScope(
  { request, projectId, chapterId }: TaskRun,
  plan: AgentPlan,
  collectDocument: AgentToolScope['collectDocument'],
  stream?: TaskStreamHandlers,
): AgentToolScope {
  const { referenceTitle, sourceTitle, chapterTitle } = request.context
  return {
    request,
    projectId,
    chapterId,
    projectKind: plan.isShortDrama ? 'short-drama' : 'novel',
    defaultSourceLabel: trimmedText(referenceTitle ?? sourceTitle) || trimmedText(chapterTitle) || 'agent',
    collectDocument,
    settingProposal: {},
    onEditProposed: stream?.onEditProposed,
    onEditApplied: stream?.onEditApplied,
  }
}

async function runLoop(model: ModelPort, run: TaskRun, label: string, params: AgentRunParams): Promise<AgentRunResult> {
  const { settings, systemPrompt: system, userPrompt: user } = params
  const { task } = run.request
  run.signal?.throwIfAborted()
  model.log.logPrompt(label, settings, { system, user }, task, run.usedSkills)
  run.stage = 'model-or-response'
  const outcome = await model.runAgent({ ...params, onUsage: (usage) => run.spend(usage) })
  const { finalText, toolCalls, finishReason, rawFinishReason } = outcome
  // What the provider's filter has ended lacks its end, and pages must warn of that.
  const streamCompleted = outcome.streamCompleted && finishReason !== 'content-filter'
  run.replyText = finalText
  Object.assign(run.details, { finishReason, streamCompleted }, toolCalls.length > 0 && { toolCalls })
  const details = { usedSkills: run.usedSkills, finishReason, rawFinishReason, streamCompleted }
  model.log.logResponse(label, settings, task, finalText, run.elapsedMs, details)
  run.signal?.throwIfAborted()
  return outcome
}

/** Narrows the run's record from the skills that were on offer to those that reached the model. */
function noteSkillUse(
  { skills, knowledge }: AgentPorts,
  run: TaskRun,
  prepared: PreparedTask,
  plan: AgentPlan,
  toolCalls: AgentToolCall[],
): void {
  const { request, projectId } = run
  const { prompt, input } = prepared
  const allIds = prepared.skills.map(({ id }) => id)
  const inHandlerPrompt = [prompt.system, prompt.user].some((text) => text.includes(input.skillsBlock))
  const preloadedIds = plan.preloadsSkills || inHandlerPrompt ? allIds : []
  run.usedSkills = skills.collectActuallyUsedSkillIds(allIds, preloadedIds, toolCalls)

  const readIds = skills.collectSkillKnowledgeIds(allIds, preloadedIds, toolCalls)
  const read = prepared.skills.filter(({ id }) => readIds.includes(id))
  const retrieved = run.knowledgeContext?.usedKnowledge ?? []
  run.usedKnowledge = plan.toolGroups.reduce(
    (used, group) => group.extendUsedKnowledge?.(used, toolCalls) ?? used,
    knowledge.mergeSkillReferenceKnowledge(retrieved, read, request.context),
  )
  skills
    .recordSkillUsage(projectId, request.task, toolCalls)
    .catch((error) => logError('[ai] recording skill usage failed:', error))
}

function blankDraftError(task: string): Error {
  const failure = task === 'short-drama-episode-draft' ? 'AI 单集剧本生成失败' : 'AI 初稿生成失败'
  return new Error(`${failure}：模型没有返回正文，请重试或更换线路。`)
}

/** Runs a task as a conversation with tools: streamed to a page, or without `stream` for its saved documents. */
export async function runAgentTask(
  ports: AgentPorts,
  run: TaskRun,
  prepared: PreparedTask,
  stream?: TaskStreamHandlers,
): Promise<object> {
  const { model, knowledge, skills, toolGroups } = ports
  const { request, projectId, signal } = run
  const { settings, prompt, maxTokens } = prepared
  const requiredSkillIds = skills.requiredSkillIds(request)
  const plan = planAgentRun({ request, settings, requiredSkillIds, toolGroups, isStreamed: stream !== undefined })
  const collector = knowledge.createDocumentCollector(request)
  const scope = createToolScope(run, plan, (document) => collector.collectDocument(document), stream)
  const tools = createAgentTools(plan.toolGroups, scope, requiredSkillIds.length > 0)

  /** Pages merge these into the project. */
  function handOver(): void {
    const { settingProposal } = scope
    if (collector.documents.length > 0) run.details.producedKnowledgeDocuments = collector.documents
    if (Object.values(settingProposal).some((entries) => asList(entries).length > 0)) {
      run.details.producedSettingProposal = settingProposal
    }
  }

  const { finalText, toolCalls } = await runLoop(model, run, stream ? 'AGENT_STREAM' : 'AGENT', {
    settings,
    systemPrompt: await buildAgentSystemPrompt(skills, run, prepared, plan),
    userPrompt: prompt.user,
    maxSteps: (stream ? resolveStreamingAgentMaxSteps : resolveAgentMaxSteps)(request.task),
    maxTokens,
    tools,
    disableTools: tools.length === 0,
    recoverDisabledToolCall: tools.length === 0,
    ctx: { projectId, signal },
    handlers: stream ?? { onTextDelta() {} },
  }).catch((error) => {
    // An assistant has shown each call as done, so their work stands. Other runs hand over only what was accepted.
    if (CONVERSATIONS.includes(request.task)) handOver()
    throw error
  })

  noteSkillUse(ports, run, prepared, plan, toolCalls)
  if (!plan.preloadsSkills) skills.assertRequiredSkillsLoaded(request, toolCalls)
  if (plan.isDraft && !finalText.trim()) throw blankDraftError(request.task)
  const result = normalizeReply(prepared, finalText)
  handOver()
  return result
}
