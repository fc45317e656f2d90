import { type AnswerOf, type Failure, REQUEST_CHANNELS, type RequestMember, type RequestOf } from '@shared/channels'
import { sanitizeLog } from '@shared/logging/redact'
import { asRecord, errorCode, errorMessage } from '@shared/values'
import { withStorageAdvice } from '@shared/workspace/storage-error'
import type { ChannelHandler, ChannelSender } from './types'

/** What the runtime says of a connection that failed or broke, and of an answer that some gateway has put in between. */
const NETWORK_ADVICE: readonly [RegExp, string][] = [
  [
    /^(?:fetch failed|terminated)$|\b(?:ECONNRESET|ETIMEDOUT|EPIPE|ENOTFOUND|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH)\b/,
    '网络连接失败或中断，请检查网络后重试。',
  ],
  [/\bECONNREFUSED\b/, '无法连接服务，它可能没有启动，请检查后重试。'],
  [/ is not valid JSON$|^Unexpected end of JSON input$/, '收到的内容无法识别，请稍后重试。'],
]

/** That error is a log line about a request's attempts. What ended the last one stands in its cause. */
const reasonOf = (error: unknown) => (errorCode(error) === 'CLOUD_TRANSPORT_ERROR' && asRecord(error).cause) || error

function inWords(message: string): string {
  const [, advice] = NETWORK_ADVICE.find(([pattern]) => pattern.test(message)) ?? []
  // A failure that was put in words is also quoted in others.
  return advice && !message.includes(advice) ? `${advice}（${message}）` : withStorageAdvice(message)
}

/** For pages, and so without secrets. */
export const failureText = (error: unknown, fallback: string) =>
  sanitizeLog(inWords(errorMessage(reasonOf(error), fallback)))

/** Runs a handler and turns whatever it throws into the failure envelope, which pages show. */
export async function answerRequest<M extends RequestMember>(
  member: M,
  handler: ChannelHandler<M>,
  request: unknown,
  sender: ChannelSender,
): Promise<AnswerOf<M> | Failure> {
  try {
    // The table says what a page should send; every handler still validates what it got.
    return await handler(request as RequestOf<M>, sender)
  } catch (error) {
    const code = errorCode(error)
    const message = failureText(error, REQUEST_CHANNELS[member].fallback)
    return { success: false, error: message, ...(code && { code }) }
  }
}
