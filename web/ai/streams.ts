/*
 * Runs the AI streams of a page: a start call posts one request and returns an id, and the answer
 * is then turned into events sent under that id. The answer may be server-sent events or one JSON
 * document; both pass through receive, which gathers the text and lets nothing follow the end. A
 * stream is in the live map from its start until it is torn down, and afterwards its id may be
 * remembered so that a late stop can be answered. Canceling tells the page first and then tears
 * down. The fence captured at the start guards each later step against a changed session.
 */
import { TASK_STOPPED } from '@shared/ai/task-stopped'
import type { PlatformApi } from '@shared/channels'
import { asRecord, asText, errorMessage, parseJson } from '@shared/values'
import { createParser, type EventSourceMessage } from 'eventsource-parser'
import type { WebContext } from '../core/context'
import type { Fence } from '../core/session-scope'
import type { WebMembers } from '../members'
import { sessionChangedError } from '../transport/http-error'
import { overConnection } from '../transport/lost-connection'
import { type GatewayMode, gatewayBody } from './gateway-body'
import { tellRun } from './run-reports'
import { readStreamEvent } from './stream-events'
import { readWebAiTask, type WebAiTask } from './task'

const CUT_OFF = 'AI 流连接意外中断'
/**
 * The number of ended streams kept. A stop for one that has been dropped is answered as unknown.
 */
const MAX_REMEMBERED = 256

interface WebAiStream {
  id: string
  task: WebAiTask
  fence: Fence
  abort: AbortController
  /** What the model has written so far. */
  content: string
  /** The page has been told its end. Nothing may follow that. */
  hasEnded: boolean
  /**
   * Set when the page has been told the end or the reading is over. A session change can stop the
   * reading without an end being told, so this may be true while hasEnded is false. A stream that
   * failed to open has it false and is not remembered.
   */
  isSettled: boolean
  /** The backend's own name for it, if it has given one. */
  remoteId?: string
  response?: Response
  reader?: ReadableStreamDefaultReader<Uint8Array>
  startTimer?: ReturnType<typeof setTimeout>
  endTurn?: () => void
  /**
   * Set by the first teardown. Later callers wait for the same promise, so the cleanup runs once.
   */
  tearingDown?: Promise<void>
}

type Notify = (name: string, payload: unknown) => void

/** Each stream is one request, whose answer becomes the events that a host would send. */
export function createAiStreams(context: WebContext) {
  const { captureFence, isFenceValid, settleFence, rawRequest, readRawJson, request, takeLongTurn } = context
  const { notify, ok, failed, failure, staleResult, dataOf } = context
  const live = new Map<string, WebAiStream>()
  /** Those that have ended, under the name that the backend knows. Without one they are of an earlier session. */
  const remembered = new Map<string, string | undefined>()
  let count = 0

  function remember(id: string, remoteId?: string): void {
    remembered.set(id, remoteId)
    // A Map keeps the order of insertion, so its first key is the oldest. Setting an id again
    // changes its value but not its place.
    const [oldest] = remembered.keys()
    if (remembered.size > MAX_REMEMBERED && oldest !== undefined) remembered.delete(oldest)
  }

  async function closeAnswer({ reader, response }: WebAiStream): Promise<void> {
    try {
      // Once a reader holds the body, only the reader can cancel it; canceling the locked body
      // itself would be refused. Without a reader the body is canceled directly.
      await (reader ? reader.cancel() : response?.body?.cancel())
      reader?.releaseLock()
    } catch {
      // The connection has gone already.
    }
  }

  /** Ends the request, and with it the work behind it. */
  function tearDown(stream: WebAiStream, reason = new Error(TASK_STOPPED)): Promise<void> {
    stream.tearingDown ??= (async () => {
      const { id, fence } = stream
      // If the timer has not fired yet, the reading never begins, and this teardown alone has to
      // close the answer.
      clearTimeout(stream.startTimer)
      stream.abort.abort(reason)
      await closeAnswer(stream)
      stream.endTurn?.()
      live.delete(id)
      // An id that reset has remembered already keeps its undefined name. Otherwise the name is
      // kept only while the session still holds, with the local id standing in when the backend
      // gave none.
      if (stream.isSettled && !remembered.has(id)) remember(id, isFenceValid(fence) ? stream.remoteId || id : undefined)
    })()
    return stream.tearingDown
  }

  function cancel(stream: WebAiStream, tell: Notify = (name, payload) => notify(name, payload, stream.fence)): void {
    if (stream.hasEnded) return
    const { id: streamId, content } = stream
    // The flags are set before the page is told, so that an event arriving from then on is dropped
    // by receive. Teardown relies on isSettled to remember the stream.
    Object.assign(stream, { hasEnded: true, isSettled: true })
    tell('onAiStreamEvent', { streamId, type: 'canceled', content })
  }

  function receive(stream: WebAiStream, incoming: unknown): void {
    const { id: streamId, task, fence } = stream
    // The gate for all incoming events. Callers may report an end or an error without first asking
    // whether one was told.
    if (stream.hasEnded || !isFenceValid(fence)) return
    const { events, delta, isLast } = readStreamEvent(asRecord(incoming), task, stream.content)
    // The text grows before the events go out, so the next event is read against all that came
    // before it. The reader above was still given the earlier text.
    stream.content += delta
    if (isLast) Object.assign(stream, { hasEnded: true, isSettled: true })
    for (const event of events) {
      const told = { ...event, streamId }
      tellRun(context, told, fence)
      notify('onAiStreamEvent', told, fence)
    }
  }

  const fail = (stream: WebAiStream, error: string) =>
    receive(stream, { type: 'error', error, content: stream.content })

  // The [DONE] mark is tested before the failed parse, or it would be added to the text. Data that
  // is not JSON counts as text: a frame named chunk with the data Hi adds Hi. In a JSON frame its
  // own type wins over the frame's name.
  function receiveFrame(stream: WebAiStream, { event: name, data }: EventSourceMessage): void {
    const value = parseJson(data)
    if (data === '[DONE]') receive(stream, { type: 'done', content: stream.content })
    else if (value === undefined) receive(stream, { type: name ?? 'chunk', delta: data })
    else receive(stream, name ? { ...asRecord(value), type: asRecord(value).type || name } : value)
  }

  async function readWhole(stream: WebAiStream, response: Response): Promise<void> {
    const answer = asRecord(await readRawJson(response, stream.fence))
    const data = asRecord(dataOf(answer))
    stream.remoteId = asText(data.streamId) || undefined
    // The events are replayed first, so that the content below can fall back on the text they add
    // up to. If one of them ends the stream, the closing done event is dropped.
    if (Array.isArray(answer.events)) for (const event of answer.events) receive(stream, event)
    const { result } = answer
    const meta = answer.meta ?? data.meta
    const content = typeof data.content === 'string' ? data.content : stream.content
    receive(stream, {
      type: 'done',
      content,
      ...(result !== undefined && { result }),
      ...(meta !== undefined && { meta }),
    })
  }

  async function readEvents(stream: WebAiStream, body: ReadableStream<Uint8Array> | null): Promise<void> {
    const reader = body?.getReader()
    stream.reader = reader
    // One decoder serves all the reads, because a character of several bytes may be split between
    // two pieces. The stream option holds back the unfinished bytes.
    const decoder = new TextDecoder()
    const parser = createParser({ onEvent: (frame) => receiveFrame(stream, frame) })
    while (reader && !stream.hasEnded) {
      const { done, value } = await overConnection(reader.read())
      // Checked after each read, before the bytes are used. When the session is over, the reading
      // stops without telling the page of an error.
      if (!(await settleFence(stream.fence))) return
      if (done) break
      parser.feed(decoder.decode(value, { stream: true }))
    }
    // The last frame may lack the blank line behind it.
    parser.feed(`${decoder.decode()}\n\n`)
    // Reached after a proper end too, where receive ignores it. It takes effect only when the body
    // ran out with no last event.
    fail(stream, CUT_OFF)
  }

  async function read(stream: WebAiStream, response: Response): Promise<void> {
    try {
      if (!(await settleFence(stream.fence))) return
      const isWhole = response.headers.get('content-type')?.includes('application/json')
      await (isWhole ? readWhole(stream, response) : readEvents(stream, response.body))
    } catch (error) {
      if (await settleFence(stream.fence)) fail(stream, errorMessage(error))
    } finally {
      // Set before the teardown, which otherwise would not remember a stream whose end was never
      // told.
      stream.isSettled = true
      void tearDown(stream)
    }
  }

  async function open(stream: WebAiStream, mode: GatewayMode): Promise<Response> {
    const { id: streamId, task, fence, abort } = stream
    // Stored on the stream at once, so that a teardown during the request can give the turn back.
    stream.endTurn = await takeLongTurn(abort.signal)
    const options = {
      method: 'POST',
      headers: { 'content-type': 'application/json', accept: 'text/event-stream, application/json' },
      body: JSON.stringify({ ...gatewayBody(task, mode), streamId }),
      projectId: task.projectId,
      signal: abort.signal,
    }
    const response = await rawRequest('/api/vq-web/ai/stream', options, fence)
    stream.response = response
    // Any other status, even another successful one, is an error. The body is read first, so a
    // failure raised by that reading takes precedence over the bare status.
    if (response.status === 200) return response
    await readRawJson(response, fence)
    throw new Error(`HTTP ${response.status}`)
  }

  // Makes the start call for a mode. Both modes use the same address and the same reading; they
  // differ only in the mode sent in the body.
  const start =
    (mode: GatewayMode): PlatformApi['startAiStream'] =>
    async (payload) => {
      const fence = { ...captureFence(), waitForAuthChange: true }
      if (!isFenceValid(fence)) return staleResult()
      const id = `web-stream-${++count}-${Date.now()}`
      const task = readWebAiTask(payload)
      const abort = new AbortController()
      const stream: WebAiStream = { id, task, fence, abort, content: '', hasEnded: false, isSettled: false }
      // Entered before the request is opened, so that cancelTask and reset also reach a stream
      // that is still waiting for its turn.
      live.set(id, stream)
      try {
        const response = await open(stream, mode)
        // The page must hold the id before the first event comes.
        stream.startTimer = setTimeout(() => read(stream, response))
        return ok({ streamId: id })
      } catch (error) {
        await tearDown(stream)
        // It may have been given only after the stream was torn down.
        stream.endTurn?.()
        return failed(error)
      }
    }

  const members = {
    startAiStream: start('stream'),
    startAiAgentStream: start('agent'),

    async stopAiStream(payload) {
      const { streamId, reason } = asRecord(payload)
      const id = asText(streamId)
      // A stream of an earlier session is reported as settled without asking the backend, since no
      // name is left to send.
      if (remembered.has(id) && remembered.get(id) === undefined) return ok({ settled: true, alreadySettled: true })
      const stream = live.get(id)
      const fence = stream?.fence ?? captureFence()
      if (!isFenceValid(fence)) return staleResult()
      if (!stream && !remembered.has(id)) return failed('Unknown AI stream')
      // Read before cancel, which sets isSettled itself. Taken later, it would call each stopped
      // stream already settled.
      const alreadySettled = !stream || stream.isSettled
      if (stream) {
        cancel(stream)
        await tearDown(stream)
      }
      // The backend's name is preferred, from the live stream or from memory. The local id serves
      // as the last resort, as it was sent with the request.
      const body = { streamId: stream?.remoteId || remembered.get(id) || id, reason }
      const answer = await request('/api/vq-web/ai/cancel', 'POST', body, undefined, fence)
      return answer.ok ? ok({ settled: true, ...(alreadySettled && { alreadySettled }) }) : failure(answer)
    },
  } satisfies WebMembers

  return {
    members,
    async cancelTask(key: string): Promise<void> {
      // Copied into an array first, because each teardown removes its stream from the map.
      const streams = [...live.values()].filter(({ task }) => task.key === key)
      await Promise.all(
        streams.map((stream) => {
          cancel(stream)
          return tearDown(stream)
        }),
      )
    },
    /** The pages learn that their streams have ended, but nothing more of the session that is over. */
    reset(tell: Notify): void {
      for (const id of remembered.keys()) remembered.set(id, undefined)
      for (const stream of live.values()) {
        // Remembered without a name before the teardown, which then leaves the entry alone. A
        // later stop from the page is thus answered as settled.
        remember(stream.id)
        cancel(stream, tell)
        void tearDown(stream, sessionChangedError())
      }
    },
  }
}
