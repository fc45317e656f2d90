import { fateOf } from '@shared/ai/fate'
import { statusInWords } from '@shared/ai/line-faults'
import { retry } from '@shared/async/retry'
import { delay } from '@shared/async/waits'
import { tellsOfBalance } from '@shared/cloud/balance'
import { errorMessage, isOneOf } from '@shared/values'

/** Each retry costs money. */
const CHARACTER_BATCH_MAX_RETRIES = 2
const MAX_DELAY_MS = 4000

const LASTING =
  /缺少(?:图片模型配置|提示词|项目 ID|角色 ID)|暂未接入|不支持|只能引用|角色已不存在|当前项目已切换|正在生成中|不能为空/
const PASSING_STATUSES = [408, 409, 425, 429, 500, 502, 503, 504, 524]
const PASSING = [
  /\b(?:generate|request|image)\s+failed\b|timeout|fetch\s+failed|econnreset|econnrefused|etimedout/i,
  /超时|网络|连接|限流|服务繁忙|暂时失败|上游|请求失败|生成失败|修复仍不完整/,
  /外型.*失败|结构化结果.*不完整/,
]

/** For the text of a look. Whoever refuses the words, or wants money first, does so again: each try is a new order, and may be charged for. */
export function isRetryableCharacterBatchError(error: unknown): boolean {
  const fate = fateOf(error)
  if (fate && fate !== 'untaken') return false
  const text = errorMessage(error)
  const status = statusInWords(text)
  const isOfLine = status === undefined || status >= 500
  const isPassing = isOneOf(status, PASSING_STATUSES) || (isOfLine && PASSING.some((pattern) => pattern.test(text)))
  return isPassing && !LASTING.test(text) && !tellsOfBalance(error)
}

export function withCharacterBatchRetry<Result>(
  operation: () => Promise<Result>,
  {
    maxRetries = CHARACTER_BATCH_MAX_RETRIES,
    initialDelayMs = 800,
    retryable = isRetryableCharacterBatchError,
    wait = (ms: number) => delay(ms),
  } = {},
): Promise<Result> {
  const pauses = Array.from({ length: maxRetries }, (_, at) => Math.min(MAX_DELAY_MS, initialDelayMs * 2 ** at))
  return retry(operation, { pauses, isPassing: retryable, wait: (ms) => wait(ms) })
}
