import { withTimeLimit } from '@shared/async/waits'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, asText, isOneOf, parseJson, type UnknownRecord } from '@shared/values'

/** Reasoning models can be silent for minutes. */
const WRITING_STREAM_IDLE_TIMEOUT_MS = 300_000

export const TERMINAL_EVENTS = ['response.completed', 'response.incomplete', 'response.failed']
const DATA_LINE = /^data:/m
const EMPTY_LINE = /\r?\n\r?\n/

const endsWithAny = (text: string, ...endings: string[]) => endings.some((ending) => text.trimEnd().endsWith(ending))

export type LogLifecycle = (event: string, details: UnknownRecord) => void

/** Reads along in an event stream to learn whether, and how, the answer has ended. */
class EndDetector {
  private readonly decoder = new TextDecoder()
  private unfinishedEvent = ''
  /** The last characters of the unfinished event, where half of an empty line may stand. */
  private tail = ''
  private terminal: UnknownRecord | undefined
  private receivedDone = false

  get hasEnded(): boolean {
    return this.receivedDone || Boolean(this.terminal)
  }

  /** A reader of event streams drops a last event that no empty line closes. */
  get lacksClosingLine(): boolean {
    return this.hasEnded && endsWithAny(this.unfinishedEvent, '}', '[DONE]')
  }

  /** A large event is looked at only when this chunk can have ended it, or it would cost quadratic time. */
  push(bytes: Uint8Array): void {
    const text = this.decoder.decode(bytes, { stream: true })
    const fresh = this.tail + text
    this.tail = fresh.slice(-3)
    this.unfinishedEvent += text
    if (EMPTY_LINE.test(fresh)) {
      const events = this.unfinishedEvent.split(EMPTY_LINE)
      this.unfinishedEvent = events.pop() ?? ''
      for (const event of events) this.inspect(event)
    }
    // Some lines send no empty line after the last event, and keep the connection open.
    const mayHaveEnded = !this.hasEnded && endsWithAny(text, '}', ']')
    if (mayHaveEnded && DATA_LINE.test(this.unfinishedEvent)) this.inspect(this.unfinishedEvent)
  }

  finish(): void {
    this.inspect(this.unfinishedEvent + this.decoder.decode())
  }

  describe(): UnknownRecord {
    const { type, response, error } = this.terminal ?? {}
    const failure = type === 'response.failed' ? asRecord(error ?? asRecord(response).error) : {}
    return {
      terminalEvent: type ?? null,
      incompleteReason: asText(asRecord(asRecord(response).incomplete_details).reason) || null,
      failureCode: asText(failure.code) || null,
      failureMessage: asText(failure.message) || null,
      receivedDone: this.receivedDone,
    }
  }

  private inspect(event: string): void {
    for (const line of event.split('\n')) {
      if (!line.startsWith('data:')) continue
      const data = line.slice('data:'.length).trim()
      if (data === '[DONE]') this.receivedDone = true
      const payload = asRecord(parseJson(data))
      if (isOneOf(payload.type, TERMINAL_EVENTS)) this.terminal = payload
    }
  }
}

interface ObservedCall {
  requestId: string
  model: string
  startedAt: number
  logLifecycle: LogLifecycle
  idleTimeoutMs?: number
  onChunk?(): void
}

/** The same events, ended at the answer's last event and failed when the cloud falls silent. */
export function observeWritingStream(response: Response, call: ObservedCall): Response {
  if (!response.body) return response
  const { requestId, model, startedAt, idleTimeoutMs = WRITING_STREAM_IDLE_TIMEOUT_MS } = call
  const log: LogLifecycle = (event, details) =>
    call.logLifecycle(event, { requestId, model, ...details, elapsedMs: Date.now() - startedAt })
  const silence = () => new Error(`写作流超过 ${Math.round(idleTimeoutMs / 1000)} 秒未收到数据`)
  const reader = response.body.getReader()
  const release = (reason?: unknown) => reader.cancel(reason).catch(() => {})
  const detector = new EndDetector()
  let isCanceled = false

  async function pull(controller: ReadableStreamDefaultController<Uint8Array>): Promise<void> {
    try {
      const { done, value } = await withTimeLimit(reader.read(), idleTimeoutMs, silence)
      if (isCanceled) return
      if (done) detector.finish()
      else {
        call.onChunk?.()
        detector.push(value)
        controller.enqueue(value)
        if (!detector.hasEnded) return
      }
      if (detector.lacksClosingLine) controller.enqueue(new TextEncoder().encode('\n\n'))
      log('cloud-stream-terminal', detector.describe())
      void release()
      controller.close()
    } catch (error) {
      void release(error)
      log('cloud-stream-observer-error', { error: getErrorMessage(error) })
      controller.error(error)
    }
  }

  function cancel(reason: unknown): Promise<void> {
    isCanceled = true
    return release(reason)
  }

  // Nothing is read ahead, so the idle time runs only while the consumer is waiting.
  const body = new ReadableStream<Uint8Array>({ pull, cancel }, { highWaterMark: 0 })
  return new Response(body, { status: response.status, statusText: response.statusText, headers: response.headers })
}
