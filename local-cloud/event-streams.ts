import { PassThrough } from 'node:stream'
import type { Answer } from './http'

/** Well within the silence after which the studio stops trusting a stream. */
const HEARTBEAT_MS = 20_000

/** The open event streams, each on one subject. */
export function createEventStreams() {
  const streams = new Map<PassThrough, string>()

  /** Lasts until the client leaves. Nothing is sent between `opening` and what follows it. */
  async function serve(subject: string, answer: Answer, opening: readonly string[]): Promise<void> {
    const stream = new PassThrough({ signal: answer.signal }).on('error', () => {})
    const heartbeat = setInterval(() => stream.write(': alive\n\n'), HEARTBEAT_MS)
    streams.set(stream, subject)
    for (const frame of opening) stream.write(frame)
    try {
      await answer.events(stream)
    } finally {
      clearInterval(heartbeat)
      streams.delete(stream)
    }
  }

  function send(subject: string, frame: string): void {
    for (const [stream, followed] of streams) if (followed === subject) stream.write(frame)
  }

  /** Its followers come back by themselves. */
  function end(subject: string): void {
    for (const [stream, followed] of streams) if (followed === subject) stream.end()
  }

  return { serve, send, end }
}
