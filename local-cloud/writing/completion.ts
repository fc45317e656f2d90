// A model's answer apart from any wire form. Every source makes pieces; each of the four answer forms reads them.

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
}

/** The last piece is always the end. */
export type Piece =
  { kind: 'text' | 'reasoning'; delta: string } | { kind: 'tool-call'; call: ToolCall } | ({ kind: 'end' } & Ending)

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
    else completion[piece.kind] += piece.delta
  }
  return completion
}
