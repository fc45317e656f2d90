import type { AssistantMessage } from '@shared/assistant/types'

const NOTICE = /^(?:已停止生成$|处理失败：|生成失败：|模型没有返回内容)/
const isNotice = ({ isError, isCanceled, content }: AssistantMessage) =>
  (isError || isCanceled) === true && NOTICE.test(content)

/**
 * What the model is told of the conversation. It has room for a few messages, so replies that never came, and the
 * question that is now asked again, must not push out what the author refers to.
 */
export function saidBefore<Message extends AssistantMessage>(messages: readonly Message[], prompt: string): Message[] {
  const isAskedAgain = ({ content }: Message, reply?: Message) => content === prompt && !!reply && isNotice(reply)
  return messages.filter((message, index) =>
    message.role === 'user' ? !isAskedAgain(message, messages[index + 1]) : !isNotice(message),
  )
}
