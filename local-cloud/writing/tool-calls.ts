import { randomUUID } from 'node:crypto'
import { asRecord, asText, isRecord, parseJson, type UnknownRecord } from '@shared/values'
import type { ToolCall } from './completion'

export interface StreamedCall extends ToolCall {
  index: unknown
}

/** The calls with one fragment more. Some servers number every call 0, or none: there a name with a new id begins the next. */
export function joinToolCall(calls: StreamedCall[], fragment: UnknownRecord): StreamedCall[] {
  const { index, id, function: called } = fragment
  const name = asText(asRecord(called).name)
  const { arguments: given } = asRecord(called)
  const input = isRecord(given) ? JSON.stringify(given) : asText(given)

  const at = calls.findLastIndex((call) => index === undefined || call.index === index)
  const last = calls[at]
  if (!last || (last.name && name && last.id !== id)) {
    return [...calls, { index, id: asText(id) || `call_${randomUUID()}`, name, arguments: input }]
  }
  return calls.with(at, { ...last, name: last.name || name, arguments: last.arguments + input })
}

export const isWholeCall = (call: ToolCall) => parseJson(call.arguments) !== undefined
