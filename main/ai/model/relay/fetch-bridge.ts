import { randomUUID } from 'node:crypto'
import { type Deferred, deferred } from '@shared/async/waits'
import { errorMessage } from '@shared/values'
import type { Fetch } from '../request-rewrite'
import { MAX_REQUEST_BYTES, type RelayAnswer, type RelayCall } from './messages'

const MAX_PENDING = 32
const MAX_RESPONSE_BYTES = 16 * 1024 * 1024
const STATUSES_WITHOUT_BODY = [204, 205, 304]

interface Relay {
  response: Deferred<Response>
  /** From the head on. */
  body?: ReadableStreamDefaultController<Uint8Array>
  receivedBytes: number
  clean(): void
}

const unsent = (message: string) => Object.assign(new Error(message), { requestNotSent: true })

export type LongTextFetchBridge = ReturnType<typeof createFetchBridge>

/** The utility's half. Read every response to its end or cancel it: a half-read one keeps a place in the host. */
export function createFetchBridge(send: (message: RelayCall) => void) {
  const pending = new Map<string, Relay>()

  function forget(id: string): void {
    pending.get(id)?.clean()
    pending.delete(id)
  }

  function abandon(id: string): void {
    forget(id)
    try {
      send({ type: 'http-abort', id })
    } catch {
      // Without a host there is no request left to end.
    }
  }

  function fail(id: string, error: unknown): void {
    const relay = pending.get(id)
    if (!relay) return
    relay.body?.error(error)
    relay.response.reject(error)
    abandon(id)
  }

  function openBody(id: string, relay: Relay): ReadableStream<Uint8Array> {
    return new ReadableStream<Uint8Array>({
      start(controller) {
        relay.body = controller
      },
      pull() {
        try {
          send({ type: 'http-pull', id })
        } catch (error) {
          fail(id, error instanceof Error ? error : new Error('父进程传输已退出'))
        }
      },
      cancel: () => abandon(id),
    })
  }

  function take(relay: Relay, answer: RelayAnswer): void {
    switch (answer.type) {
      case 'http-head': {
        const { id, status, headers } = answer
        if (relay.body) return
        if (status < 200 || status > 599 || STATUSES_WITHOUT_BODY.includes(status)) {
          throw new Error('模型响应状态不支持正文流')
        }
        relay.response.resolve(new Response(openBody(id, relay), { status, headers }))
        return
      }
      case 'http-chunk':
        if (!relay.body) throw new Error('模型传输在响应头之前发送了正文')
        relay.receivedBytes += answer.bytes.byteLength
        if (relay.receivedBytes > MAX_RESPONSE_BYTES) throw new Error('模型传输超过 16 MiB 有界预算')
        relay.body.enqueue(answer.bytes)
        return
      case 'http-end':
        if (!relay.body) throw new Error('模型传输在响应头之前结束')
        relay.body.close()
        forget(answer.id)
        return
      case 'http-error': {
        const { type: _type, id, message, ...fields } = answer
        fail(id, Object.assign(new Error(message), fields))
        return
      }
      default:
        throw new Error('模型传输协议无效')
    }
  }

  return {
    /** Of a request only the body and the signal count. */
    forJob(job: { id: string; projectId: string }, model: string): Fetch {
      return async (_address, { body, signal } = {}) => {
        if (typeof body !== 'string' || !body || Buffer.byteLength(body) > MAX_REQUEST_BYTES) {
          throw unsent('模型请求正文为空或超过 2 MiB')
        }
        if (pending.size >= MAX_PENDING) throw unsent('模型传输等待队列已满')
        const canceled = () => new DOMException('模型请求已取消', 'AbortError')
        if (signal?.aborted) throw canceled()

        const id = randomUUID()
        const response = deferred<Response>()
        const abort = () => fail(id, canceled())
        pending.set(id, { response, receivedBytes: 0, clean: () => signal?.removeEventListener('abort', abort) })
        signal?.addEventListener('abort', abort, { once: true })
        try {
          send({ type: 'http-request', id, jobId: job.id, projectId: job.projectId, model, body })
        } catch (error) {
          forget(id)
          throw error
        }
        return response.promise
      }
    },
    receive(answer: RelayAnswer): void {
      const relay = pending.get(answer.id)
      try {
        if (relay) take(relay, answer)
      } catch (error) {
        fail(answer.id, new Error(errorMessage(error, '模型传输协议无效')))
      }
    },
    close(): void {
      for (const id of [...pending.keys()]) fail(id, new Error('长文执行进程已停止'))
    },
  }
}
