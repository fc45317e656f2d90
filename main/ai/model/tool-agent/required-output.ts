import { refusalIn, refusedBy } from '@shared/ai/refusal'
import { type Agent, toolCallsOf } from './agent'
import type { AssistantReply } from './types'

const MAX_RECOVERIES = 2

const ASK_FOR_TOOLS = '检查模型的工具调用支持'

/** Whether a run ended so because the model only talks. Most such models do so each time. */
export const lacksToolCalls = (message: string): boolean => message.includes(ASK_FOR_TOOLS)

type GuardDecision = { kind: 'continue' } | { kind: 'error'; message: string; truncated: boolean }

const textOf = ({ content }: AssistantReply) => content.map((part) => (part.type === 'text' ? part.text : '')).join('')

/**
 * Reminds a model that only talks, or was cut off, to hand its result in through `tool`; twice in a run at most. One that
 * refuses the story would do so again. A coordinator is told none, and means the tools.
 */
export function createRequiredOutputGuard(agent: Pick<Agent, 'steer'>, tool: string, isCoordinator = false) {
  let reminders = 0

  function giveUp(truncated: boolean): GuardDecision {
    const tried = `（已自动提示补交 ${reminders} 次）`
    const message = truncated
      ? `模型回复达到单次输出上限被截断，精简后仍未成功提交当前阶段结果${tried}。请调低思考强度、提高模型最大输出长度或缩小章节范围后重试。`
      : `模型仍未通过 ${tool} 成功提交当前阶段结果${tried}。请重试当前阶段或${ASK_FOR_TOOLS}。`
    return { kind: 'error', message, truncated }
  }

  function inspect(reply: AssistantReply, isDelivered: boolean): GuardDecision | undefined {
    const { stopReason, errorMessage } = reply
    if (isDelivered || errorMessage || stopReason === 'error' || stopReason === 'aborted') return undefined
    const truncated = stopReason === 'length'
    if (!truncated && toolCallsOf(reply).length > 0) return undefined
    const refusal = truncated || isCoordinator ? undefined : refusalIn(textOf(reply))
    if (refusal) return { kind: 'error', message: refusedBy(refusal).message, truncated }
    if (reminders >= MAX_RECOVERIES) return giveUp(truncated)

    reminders++
    const finding = truncated
      ? '上一条回复达到模型单次输出上限，被截断，未成功提交结果。请精简思考与提交内容，保留关键结论和章节证据。'
      : '本阶段仍未收到成功提交的结果；普通回复只显示在执行记录中。'
    agent.steer(
      `${finding}\n请沿用已读取的输入和已有分析；未读的输入先通过本轮工具补读，不得补造章节内容。直接调用 ${tool} 提交当前阶段结果，不要在普通回复中重复展开全文。工具报错时按错误修正参数后重交；只有工具成功提交才算完成。`,
    )
    return { kind: 'continue' }
  }

  return { inspect }
}
