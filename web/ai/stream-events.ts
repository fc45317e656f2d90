import { asList, asRecord, asText, isOneOf, isRecord, type UnknownRecord } from '@shared/values'
import { parseStructuredTaskText, resultText } from './structured-text'
import type { WebAiTask } from './task'

interface ReadStreamEvent {
  /** What the page is told, without the stream's id. */
  events: UnknownRecord[]
  /** What it adds to the text. */
  delta: string
  /** It ends the stream. */
  isLast: boolean
}

/** An empty text counts as one. */
const firstText = (...values: unknown[]): string =>
  values.find((value): value is string => typeof value === 'string') ?? ''

/** What the backend has checked stands. Only text is still to be read. */
function resultOf({ result }: UnknownRecord, content: string, { isStructured, name, context }: WebAiTask): unknown {
  const text = resultText(result)
  if (!isStructured || (text === undefined && isRecord(result))) return result
  return parseStructuredTaskText(text ?? content, name, context) ?? result
}

/** Reads an event of the backend, or a piece of a chat completion. `written` is the text that came before it. */
export function readStreamEvent(event: UnknownRecord, task: WebAiTask, written: string): ReadStreamEvent {
  const type = asText(event.type) || asText(event.event)
  const completion = asRecord(asRecord(asList(event.choices)[0]).delta)
  const reasoning = asText(completion.reasoning_content)
  const given = firstText(event.chunk, event.delta, completion.content, type === 'recovered_text' && event.text)
  const isDone = isOneOf(type, ['done', 'response.completed'])
  const isLast = isDone || isOneOf(type, ['error', 'canceled'])

  const events: UnknownRecord[] = reasoning ? [{ type: 'reasoning', delta: reasoning }] : []
  if (type === 'reasoning') {
    if (typeof event.delta === 'string') events.push({ type, delta: event.delta })
    return { events, delta: '', isLast: false }
  }
  const delta = isOneOf(type, ['done', 'error', 'canceled']) ? '' : given
  if (isDone) {
    const content = typeof event.content === 'string' ? event.content : written + delta
    const result = resultOf(event, content, task)
    events.push({ ...event, type: 'done', content, ...(result !== undefined && { result }) })
  } else if (isLast) events.push({ ...event, type })
  else if (given) events.push({ type: 'chunk', chunk: given, delta: given })
  else if (!reasoning) events.push({ ...event, type })
  return { events, delta, isLast }
}
