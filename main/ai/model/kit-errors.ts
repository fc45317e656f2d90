import { errorCode, isOneOf } from '@shared/values'
import { APICallError, InvalidResponseDataError, JSONParseError, TypeValidationError } from 'ai'

const UNREADABLE_ANSWER_ERRORS = [JSONParseError, TypeValidationError, InvalidResponseDataError]
const CONNECTION_ERROR_CODES = ['UND_ERR_SOCKET', 'UND_ERR_CONNECT_TIMEOUT', 'ECONNREFUSED', 'ECONNRESET', 'ENOTFOUND']

/**
 * The kit wraps what the transport throws in English errors of its own.
 * Callers need the original with its code and status, and authors a sentence that they can read.
 */
export function fromKitError(error: unknown): unknown {
  if (APICallError.isInstance(error) && error.cause instanceof Error) return fromKitError(error.cause)
  if (UNREADABLE_ANSWER_ERRORS.some((kind) => kind.isInstance(error))) {
    return new Error('模型线路返回了无法识别的数据，请重试或换一条线路。', { cause: { data: String(error) } })
  }
  if (error instanceof TypeError && error.message === 'terminated') {
    return new Error('与模型的连接在回答途中断开（terminated），请检查网络后重试。', { cause: error })
  }
  const code = errorCode(error)
  if (isOneOf(code, CONNECTION_ERROR_CODES)) {
    const message = `与模型的连接失败或中断（${code}），请检查网络后重试。`
    return Object.assign(new Error(message, { cause: error }), { code })
  }
  return error
}
