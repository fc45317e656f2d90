import { blocks } from '@shared/ai/prompt-layout'
import type { AssistantMessage } from '@shared/assistant/types'

type Messages = readonly AssistantMessage[]

/** The replies that were cut off just before this one, which mostly goes on from there. */
export function cutRepliesBefore(
  messages: Messages,
  id: string,
  isProposed: (reply: AssistantMessage) => boolean,
): AssistantMessage[] {
  const at = messages.findIndex((message) => message.id === id)
  const before = messages.slice(0, Math.max(0, at)).findLast(({ role }) => role === 'assistant')
  return before?.isTruncated && !isProposed(before)
    ? [...cutRepliesBefore(messages, before.id, isProposed), before]
    : []
}

/** What a proposal is made of: nothing of a reply that took several messages may be missing, and no half of an item. */
export function replyToPropose(earlier: Messages, { content, isTruncated }: Partial<AssistantMessage>): string {
  return blocks(
    ...earlier.map((reply) => `【前一条回复，到长度上限中断】\n${reply.content}`),
    earlier.length > 0 && '【这条回复；若是接着前一条写的，连同前一条一起提案，若在说别的，只看这一条】',
    content,
    isTruncated && '（回复到这里中断，最后一项没有写完，不要为它提案。）',
  )
}
