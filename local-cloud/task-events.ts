import { PassThrough } from 'node:stream'
import type { Answer } from './http'

/** Well within the silence after which the studio stops trusting the stream. */
const HEARTBEAT_MS = 20_000

const frame = (name: string, data: object) => `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`

export type TaskEvents = ReturnType<typeof createTaskEvents>

/** The open event streams, each of one account. */
export function createTaskEvents() {
  const streams = new Map<PassThrough, string>()

  /** Lasts until the client leaves. */
  async function serve(accountId: string, answer: Answer): Promise<void> {
    const stream = new PassThrough({ signal: answer.signal }).on('error', () => {})
    const heartbeat = setInterval(() => stream.write(': alive\n\n'), HEARTBEAT_MS)
    streams.set(stream, accountId)
    stream.write(frame('ready', {}))
    try {
      await answer.events(stream)
    } finally {
      clearInterval(heartbeat)
      streams.delete(stream)
    }
  }

  function send(accountId: string, name: 'task' | 'balance', data: object): void {
    for (const [stream, owner] of streams) if (owner === accountId) stream.write(frame(name, data))
  }

  return { serve, send }
}
