/*
 * Runs an AI task as a conversation between a model and the project's tools, and turns the outcome
 * into the task's reply. runAgentTask plans the run, builds the tools and a document collector,
 * and passes both on through runLoop to callModel, which picks the port that answers. Progress is
 * written into the shared TaskRun as it happens, so usage and reply text already noted outlive an
 * error. After the loop the order matters: skill use is noted, the reply is checked, and documents
 * are handed over last. Only a conversation that fails hands over its work before it throws.
 */
import type { RunSplitWithImages } from '@main/ports/split-images'
import { logError } from '@main/support/log-error'
import { refusalIn } from '@shared/ai/refusal'
import { assertNotRefused } from '@shared/ai/reply-checks'
import { CONVERSATION_TASKS, ONE_SHOT_AGENT_TASKS } from '@shared/ai/task-kinds'
import type { AgentRunParams, AgentRunResult, AgentToolCall, TaskStreamHandlers } from '@shared/ai/tools'
import type { AiRunUsage } from '@shared/knowledge/types'
import { SCRIPT_SPLIT_TASK } from '@shared/storyboard/split-profiles'
import { asList, isOneOf, trimmedText } from '@shared/values'
import { normalizeReply } from '../runner/handler-task'
import type { PreparedTask, RunnerPorts, TaskRun } from '../runner/task-run'
import { assertSkillProtocolDelivery, assertSplitStreamCompleted } from '../tasks/storyboard/split/reply-checks'
import { type AgentPlan, planAgentRun } from './agent-plan'
import { readDocumentsInText } from './documents-in-text'
import { resolveAgentMaxSteps, resolveStreamingAgentMaxSteps } from './step-limits'
import { buildAgentSystemPrompt } from './system-prompt'
import { type AgentToolGroup, type AgentToolScope, createAgentTools } from './tool-groups'

export interface AgentPorts extends RunnerPorts {
  toolGroups: readonly AgentToolGroup[]
  runSplitWithImages?: RunSplitWithImages
}

function createToolScope(
  { request, projectId, chapterId }: TaskRun,
  plan: AgentPlan,
  collectDocument: AgentToolScope['collectDocument'],
  stream?: TaskStreamHandlers,
): AgentToolScope {
  const { referenceTitle, sourceTitle, chapterTitle } = request.context
  // settingProposal must stay this one object: tools receive it through the scope, and handOver
  // later reads it from the same scope.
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
    // Drafts and analyses read other people's texts, and nobody reads along.
    approveScript: isOneOf(request.task, CONVERSATION_TASKS) ? stream?.approveScript : undefined,
  }
}

/** Soft checks are one call bound to a schema, a split may take images along, and all else is a conversation. */
async function callModel(ports: AgentPorts, run: TaskRun, plan: AgentPlan, params: AgentRunParams) {
  const { model, runSplitWithImages } = ports
  const { projectId, chapterId, request } = run
  // Tested first, so a soft check never reaches the split port or the agent. Its module is
  // imported only when such a check runs.
  if (plan.softCheckPhase) {
    const { runStoryboardSoftCheckModel } = await import('./soft-check-model')
    return runStoryboardSoftCheckModel({ ...params, phase: plan.softCheckPhase }, model.aiGenerateTextWithUsage)
  }
  const { scriptSplitAssetKeys: assetKeys, scriptSplitAssetImageIndexes: assetImageIndexes } = request.context
  const choice = { projectId, chapterId, assetKeys, assetImageIndexes }
  // The split port may be absent or resolve to nothing; both fall through to the plain agent with
  // the same params.
  return (plan.takesImages && (await runSplitWithImages?.(params, choice))) || model.runAgent(params)
}

async function runLoop(
  ports: AgentPorts,
  run: TaskRun,
  plan: AgentPlan,
  label: string,
  given: AgentRunParams,
): Promise<AgentRunResult> {
  const { log } = ports.model
  // Replaces any onUsage that was given. Usage is booked the moment it is reported, so it counts
  // even if the call fails afterwards.
  const params = { ...given, onUsage: (usage: AiRunUsage | undefined) => run.spend(usage) }
  const { settings, systemPrompt: system, userPrompt: user } = params
  const { task } = run.request
  run.signal?.throwIfAborted()
  log.logPrompt(label, settings, { system, user }, task, run.usedSkills)
  // Set just before the call: an error thrown from here on finds this stage on the run, an earlier
  // one finds the stage before it.
  run.stage = 'model-or-response'
  const outcome = await callModel(ports, run, plan, params)
  const { finalText, toolCalls, finishReason, rawFinishReason } = outcome
  // What the provider's filter has ended lacks its end, and pages must warn of that.
  const streamCompleted = outcome.streamCompleted && finishReason !== 'content-filter'
  run.replyText = finalText
  // Object.assign ignores `false`, so without tool calls the details get no toolCalls key at all.
  Object.assign(run.details, { finishReason, streamCompleted }, toolCalls.length > 0 && { toolCalls })
  const details = { usedSkills: run.usedSkills, finishReason, rawFinishReason, streamCompleted }
  log.logResponse(label, settings, task, finalText, run.elapsedMs, details)
  // Checked again only after logging: a reply that arrives after a cancel is still logged and kept
  // on the run, but is not returned.
  run.signal?.throwIfAborted()
  // The corrected flag must win over the one in `outcome`: a stream that ran to its end with
  // finishReason 'content-filter' is returned as not completed, and later checks rely on that.
  return { ...outcome, streamCompleted }
}

/** Adds to the skills of the request, `sentIds`, those that the model has loaded. */
function noteSkillUse(
  { skills, knowledge }: AgentPorts,
  run: TaskRun,
  prepared: PreparedTask,
  plan: AgentPlan,
  toolCalls: AgentToolCall[],
  sentIds: string[],
): void {
  const { request, projectId } = run
  const allIds = prepared.skills.map(({ id }) => id)
  run.usedSkills = skills.collectActuallyUsedSkillIds(allIds, sentIds, toolCalls)

  const readIds = skills.collectSkillKnowledgeIds(allIds, sentIds, toolCalls)
  const read = prepared.skills.filter(({ id }) => readIds.includes(id))
  // Starts from the run's knowledge merged with the references of the skills that were read, then
  // passes the result from group to group. A group without the method, or one that returns
  // nothing, leaves it as it was.
  run.usedKnowledge = plan.toolGroups.reduce(
    (used, group) => group.extendUsedKnowledge?.(used, toolCalls) ?? used,
    knowledge.mergeSkillReferenceKnowledge(run.knowledge, read, request.context),
  )
  // Not awaited: the reply does not wait for the record, and a rejected write is only logged.
  skills
    .recordSkillUsage(projectId, request.task, toolCalls)
    .catch((error) => logError('[ai] recording skill usage failed:', error))
}

function blankDraftError(task: string): Error {
  const failure = task === 'short-drama-episode-draft' ? 'AI 单集剧本生成失败' : 'AI 初稿生成失败'
  return new Error(`${failure}：模型没有返回正文，请重试或更换线路。`)
}

/**
 * In string length; an aside of exactly 200 is still dropped.
 */
const LONGEST_ASIDE = 200

/** “我先查一下设定。” is no part of a chapter. What is longer may be its beginning, and stays. */
export function withoutAsides({ finalText, asides = [] }: Pick<AgentRunResult, 'finalText' | 'asides'>): string {
  // Peels the asides off the front in order. With the aside “我先查一下设定。” the text “我先查一下设定。夜里起风了。”
  // becomes “夜里起风了。”; an aside of 201 characters moves to `kept` instead.
  let kept = ''
  let rest = finalText
  for (const aside of asides) {
    // An aside that does not stand at the front ends the walk, since the later ones can no longer
    // be placed.
    if (!rest.startsWith(aside)) break
    if (aside.length > LONGEST_ASIDE) kept += aside
    rest = rest.slice(aside.length)
  }
  // If only whitespace would remain, the full text is returned. A draft is thus judged blank only
  // when the model's own text was.
  return (kept + rest).trim() ? kept + rest : finalText
}

/** Runs a task as a conversation with tools: streamed to a page, or without `stream` for its saved documents. */
export async function runAgentTask(
  ports: AgentPorts,
  run: TaskRun,
  prepared: PreparedTask,
  stream?: TaskStreamHandlers,
): Promise<object> {
  const { knowledge, skills, toolGroups } = ports
  const { request, projectId, signal } = run
  const { settings, prompt, maxTokens } = prepared
  const requiredSkillIds = skills.requiredSkillIds(request)
  const hasSelectedReferences = skills.hasStoryboardSelectedReferences(request, projectId)
  const isStreamed = stream !== undefined
  // Also marks every prepared skill as used when the plan preloads them, so each call may change
  // the run.
  function planFor(takesTools: boolean): AgentPlan {
    const plan = planAgentRun({ request, takesTools, requiredSkillIds, toolGroups, hasSelectedReferences, isStreamed })
    if (plan.preloadsSkills) run.usedSkills = prepared.skills.map(({ id }) => id)
    return plan
  }
  // Only an explicit `false` rules tools out; a missing runtime or flag counts as support.
  let plan = planFor(settings.writingRuntime?.supportsTools !== false)
  const collector = knowledge.createDocumentCollector(request)
  // Scope and tools are built once from this first plan. A later switch to no tools changes the
  // plan and the prompt, not these.
  const scope = createToolScope(run, plan, (document) => collector.collectDocument(document), stream)
  const tools = createAgentTools(plan.toolGroups, scope, requiredSkillIds.length > 0)

  const { documentCount = 0 } = prepared.handler
  // Counts distinct titles: with documentCount 3, saves of A, B and B again make 2, and the run
  // goes on.
  const titles = () => new Set(collector.documents.map(({ title }) => title))
  const soundDocuments = () => collector.documents.filter(({ content }) => !refusalIn(content))

  /** Pages merge these into the project. */
  function handOver(): void {
    const { settingProposal } = scope
    const documents = soundDocuments()
    if (documents.length > 0) run.details.producedKnowledgeDocuments = documents
    if (Object.values(settingProposal).some((entries) => asList(entries).length > 0)) {
      run.details.producedSettingProposal = settingProposal
    }
  }

  const outcome = await runLoop(ports, run, plan, stream ? 'AGENT_STREAM' : 'AGENT', {
    settings,
    systemPrompt: await buildAgentSystemPrompt(skills, run, prepared, plan),
    // Swaps the plan before building the prompt, so that the checks after the loop follow the plan
    // behind the last prompt.
    promptWithoutTools() {
      plan = planFor(false)
      return buildAgentSystemPrompt(skills, run, prepared, plan)
    },
    userPrompt: prompt.user,
    maxSteps: (stream ? resolveStreamingAgentMaxSteps : resolveAgentMaxSteps)(request.task),
    isDone: () => documentCount > 0 && titles().size >= documentCount,
    maxTokens,
    tools,
    disableTools: tools.length === 0,
    recoverDisabledToolCall: tools.length === 0,
    ctx: { projectId, signal },
    handlers: stream ?? { onTextDelta() {} },
  }).catch((error): AgentRunResult => {
    // An assistant has shown each call as done, so their work stands. Other runs hand over only what was accepted.
    if (isOneOf(request.task, CONVERSATION_TASKS)) handOver()
    // The documents that were saved are paid for. Whether another was to follow, nobody knows.
    const isDelivered = isOneOf(request.task, ONE_SHOT_AGENT_TASKS) && collector.documents.length > 0
    // A cancelled run always throws, even with documents saved.
    if (!isDelivered || signal?.aborted) throw error
    logError('[ai] agent run broke off after it had saved documents:', error)
    // Set by hand, because runLoop may have thrown before it wrote the flag.
    run.details.streamCompleted = false
    return { finalText: '', toolCalls: [], iterations: 0, streamCompleted: false }
  })

  const { toolCalls } = outcome
  const finalText = plan.isDraft ? withoutAsides(outcome) : outcome.finalText
  // Taken before noteSkillUse overwrites usedSkills; the assertion below needs the skills that
  // were sent, not those found used.
  const sentIds = run.usedSkills
  noteSkillUse(ports, run, prepared, plan, toolCalls, sentIds)
  if (!plan.preloadsSkills) skills.assertRequiredSkillsLoaded(request, toolCalls, sentIds)
  if (plan.isDraft && !finalText.trim()) throw blankDraftError(request.task)
  // Of an empty reply the page itself makes an error, and asks once more.
  if (request.task === SCRIPT_SPLIT_TASK && !plan.softCheckPhase && finalText.trim()) {
    assertSplitStreamCompleted(outcome, request.context.scriptSplitStoryboardDuration)
    assertSkillProtocolDelivery(finalText)
  }
  if (isOneOf(request.task, ONE_SHOT_AGENT_TASKS)) {
    if (collector.documents.length === 0) {
      // Collected through the same function that the tools are given, and only if no tool has
      // saved a document, so nothing is stored twice.
      readDocumentsInText(finalText, scope.defaultSourceLabel).forEach(scope.collectDocument)
    }
    const written = collector.documents.map(({ content }) => content)
    // One sound document is enough: refused ones beside it are merely left out by handOver. With
    // none sound, a refusal in any document or in the reply throws.
    if (soundDocuments().length === 0) [...written, finalText].forEach(assertNotRefused)
  }
  // Comes before handOver, so a reply that cannot be normalized hands over no documents.
  const result = normalizeReply(prepared, finalText)
  handOver()
  return result
}
