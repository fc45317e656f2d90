// The studio's output caps measure the answer. A model that thinks first spends the same tokens on its thoughts, and an
// edit carries its text in a tool call.
import { finiteNumber, type UnknownRecord } from '@shared/values'
import { addUsage, type Piece, type Pieces, type Usage } from './completion'

const EXTRA_TOKENS = 8192

type Ask = (request: UnknownRecord) => Promise<Pieces>

interface Attempt {
  request: UnknownRecord
  /** What this attempt had beyond the studio's cap, in tokens. */
  room: number
  askAgain?: () => Promise<Pieces>
  spent?: Usage
}

const showsThinking = (piece: Piece) =>
  piece.kind === 'reasoning' || (piece.kind === 'end' && Boolean(piece.usage?.reasoningTokens))

/**
 * Learns which models think, and raises their caps, as those of all who may edit. An answer that was all thought, or that was
 * cut inside a tool call, is asked for once more, with `limit` tokens.
 */
export function createAnswerRoom(limit: number) {
  const forThoughts = new Map<unknown, number>()

  async function* follow(pieces: Pieces, { request, room, askAgain, spent }: Attempt): AsyncGenerator<Piece> {
    const { model } = request
    // The thoughts of a model that was not known to think leave too little of the cap. Its text waits for the end, and is
    // dropped when it was cut.
    const held: Piece[] = []
    let hasAnswered = false
    for await (const piece of pieces) {
      if (showsThinking(piece) && !forThoughts.has(model)) forThoughts.set(model, EXTRA_TOKENS)
      if (piece.kind === 'text' && forThoughts.has(model) && askAgain && request.max_tokens && !room) {
        held.push(piece)
        yield { kind: 'pulse' }
        continue
      }
      if (piece.kind === 'tool-call') yield* held.splice(0)
      if (piece.kind !== 'end') {
        hasAnswered ||= piece.kind === 'tool-call' || (piece.kind === 'text' && piece.delta.trim() !== '')
        yield piece
        continue
      }
      const isAllThought = piece.finishReason === 'length' && !hasAnswered && forThoughts.has(model)
      if (isAllThought && room) forThoughts.set(model, limit)
      if (askAgain && (isAllThought || piece.cutsCall)) {
        yield* follow(await askAgain(), { request, room, spent: piece.usage })
      } else if (piece.cutsCall) {
        // The studio would see a broken call and let the model try, and bill, again and again.
        throw new Error('回答太长，在模型的输出上限处被截断，可在 .env 中调高 PLOTVANE_MODEL_MAX_TOKENS')
      } else {
        yield* held
        yield { ...piece, usage: addUsage(spent, piece.usage) }
      }
    }
  }

  return async function askWithRoom(request: UnknownRecord, ask: Ask): Promise<Pieces> {
    const { model, tools } = request
    const cap = finiteNumber(request.max_tokens)
    const room = forThoughts.get(model) ?? (tools ? EXTRA_TOKENS : 0)
    const most = Math.max(limit, cap ?? 0)
    const first = cap && Math.min(cap + room, most)
    const askAgain = first === most ? undefined : () => ask({ ...request, max_tokens: most })
    return follow(await ask({ ...request, max_tokens: first }), { request, room, askAgain })
  }
}
