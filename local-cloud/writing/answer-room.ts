// The studio's output caps measure the answer. A model that thinks first spends the same tokens on its thoughts.
import { finiteNumber, type UnknownRecord } from '@shared/values'
import { addUsage, type Piece, type Pieces, type Usage } from './completion'

const THINKING_TOKENS = 8192

type Ask = (request: UnknownRecord) => Promise<Pieces>

const showsThinking = (piece: Piece) =>
  piece.kind === 'reasoning' || (piece.kind === 'end' && Boolean(piece.usage?.reasoningTokens))

/** Learns which models think and raises their caps. A first answer that was all thought is asked for again. */
export function createThinkingRoom() {
  const thinkers = new Set<unknown>()

  async function* follow(
    request: UnknownRecord,
    pieces: Pieces,
    askAgain?: () => Promise<Pieces>,
    spent?: Usage,
  ): AsyncGenerator<Piece> {
    let hasAnswered = false
    for await (const piece of pieces) {
      if (showsThinking(piece)) thinkers.add(request.model)
      if (piece.kind !== 'end') {
        hasAnswered ||= piece.kind === 'tool-call' || (piece.kind === 'text' && piece.delta.trim() !== '')
        yield piece
      } else if (askAgain && !hasAnswered && piece.finishReason === 'length' && thinkers.has(request.model)) {
        yield* follow(request, await askAgain(), undefined, piece.usage)
      } else {
        yield { ...piece, usage: addUsage(spent, piece.usage) }
      }
    }
  }

  return async function askWithRoom(request: UnknownRecord, ask: Ask): Promise<Pieces> {
    const cap = finiteNumber(request.max_tokens)
    if (!cap) return follow(request, await ask(request))
    const askRoomily = () => ask({ ...request, max_tokens: cap + THINKING_TOKENS })
    if (thinkers.has(request.model)) return follow(request, await askRoomily())
    return follow(request, await ask(request), askRoomily)
  }
}
