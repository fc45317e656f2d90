// A model's answer apart from any wire form. Every source makes pieces; each of the four answer forms reads them.
import { withoutUnopenedThoughts } from '@main/ai/model/reasoning-recovery'

export interface Usage {
  inputTokens: number
  /** The reasoning tokens included. */
  outputTokens: number
  reasoningTokens?: number
  cachedTokens?: number
}

export function addUsage(first?: Usage, second?: Usage): Usage | undefined {
  if (!first || !second) return first ?? second
  const sum = (count: keyof Usage) => (first[count] ?? 0) + (second[count] ?? 0)
  return {
    inputTokens: sum('inputTokens'),
    outputTokens: sum('outputTokens'),
    reasoningTokens: sum('reasoningTokens'),
    cachedTokens: sum('cachedTokens'),
  }
}

export interface ToolCall {
  id: string
  name: string
  /** JSON text. */
  arguments: string
}

export interface Ending {
  /** In the chat form's words: "stop", "length", "tool_calls" … */
  finishReason: string
  usage?: Usage
  /** The output limit fell into a tool call. An answer that ends so has no calls at all. */
  cutsCall?: boolean
}

/** The last piece is always the end. A pulse says only that the model is still at work. */
export type Piece =
  | { kind: 'text' | 'reasoning'; delta: string }
  | { kind: 'tool-call'; call: ToolCall }
  | { kind: 'pulse' }
  | ({ kind: 'end' } & Ending)

/** A comment in the streams of both forms. It keeps the connection from counting as dead. */
export const PULSE = ':\n\n'

export type Pieces = Iterable<Piece> | AsyncIterable<Piece>

export interface Completion extends Ending {
  text: string
  reasoning: string
  toolCalls: ToolCall[]
}

export async function collect(pieces: Pieces): Promise<Completion> {
  const completion: Completion = { text: '', reasoning: '', toolCalls: [], finishReason: 'stop' }
  for await (const piece of pieces) {
    if (piece.kind === 'tool-call') completion.toolCalls.push(piece.call)
    else if (piece.kind === 'end') Object.assign(completion, { finishReason: piece.finishReason, usage: piece.usage })
    else if (piece.kind !== 'pulse') completion[piece.kind] += piece.delta
  }
  return { ...completion, text: withoutUnopenedThoughts(completion.text) }
}
