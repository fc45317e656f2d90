// One exchange with the agent.
import { type AiStreamProgress, isAiCanceled, streamAi } from '@renderer/ai/client'
import { readToldPlan } from '@renderer/ai/context/told-plan'
import { type TrackedRun, trackAi } from '@renderer/ai/tracked'
import { announce } from '@renderer/design/announcements'
import type { OutlineCreate } from '@shared/assistant/types'
import { errorMessage, pickFields } from '@shared/values'
import { shallowReactive } from 'vue'
import { saidBefore } from '../said-before'
import { projectMaterial } from './contexts'
import { generateProposal } from './generate-proposal'
import { AI_TASK_KEY, type RunScope, settingsForSession, taskOf } from './runs'
import { resolveSkillCommandActivation } from './skill-commands'

/** For which the model may say nothing, unless the author grants it more. */
const LEAST_TIME_LIMIT_MS = 150_000
const RECENT_MESSAGES = 12
/** What "him" and "there" in a request refer to. */
const LAST_EXCHANGE = 2
const FAILURE_TEXT = '全局助手生成失败'

/** The replies that are being written, in all sessions. */
export const streamingMessageIds = shallowReactive(new Set<string>())

function buildTurnRequest(scope: RunScope, prompt: string) {
  const { store, project, at, mode } = scope
  const command = resolveSkillCommandActivation(prompt)
  const session = store.getGlobalAssistantSession(at.projectId, at.sessionId)
  const earlier = saidBefore(session?.messages ?? [], prompt)
  const said = [prompt, ...earlier.slice(-LAST_EXCHANGE).map(({ content }) => content)]
  const material = projectMaterial(store, project, said.join('\n'))
  // The host refuses a required skill that the list lacks, and naming it is the author's way to enable it.
  const named = (command?.executionPolicy?.requiredSkillIds ?? []).map((id) => ({ id, enabled: true }))
  const context = {
    ...material,
    projectSkills: [...material.projectSkills, ...named],
    projectWordCount: project.wordCount,
    assistantMode: mode,
    assistantSessionId: at.sessionId,
    recentMessages: pickFields(earlier.filter(({ content }) => content).slice(-RECENT_MESSAGES), 'role', 'content'),
    waitingProposal: session?.proposal ?? undefined,
    userPrompt: command?.agentPrompt ?? prompt,
    forcedSkillIds: command?.forcedSkillIds,
  }
  const request = {
    task: 'global-assistant' as const,
    clientKey: AI_TASK_KEY,
    settings: settingsForSession(scope),
    skillExecutionPolicy: command?.executionPolicy,
    context,
    failureText: FAILURE_TEXT,
  }
  return { command, request }
}

/** What was streamed stays, whatever ended the turn. */
function endingOf(error: unknown) {
  if (isAiCanceled(error)) return { isCanceled: true, content: (text: string) => (text.trim() ? text : '已停止生成') }
  const failure = `处理失败：${errorMessage(error, FAILURE_TEXT)}`
  return { isError: true, content: (text: string) => (text.trim() ? `${text.trim()}\n\n> ${failure}` : failure) }
}

/** The outlines that an author wants imported as they are need no model. */
export async function takePasted(scope: RunScope, prompt: string, pasted: readonly OutlineCreate[]): Promise<void> {
  const { store, at } = scope
  store.pushUserMessage(prompt, at)
  const id = store.pushStreamingAssistantMessage(at)
  const content = `收到 ${pasted.length} 集集纲，确认后原样写入大纲。`
  store.finalizeAssistantStreamingMessage(id, { content: () => content }, at)
  await generateProposal(scope, prompt, { id, content }, { pasted })
}

export async function runTurn(scope: RunScope, prompt: string): Promise<void> {
  const { store, toast, at } = scope
  const { command, request } = buildTurnRequest(scope, prompt)
  const task = {
    ...taskOf(AI_TASK_KEY, at, '全局助手'),
    leastTimeoutMs: LEAST_TIME_LIMIT_MS,
    // A whole screenplay takes longer than a reply, and its request has a time limit of its own.
    timeoutMs: command?.screenplayTask ? 0 : undefined,
  }
  store.pushUserMessage(prompt, at)
  const replyId = store.pushStreamingAssistantMessage(at)
  streamingMessageIds.add(replyId)

  async function answer(run: TrackedRun) {
    if (command?.screenplayTask) {
      return (await import('./screenplay-command')).runScreenplayCommand(scope, command, run)
    }
    const outlineItems = await readToldPlan(store, at.projectId, request.context.outlineItems)
    const context = { ...request.context, outlineItems, assistantReplyId: replyId }
    const onProgress = (event: AiStreamProgress) => store.recordAssistantProgress(replyId, event, at)
    const { text, result, meta } = await streamAi(
      { ...request, context },
      { agent: true, signal: run.signal, onProgress },
    )
    store.mergeProducedGlobalAssistantProposal(meta, at.projectId)
    return { text, truncated: result?.truncated }
  }

  try {
    const { text, truncated } = await trackAi(task, answer)
    store.finalizeAssistantStreamingMessage(replyId, { content: () => text, isTruncated: truncated }, at)
    announce('全局助手已回复')
    if (truncated) toast.warning('回复没有写完；可以让助手接着写。')
  } catch (error) {
    store.finalizeAssistantStreamingMessage(replyId, endingOf(error), at)
    announce('全局助手没能答完')
  } finally {
    streamingMessageIds.delete(replyId)
  }
}
