import { randomUUID } from 'node:crypto'
import { findWholeRecord } from '@shared/ai/extract-json'
import { asRecord, asText, isRecord, recordList, type UnknownRecord } from '@shared/values'
import type { Piece, Pieces, ToolCall } from './completion'

const OPENING = '<tool_call>'
const CLOSING = '</tool_call>'
/** An answer that begins so may be nothing but a call. */
const BARE_CALL = /^\s*(?:```(?:json)?\s*)?\{/

/**
 * Servers that know nothing of a model's own form for tool calls leave them in its text, where they would become part of
 * the chapter. Some models write them even when they are offered no tools. A call without its tags may as well be the
 * answer, unless it names a tool that was offered.
 */
export async function* liftWrittenCalls(pieces: Pieces, { tools }: UnknownRecord): AsyncGenerator<Piece> {
  const offered = recordList(tools).map((tool) => asText(asRecord(tool.function).name))
  const calls: ToolCall[] = []
  let held = ''
  let isBegun = offered.length === 0

  /** True when the text was a call. */
  function take(text: string): boolean {
    const written = text.replace(OPENING, '')
    const { data, rest = '' } = findWholeRecord(written) ?? {}
    const name = asText(data?.name)
    const given = data?.arguments ?? data?.parameters ?? {}
    const isCall = written === text ? offered.includes(name) : name !== ''
    if (!isCall || rest.replace('```', '').trim()) return false
    calls.push({ id: `call_${randomUUID()}`, name, arguments: isRecord(given) ? JSON.stringify(given) : asText(given) })
    return true
  }

  function* release(length = held.length): Generator<Piece> {
    const delta = held.slice(0, length)
    held = held.slice(length)
    if (delta) yield { kind: 'text', delta }
  }

  function* read(): Generator<Piece> {
    if (!isBegun && (!held.trim() || BARE_CALL.test(held) || '```json'.startsWith(held.trim()))) return
    isBegun = true
    for (let start = held.indexOf(OPENING); start >= 0; start = held.indexOf(OPENING)) {
      yield* release(start)
      const end = held.indexOf(CLOSING)
      if (end < 0) return
      if (take(held.slice(0, end))) held = held.slice(end + CLOSING.length)
      else yield* release(end + CLOSING.length)
    }
    const tag = held.lastIndexOf('<')
    yield* release(tag >= 0 && OPENING.startsWith(held.slice(tag)) ? tag : held.length)
  }

  for await (const piece of pieces) {
    if (piece.kind === 'text') {
      held += piece.delta
      yield* read()
    } else if (piece.kind === 'end') {
      if (held && take(held)) held = ''
      yield* release()
      for (const call of calls) yield { kind: 'tool-call', call }
      yield calls.length > 0 && piece.finishReason === 'stop' ? { ...piece, finishReason: 'tool_calls' } : piece
    } else yield piece
  }
}
