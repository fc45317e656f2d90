// The further calls that make an uneven line finish its task.
import type { ReasoningEffort } from '@shared/ai/generation'
import type { AgentRunParams, AgentTool } from '@shared/ai/tools'
import type { ModelMessage } from 'ai'
import type { ToolOutput } from './agent-tools'
import { CONTINUE_REQUEST } from './continued-text'
import { buildSystemPrompt, resolveCallSettings } from './line-rules'
import type { CreateModel, ModelOptions } from './providers'
import { type StreamedReply, streamCall } from './stream-call'

export const DEFAULT_MAX_STEPS = 8
const PLACEHOLDER_RUN_MAX_STEPS = 3

const FINAL_ANSWER_REQUEST =
  '工具调用次数已达上限，不能再调用任何工具。请根据已经收集到的信息，按任务要求的输出格式，现在给出完整的最终答案。'
const TOOL_OUTPUTS_RULE =
  '## Responses HTTP 兼容合成\n客户端已经执行了所需的工具，结果完整附在用户消息中。不要再调用或描述工具，请直接依据这些结果完成任务。'

function userContentOf({ systemPrompt, userPrompt, userContent, mergeSystemIntoUser }: AgentRunParams) {
  if (!userContent) return mergeSystemIntoUser ? `${systemPrompt}\n\n${userPrompt}` : userPrompt
  return mergeSystemIntoUser ? [{ type: 'text' as const, text: systemPrompt }, ...userContent] : userContent
}

/** What every model call of a run has in common. `history` follows the user's prompt. */
export function describeAgentCall(
  createModel: CreateModel,
  params: AgentRunParams,
  options: ModelOptions,
  history: ModelMessage[] = [],
) {
  const { settings, systemPrompt, mergeSystemIntoUser, handlers } = params
  const messages: ModelMessage[] = [{ role: 'user', content: userContentOf(params) }, ...history]
  return {
    ...resolveCallSettings(settings, params.maxTokens),
    model: createModel(settings, { ...options, onReasoning: (delta) => handlers.onReasoningDelta?.(delta) }),
    system: mergeSystemIntoUser ? undefined : buildSystemPrompt(settings, systemPrompt),
    messages,
    abortSignal: params.ctx.signal,
  }
}

/** A call that was cut off before its tool could run has no result, and lines refuse a history that holds one. */
function withoutUnansweredCalls(history: ModelMessage[]): ModelMessage[] {
  const results = history.flatMap((message) => (message.role === 'tool' ? message.content : []))
  const answered = new Set(results.map((part) => part.type === 'tool-result' && part.toolCallId))
  return history.flatMap((message) => {
    if (message.role !== 'assistant' || typeof message.content === 'string') return message
    const content = message.content.filter((part) => part.type !== 'tool-call' || answered.has(part.toolCallId))
    return content.length > 0 ? { ...message, content } : []
  })
}

/** The messages of its reply include the history that it was given, so that one recovery can follow another. */
async function recover(
  createModel: CreateModel,
  params: AgentRunParams,
  status: string,
  history: ModelMessage[],
  effort?: ReasoningEffort,
): Promise<StreamedReply> {
  const { handlers, maxSteps = DEFAULT_MAX_STEPS } = params
  handlers.onAgentStatus?.(status, maxSteps, maxSteps)
  const call = describeAgentCall(
    createModel,
    params,
    { effort, forceToolChoiceNone: true },
    withoutUnansweredCalls(history),
  )
  const reply = await streamCall(call, { ...handlers, onUsage: params.onUsage })
  return { ...reply, readMessages: async () => [...history, ...(await reply.readMessages())] }
}

export async function continueTruncatedAnswer(
  createModel: CreateModel,
  params: AgentRunParams,
  priorMessages: ModelMessage[],
) {
  const history: ModelMessage[] = [...priorMessages, { role: 'user', content: CONTINUE_REQUEST }]
  const reply = await recover(createModel, params, '回答达到输出上限，正在继续生成...', history, params.reasoningEffort)
  if (params.settings.writingRuntime?.protocol === 'responses' && !reply.streamCompleted) {
    throw new Error('Responses 续写流未收到完整结束事件（finish_reason=unknown）。')
  }
  return reply
}

export function synthesizeFinalAnswer(createModel: CreateModel, params: AgentRunParams, priorMessages: ModelMessage[]) {
  return recover(createModel, params, '正在整理最终答案...', [
    ...priorMessages,
    { role: 'user', content: FINAL_ANSWER_REQUEST },
  ])
}

/** For lines that fall silent once the history holds tool results: the same results, as plain text. */
export function synthesizeFinalAnswerFromToolOutputs(
  createModel: CreateModel,
  params: AgentRunParams,
  outputs: ToolOutput[],
) {
  const results = outputs.map(
    ({ tool, args, output }, index) => `### 工具结果 ${index + 1}: ${tool}\n参数：${JSON.stringify(args)}\n${output}`,
  )
  const userPrompt = [
    params.userPrompt,
    `## 已成功取得的工具结果\n${results.join('\n\n')}`,
    '请依据以上结果，按任务要求的格式给出完整的最终答案。',
  ].join('\n\n')
  const systemPrompt = `${params.systemPrompt}\n\n${TOOL_OUTPUTS_RULE}`
  return recover(
    createModel,
    { ...params, systemPrompt, userPrompt, userContent: undefined },
    '线路未返回正文，正在使用已加载 Skill 兼容生成...',
    [],
  )
}

function placeholderTool(name: string): AgentTool {
  return {
    definition: {
      name,
      description: '占位工具，在当前线路上没有真实实现。调用之后必须改用纯文本完成任务。',
      inputSchema: { type: 'object', properties: {} },
    },
    handler: async () => ({
      content: `工具 ${name} 在当前线路不可用。请立即根据已有上下文直接输出要求的完整正文，不要再发起任何工具、函数或命令调用。`,
    }),
  }
}

/** A model that insists on tools of its own making gets them, as stubs that send it back to writing. */
export function withPhantomToolStubs(params: AgentRunParams, names: string[]): AgentRunParams {
  const rule = `${names.join('、')} 在当前线路上只作为占位工具处理。收到“不可用”的结果后，必须立即改用纯文本输出要求的完整正文，不得再调用任何工具。`
  return {
    ...params,
    tools: names.map(placeholderTool),
    disableTools: false,
    maxSteps: Math.min(params.maxSteps ?? DEFAULT_MAX_STEPS, PLACEHOLDER_RUN_MAX_STEPS),
    systemPrompt: `${params.systemPrompt}\n\n${rule}`,
    // Lines that make such calls also drop system messages.
    mergeSystemIntoUser: true,
    recoverDisabledToolCall: false,
  }
}
