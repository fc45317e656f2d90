import { asText, recordList, type UnknownRecord } from '@shared/values'
import type { Piece, Pieces } from './completion'

const MAX_CALLS = 500

/**
 * Some models want to find what they thought before a tool call when they get its result. The studio does not send
 * thoughts back, so they are kept here by the ids of the calls.
 */
export function createThoughtKeeper() {
  const thoughts = new Map<string, string>()

  function keep(callId: string, thought: string): void {
    thoughts.set(callId, thought)
    const [oldest = ''] = thoughts.keys()
    if (thoughts.size > MAX_CALLS) thoughts.delete(oldest)
  }

  return {
    async *listen(pieces: Pieces): AsyncGenerator<Piece> {
      let thought = ''
      for await (const piece of pieces) {
        if (piece.kind === 'reasoning') thought += piece.delta
        if (piece.kind === 'tool-call' && thought) keep(piece.call.id, thought)
        yield piece
      }
    },
    putBack(request: UnknownRecord): UnknownRecord {
      const messages = recordList(request.messages).map((message) => {
        const [call] = recordList(message.tool_calls)
        const thought = thoughts.get(asText(call?.id))
        return thought && !message.reasoning_content ? { ...message, reasoning_content: thought } : message
      })
      return { ...request, messages }
    },
  }
}
