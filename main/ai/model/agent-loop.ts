import type { AgentRunParams, AgentRunResult } from '@shared/ai/tools'
import { addAiRunUsage } from '@shared/ai/usage'
import { type StopCondition, stepCountIs, type ToolSet } from 'ai'
import {
  continueTruncatedAnswer,
  DEFAULT_MAX_STEPS,
  describeAgentCall,
  synthesizeFinalAnswer,
  synthesizeFinalAnswerFromToolOutputs,
  withPhantomToolStubs,
} from './agent-recoveries'
import { createStepTracker, createToolRunner, longestStringLeaf, type StepRecord, type ToolOutput } from './agent-tools'
import { continuedText, MAX_CONTINUATIONS, mayGoOn, unlessRefused } from './continued-text'
import { isToolUseNotSupportedError } from './line-rules'
import type { CreateModel } from './providers'
import { type StreamedReply, type StreamRequest, streamCall } from './stream-call'
import { createToolRoom } from './tool-room'

/** An argument shorter than this is a path or a command, not the text that was asked for. */
const MIN_DELIVERED_TEXT_LENGTH = 200

/** Otherwise the model reads only that its JSON is broken, and writes it as long again. */
const tellOfCut: StreamRequest['experimental_repairToolCall'] = async ({ toolCall, tools }) => {
  if (!(toolCall.toolName in tools) || /\}\s*$/.test(toolCall.input)) return null
  throw new Error('参数太长，在输出上限处断开了，这次调用没有执行。请分成几次较短的调用，例如一次只改一两段。')
}

const CUTS_IN_A_ROW = 2

/** A model that doesn't heed it would try, and bill, up to the last step. It then writes its answer as text. */
const isCutAgain: StopCondition<ToolSet> = ({ steps }) =>
  steps.length >= CUTS_IN_A_ROW && steps.slice(-CUTS_IN_A_ROW).every(({ finishReason }) => finishReason === 'length')

interface Steps extends StepRecord {
  /** As the line has taken them. */
  params: AgentRunParams
  reply: StreamedReply
  outputs: ToolOutput[]
  offeredTools: boolean
}

/** Runs a task as a conversation in which the model may call tools, and sees to it that an answer comes of it. */
export async function runAgent(createModel: CreateModel, given: AgentRunParams): Promise<AgentRunResult> {
  const steps = await runSteps(createModel, given)
  const { params } = steps
  const isStuckOnPhantoms = steps.phantomCalls.length > 0 && steps.outputs.length === 0 && !hasAnswered(steps)
  if (!isStuckOnPhantoms) return finishAnswer(createModel, steps)

  const delivered = longestStringLeaf(steps.phantomCalls.map(({ input }) => input))
  if (params.recoverDisabledToolCall && !steps.offeredTools && delivered.length >= MIN_DELIVERED_TEXT_LENGTH) {
    params.handlers.onTextDelta(delivered)
    return toResult(steps, { ...steps.reply, text: delivered })
  }

  const stubbed = withPhantomToolStubs(params, [...new Set(steps.phantomCalls.map(({ name }) => name))])
  const rerun = await finishAnswer(createModel, await runSteps(createModel, stubbed))
  const usage = addAiRunUsage(steps.reply.usage, rerun.usage)
  if (rerun.finalText.trim() || delivered.length < MIN_DELIVERED_TEXT_LENGTH) return { ...rerun, usage }
  // Nothing has brought the model to write it as text, but written it is.
  params.handlers.onTextDelta(delivered)
  return { ...rerun, usage, finalText: delivered }
}

async function runSteps(createModel: CreateModel, params: AgentRunParams): Promise<Steps> {
  const { handlers, maxSteps = DEFAULT_MAX_STEPS } = params
  const tools = params.disableTools || params.settings.writingRuntime?.supportsTools === false ? [] : params.tools
  const offeredTools = tools.length > 0
  const { toolSet, outputs } = createToolRunner(tools, params.ctx, createToolRoom(params, tools))
  const { state, onPart } = createStepTracker(tools, handlers, maxSteps)
  const call = describeAgentCall(createModel, params, { effort: params.reasoningEffort })
  const stopWhen = [stepCountIs(maxSteps), isCutAgain, () => params.isDone?.() ?? false]
  const request = offeredTools ? { ...call, tools: toolSet, stopWhen, experimental_repairToolCall: tellOfCut } : call
  try {
    const reply = await streamCall(request, { ...handlers, onPart, onUsage: params.onUsage })
    return { ...state, params, reply, outputs, offeredTools }
  } catch (error) {
    if (!offeredTools || state.steps > 0 || !isToolUseNotSupportedError(error)) throw error
    handlers.onAgentStatus?.('当前线路不支持工具调用，正在直接生成...', 1, maxSteps)
    const systemPrompt = (await params.promptWithoutTools?.()) ?? params.systemPrompt
    return runSteps(createModel, { ...params, systemPrompt, disableTools: true })
  }
}

/** Words that only lead up to a tool call are no answer. */
function hasAnswered({ lastStep }: Steps): boolean {
  return lastStep.text.trim() !== '' && !lastStep.calledTools
}

async function finishAnswer(createModel: CreateModel, steps: Steps): Promise<AgentRunResult> {
  const { params } = steps
  let reply = steps.reply
  if (params.isDone?.()) return toResult(steps, reply)
  let answered = hasAnswered(steps)
  const join = (next: StreamedReply) => {
    answered = next.text.trim() !== ''
    reply = { ...next, text: reply.text + next.text, usage: addAiRunUsage(reply.usage, next.usage) }
  }

  if (steps.lastStep.calledTools) join(await synthesizeFinalAnswer(createModel, params, await reply.readMessages()))
  if (!reply.text.trim() && steps.outputs.length > 0) {
    join(await synthesizeFinalAnswerFromToolOutputs(createModel, params, steps.outputs))
  }
  for (let count = 0; count < MAX_CONTINUATIONS && answered && mayGoOn(reply); count += 1) {
    const continuation = await continueTruncatedAnswer(createModel, params, await reply.readMessages()).catch(
      unlessRefused,
    )
    if (!continuation) break
    join({ ...continuation, text: continuedText(reply.text, continuation.text) })
  }
  return toResult(steps, reply)
}

function toResult({ toolCalls, steps, asides }: Steps, reply: StreamedReply): AgentRunResult {
  const { text, usage, streamCompleted, finishReason, rawFinishReason } = reply
  return {
    finalText: text,
    asides,
    usage,
    toolCalls,
    iterations: steps,
    streamCompleted,
    finishReason,
    rawFinishReason,
  }
}
