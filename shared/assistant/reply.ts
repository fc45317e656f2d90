// A reply as its stream builds it. Nothing is changed in place, and what an event does not touch stays the same object.
import type { AiStreamEventBody } from '@shared/ai/types'
import type { AssistantMessage, AssistantToolCall, AssistantTurn } from './types'

export const textTurn = (text: string): AssistantTurn => ({ text, toolCalls: [], editEvents: [] })

function withLastTurn<Reply extends AssistantMessage>(reply: Reply, change: (turn: AssistantTurn) => AssistantTurn) {
  const turns = reply.turns ?? []
  return { ...reply, turns: [...turns.slice(0, -1), change(turns.at(-1) ?? textTurn(''))] }
}

/** Text that follows tool calls or edits opens a turn of its own. */
function withText<Reply extends AssistantMessage>(reply: Reply, delta: string): Reply {
  const grown = { ...reply, content: reply.content + delta }
  const last = reply.turns?.at(-1)
  const isClosed = last && last.toolCalls.length + last.editEvents.length > 0
  if (isClosed) return { ...grown, turns: [...(reply.turns ?? []), textTurn(delta)] }
  return withLastTurn(grown, (turn) => ({ ...turn, text: turn.text + delta }))
}

function withChangedCalls<Reply extends AssistantMessage>(
  reply: Reply,
  isMeant: (call: AssistantToolCall) => boolean,
  change: Partial<AssistantToolCall>,
): Reply {
  const holdsOne = ({ toolCalls }: { toolCalls?: AssistantToolCall[] }) => toolCalls?.some(isMeant)
  const changed = (calls: AssistantToolCall[]) => calls.map((call) => (isMeant(call) ? { ...call, ...change } : call))
  if (!holdsOne(reply) && !reply.turns?.some(holdsOne)) return reply
  return {
    ...reply,
    toolCalls: reply.toolCalls && changed(reply.toolCalls),
    turns: reply.turns?.map((turn) => (holdsOne(turn) ? { ...turn, toolCalls: changed(turn.toolCalls) } : turn)),
  }
}

export function withReplyProgress<Reply extends AssistantMessage>(reply: Reply, event: AiStreamEventBody): Reply {
  switch (event.type) {
    case 'chunk':
      return withText(reply, event.delta)
    case 'tool_use_start': {
      const { toolUseId, toolName, args } = event
      const call: AssistantToolCall = { toolUseId, toolName, args, status: 'running' }
      return withLastTurn(reply, (turn) => ({ ...turn, toolCalls: [...turn.toolCalls, call] }))
    }
    case 'tool_result': {
      const { toolUseId, content: result, isError, durationMs } = event
      const isMeant = (call: AssistantToolCall) => call.toolUseId === toolUseId && call.status === 'running'
      return withChangedCalls(reply, isMeant, { status: isError ? 'error' : 'done', result, isError, durationMs })
    }
    case 'edit_applied': {
      const { chapterId, editType, preview, versionId } = event
      const edit = { chapterId, editType, preview, versionId }
      return withLastTurn(reply, (turn) => ({ ...turn, editEvents: [...turn.editEvents, edit] }))
    }
    default:
      return reply
  }
}

/** For a reply whose stream has ended. */
export function withBrokenOffCalls<Reply extends AssistantMessage>(reply: Reply): Reply {
  const brokenOff = { status: 'error', result: '（连接中断）', isError: true } as const
  return withChangedCalls(reply, ({ status }) => status === 'running', brokenOff)
}
