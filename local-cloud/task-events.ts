/*
 * Sends server-sent events to the streams of an account: serve starts with a ready frame, and send
 * passes on one task or balance change.
 */
import { createEventStreams } from './event-streams'
import type { Answer } from './http'

/**
 * The blank line ends the event. JSON.stringify escapes line breaks, so the data stays on its
 * single line.
 */
const frame = (name: string, data: object) => `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`

export type TaskEvents = ReturnType<typeof createTaskEvents>

/** What happens to an account's tasks and balance. */
export function createTaskEvents() {
  const streams = createEventStreams()
  return {
    serve: (accountId: string, answer: Answer) => streams.serve(accountId, answer, [frame('ready', {})]),
    send: (accountId: string, name: 'task' | 'balance', data: object) => streams.send(accountId, frame(name, data)),
  }
}
