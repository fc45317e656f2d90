// One unit as an agent's run. Its results are what its tools saved on the way, never its closing words.
import { createAgent } from '@main/ai/model/tool-agent/agent'
import { requestSize, requestTokenLimit } from '@main/ai/model/tool-agent/request-size'
import { createRequiredOutputGuard } from '@main/ai/model/tool-agent/required-output'
import { tansyModel, thinking } from '@main/ai/model/tool-agent/tansy-model'
import type { AgentTool, AssistantReply, StreamFunction } from '@main/ai/model/tool-agent/types'
import { addUsage, type RunUsage } from '@main/ai/model/tool-agent/usage'
import { estimateJsonTokens } from '@shared/ai/token-estimate'
import { OUTPUT_BUDGET_EXHAUSTED } from '@shared/long-text-decomposition/vocabulary'
import { dispatchPrompt, submissionPrompt } from './prompts'
import { codedError, type Dispatch, type ModelRequest, type Submission, TansyPersistenceError } from './request'
import { dispatchTool, evidenceTool, type RunState, submitTool } from './tools'

const REQUIRED_OUTPUT_MISSING = 'REQUIRED_OUTPUT_MISSING'
/** The tokens that a lookup leaves free, for the refusals and reminders that may follow it. */
const ROOM_AFTER_LOOKUP = 2048

/** Answers the ids that were saved, in the order of saving. */
export async function executeTansyModel(request: ModelRequest, work: Submission | Dispatch): Promise<string[]> {
  const isDispatch = 'assignments' in work
  const expected = isDispatch ? work.assignments.map(({ id }) => id) : work.pending
  const model = tansyModel(request.model)
  const prompt = isDispatch
    ? dispatchPrompt(request.prompt, request.model, work.assignments)
    : submissionPrompt(request.prompt, request.model, expected)

  const own = new AbortController()
  const signal = AbortSignal.any([request.signal, own.signal])
  let progress: Promise<unknown> = Promise.resolve()
  const run: RunState = {
    pending: new Set(expected),
    delivered: new Map(),
    signal,
    stop: (reason) => own.abort(reason),
    drained: () => progress,
  }
  const report = (step: () => Promise<unknown>) => {
    progress = progress.then(step).catch((error) => run.stop(new TansyPersistenceError(error)))
  }

  function hasRoomFor(answer: string): boolean {
    const { tokens } = requestSize({ systemPrompt: prompt.system, messages: agent.messages, tools })
    return tokens + estimateJsonTokens(answer) + ROOM_AFTER_LOOKUP <= requestTokenLimit(model)
  }
  const activeTool = isDispatch ? dispatchTool(work, run) : submitTool(work, run)
  const tools: AgentTool[] = [activeTool]
  if (!isDispatch && work.readEvidence) tools.push(evidenceTool(work.readEvidence, hasRoomFor))

  let turn = 0
  let failure: unknown
  const stream: StreamFunction = async (...call) => {
    await progress
    signal.throwIfAborted()
    if (++turn > Math.max(12, 4 * expected.length + 4)) throw new Error('本任务工具修复轮次已达上限，已保存成果保留')
    return request.stream(...call).catch((error) => {
      failure ??= error
      throw error
    })
  }
  const agent = createAgent({
    systemPrompt: prompt.system,
    model,
    thinkingLevel: thinking(request.model),
    tools,
    stream,
  })
  const guard = createRequiredOutputGuard(agent, activeTool.name, isDispatch)

  function takeReply(reply: AssistantReply): void {
    const { stopReason } = reply
    if (stopReason === 'error' || stopReason === 'aborted') return
    const usage: RunUsage = {}
    addUsage(usage, reply)
    console.info('[long-text-tansy-turn]', JSON.stringify({ unitId: request.unitId, turn, stopReason, ...usage }))
    report(() => request.onUsage(usage))
    const decision = guard.inspect(reply, run.pending.size === 0)
    if (decision?.kind !== 'error') return
    failure = codedError(decision.message, decision.truncated ? OUTPUT_BUDGET_EXHAUSTED : REQUIRED_OUTPUT_MISSING)
    agent.abort()
  }

  let hasFirstToken = false
  agent.subscribe((event) => {
    if (event.type === 'message_end' && event.message.role === 'assistant') takeReply(event.message)
    if (event.type !== 'message_update' || hasFirstToken) return
    hasFirstToken = true
    report(request.onFirstToken)
  })

  signal.throwIfAborted()
  signal.addEventListener('abort', agent.abort)
  try {
    if (run.pending.size > 0) await agent.prompt(prompt.user)
    await progress
  } finally {
    signal.removeEventListener('abort', agent.abort)
    agent.abort()
  }
  signal.throwIfAborted()
  if (failure) throw failure
  if (run.pending.size === 0) return [...run.delivered.keys()]
  const message = agent.lastReply()?.errorMessage ?? `尚有${run.pending.size}项未保存，已保存成果保留`
  throw codedError(message, isDispatch ? 'CHILD_TASK_INCOMPLETE' : REQUIRED_OUTPUT_MISSING)
}
