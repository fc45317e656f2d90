// The DevTools protocol over the browser's pipe: every message is JSON that ends with a zero byte.
import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import type { Unsubscribe } from '../types'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

// Above 100 MiB the browser drops the pipe for good.
const LARGEST_MESSAGE_BYTES = 96 * 1024 * 1024

export interface Session {
  send<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): Promise<Commands[M]['returnType']>
  on<E extends keyof Events>(event: E, listener: (params: Events[E][0]) => void): Unsubscribe
}

/** The session of the browser itself, and the way to those of its pages. */
export interface Connection extends Session {
  session(id: string): Session
  readonly closed: Promise<void>
}

/**
 * A command that waits for its answer. `method` and `sessionId` are there for `failCalls`, which
 * picks calls by session and names the command in the error.
 */
interface Call {
  method: string
  sessionId: string | undefined
  resolve(result: never): void
  reject(error: Error): void
}

/**
 * An answer has an `id`, an event has a `method`. The outer `sessionId` tells which session speaks
 * and is absent for the browser itself; the one in `params` names the session that an event is
 * about.
 */
interface Incoming {
  id?: number
  sessionId?: string
  method?: string
  params?: { sessionId?: string }
  result: never
  error?: { message: string }
}

/**
 * Ties one pipe to many sessions. `send` files a call under a new number and writes it; `receive`
 * settles the call with that number, or hands an event to the emitter of its session. The numbers
 * run across all sessions, so one map is enough.
 */
export function connect(output: Writable, input: Readable): Connection {
  const calls = new Map<number, Call>()
  const emitters = new Map<string | undefined, EventEmitter>()
  let lastId = 0
  let open = true

  function failCalls(reason: string, matches: (call: Call) => boolean) {
    for (const [id, call] of calls) {
      if (!matches(call)) continue
      calls.delete(id)
      call.reject(new Error(`${call.method}: ${reason}`))
    }
  }

  function receive({ id, sessionId, method = '', params, result, error }: Incoming) {
    if (id !== undefined) {
      const call = calls.get(id)
      calls.delete(id)
      // A call that `failCalls` has already rejected is no longer in the map, so a late answer to
      // it is dropped.
      return error ? call?.reject(new Error(`${call.method}: ${error.message}`)) : call?.resolve(result)
    }
    // A page that crashed or went away never answers what it was asked.
    if (method === 'Inspector.targetCrashed') failCalls('the page crashed', (call) => call.sessionId === sessionId)
    if (method === 'Target.detachedFromTarget' && params?.sessionId) {
      failCalls('the page is gone', (call) => call.sessionId === params.sessionId)
      // Otherwise the map would keep an emitter for each page that ever was. The event itself
      // still goes to the session that reported it.
      emitters.delete(params.sessionId)
    }
    emitters.get(sessionId)?.emit(method, params)
  }

  function session(sessionId?: string): Session {
    // Asking twice for a session gives the same emitter, so listeners from both places hear its
    // events.
    const emitter = emitters.get(sessionId) ?? new EventEmitter()
    emitters.set(sessionId, emitter)
    return {
      send: (method, ...[params]) =>
        new Promise<never>((resolve, reject) => {
          // What is thrown in here rejects the promise. Both checks come before `calls.set`, so a
          // refused command leaves no entry behind.
          if (!open) throw new Error(`${method}: the browser is gone`)
          const id = ++lastId
          const bytes = Buffer.from(`${JSON.stringify({ id, method, params, sessionId })}\0`)
          if (bytes.length > LARGEST_MESSAGE_BYTES) throw new Error(`${method}: the message is too large`)
          calls.set(id, { method, sessionId, resolve, reject })
          output.write(bytes)
        }),
      on(event, listener) {
        emitter.on(event, listener)
        return () => void emitter.off(event, listener)
      },
    }
  }

  readMessages(input, (text) => receive(JSON.parse(text)))
  // A broken pipe shows at the reading end as well.
  output.on('error', () => {})
  const closed = new Promise<void>((resolve) => input.once('close', resolve).on('error', () => resolve())).then(() => {
    // From here on `send` refuses at once; a command written now would wait for an answer that
    // cannot come.
    open = false
    failCalls('the browser is gone', () => true)
  })
  return { ...session(), session, closed }
}

/**
 * Cuts the stream at zero bytes, wherever the chunks happen to end. From `{"id":1}\0{"i` it passes
 * on `{"id":1}` and keeps `{"i`; the next chunk `d":2}\0` completes `{"id":2}`. Bytes are joined
 * before they are decoded, since a chunk may end inside a character.
 */
function readMessages(input: Readable, onMessage: (text: string) => void) {
  let parts: Buffer[] = []
  input.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...parts, chunk.subarray(start, end)]).toString()
      parts = []
      start = end + 1
      onMessage(text)
    }
    if (start < chunk.length) parts.push(chunk.subarray(start))
  })
}
