import { tellsOfLine } from '@shared/ai/fate'
import { errorMessage } from '@shared/values'

const STOPPED = /已取消|取消生成|cancell?ed|aborted/i

/** What may be gone at a second try: no answer at all, an empty one, or one that a passing fault has spoiled. */
const PASSING_FAULTS = [
  /模型返回了工具调用.*未提供工具|模型在工具禁用且纯文本恢复后仍返回工具调用/s,
  /未按已加载 Skill 的协议执行/,
  /正文为空|空响应|truncat|finish_reason.{0,12}length|长度上限/is,
]

export function isRetryableScriptSplitPhaseError(error: unknown): boolean {
  const message = errorMessage(error)
  return !STOPPED.test(message) && (tellsOfLine(error) || PASSING_FAULTS.some((fault) => fault.test(message)))
}
