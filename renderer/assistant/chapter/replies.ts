// How a reply ends, and how a stored one comes back.
import { nextMessageId } from '@renderer/ai/context/assistant-vocabulary'
import type { AppliedEdit } from '@shared/ai/edits'
import { findMarkedText } from '@shared/ai/text-marks'
import type { ChapterAssistantMessage as Message } from '@shared/assistant/chapter-sessions'
import { textTurn, withBrokenOffCalls } from '@shared/assistant/reply'
import type { AssistantToolCall, AssistantTurn } from '@shared/assistant/types'
import type { AiRunKnowledge } from '@shared/knowledge/types'
import { formatKnowledgeNotice, KNOWLEDGE_NOTICE } from '@shared/knowledge/used-knowledge'
import { asRecord, asText, choice, finiteNumber, recordList, type UnknownRecord } from '@shared/values'

const EMPTY_REPLY = '模型没有返回内容，请重试或更换线路。'
const STOPPED = '已停止生成'

export function newMessage(role: Message['role'], content: string, fields?: Partial<Message>): Message {
  return { id: nextMessageId(), role, content, createdAt: Date.now(), ...fields }
}

/** The notice is for the author's eyes; only the text may go into a chapter. */
export function splitKnowledgeNotice(content: string): { text: string; notice: string } {
  const at = content.lastIndexOf(KNOWLEDGE_NOTICE)
  return at < 0
    ? { text: content.trim(), notice: '' }
    : { text: content.slice(0, at).trim(), notice: content.slice(at) }
}

export const editCallsOf = ({ turns = [] }: Pick<Message, 'turns'>) =>
  turns.flatMap(({ toolCalls }) => toolCalls).filter(({ toolName }) => toolName === 'edit_chapter')

/** False for a notice, and when all that it says is that it failed, was stopped or has edited the text itself. */
export const hasUsableText = (reply: Message) =>
  !reply.isError &&
  !reply.isNotice &&
  !(reply.isCanceled && reply.content === STOPPED) &&
  (editCallsOf(reply).length === 0 || !!findMarkedText(reply.content))

export function completeAssistantReply(reply: Message, finalText: string, used: readonly AiRunKnowledge[]): Message {
  const text = finalText.trim() || splitKnowledgeNotice(reply.content).text
  const shown = text || EMPTY_REPLY
  const streamed = reply.turns ?? []
  const isAsStreamed =
    text &&
    text ===
      streamed
        .map((turn) => turn.text)
        .join('')
        .trim()
  const actions = streamed
    .filter(({ toolCalls, editEvents }) => toolCalls.length + editEvents.length > 0)
    .map((turn) => ({ ...turn, text: '' }))
  return {
    ...reply,
    content: [shown, formatKnowledgeNotice(used)].filter(Boolean).join('\n\n'),
    turns: isAsStreamed ? streamed : [...actions, textTurn(shown)],
    isError: !text,
  }
}

/** Without a failure the author has stopped it. What was said so far stays in its turns. */
export function breakOffReply(reply: Message, failure?: string): Message {
  const note = failure === undefined ? STOPPED : `生成失败：${failure}`
  const turns = [...(reply.turns ?? [])]
  const last = turns.pop() ?? textTurn('')
  if (last.text.trim()) turns.push(last)
  else turns.push(...(last.toolCalls.length > 0 ? [last, textTurn(note)] : [{ ...last, text: note }]))
  const content = failure === undefined && reply.content.trim() ? reply.content : note
  return { ...reply, content, turns, isError: failure !== undefined, isCanceled: failure === undefined }
}

const readToolCall = (call: UnknownRecord): AssistantToolCall => ({
  toolUseId: asText(call.toolUseId),
  toolName: asText(call.toolName),
  args: asRecord(call.args),
  status: choice(call.status, ['running', 'done', 'error'], 'done'),
  result: asText(call.result),
  isError: call.isError === true,
  durationMs: finiteNumber(call.durationMs),
})

const readEditEvent = ({ chapterId, editType, preview, versionId }: UnknownRecord): AppliedEdit => ({
  chapterId: asText(chapterId),
  editType: asText(editType),
  preview: asText(preview),
  versionId: asText(versionId),
})

const readActions = ({ toolCalls, editEvents }: UnknownRecord) => ({
  toolCalls: recordList(toolCalls).map(readToolCall),
  editEvents: recordList(editEvents).map(readEditEvent),
})

/** A reply whose turns show no word gets its text as a first turn. */
function restoreAssistantReply(reply: Message): Message {
  const isVisible = ({ text }: AssistantTurn) => text.trim() && !text.trim().startsWith(KNOWLEDGE_NOTICE)
  if (!reply.turns?.length || reply.turns.some(isVisible)) return reply
  const text = reply.content.split(KNOWLEDGE_NOTICE, 1).join('').trim()
  const restored = { ...reply, turns: [textTurn(text || EMPTY_REPLY), ...reply.turns] }
  return text ? restored : { ...restored, content: `${EMPTY_REPLY}\n\n${reply.content}`.trim(), isError: true }
}

export function readStoredMessages(stored: readonly unknown[]): Message[] {
  return recordList(stored).map((fields) => {
    const common = { ...fields, id: asText(fields.id) || nextMessageId(), content: asText(fields.content) }
    if (fields.role === 'user') return { ...common, role: 'user' }
    const turns = recordList(fields.turns).map((turn) => ({ text: asText(turn.text), ...readActions(turn) }))
    return restoreAssistantReply(
      withBrokenOffCalls<Message>({ ...common, ...readActions(fields), role: 'assistant', turns }),
    )
  })
}
