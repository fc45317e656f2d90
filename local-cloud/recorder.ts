import type { IncomingHttpHeaders } from 'node:http'
import type { UnknownRecord } from '@shared/values'

export interface RecordedRequest {
  method: string
  /** The port at which it arrived. */
  port: number
  /** The user of this machine whose program asks, where the system tells. */
  peerUser: number | undefined
  /** Without the query. */
  path: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
  /** The body as it came. */
  bytes: Buffer
  text: string
  /** The body's JSON object; empty for any other body. */
  body: UnknownRecord
  /** The parts of a multipart body; empty for any other body. */
  form: FormData
  /** Of a writing request: the task type that its prompt names, and the texts of all its messages. */
  taskType: string
  prompt: string
  /** Settles when the exchange is over, and tells whether the client left before the answer's end. */
  ended: Promise<{ closedByClient: boolean }>
}

/** The beginning of a path, or a test. */
type RequestFilter = string | ((request: RecordedRequest) => boolean)

export function createRecorder() {
  const requests: RecordedRequest[] = []
  const watchers = new Set<() => void>()

  function record(request: RecordedRequest): void {
    requests.push(request)
    for (const watcher of watchers) watcher()
  }

  function requestsTo(filter: RequestFilter): RecordedRequest[] {
    return requests.filter(typeof filter === 'string' ? ({ path }) => path.startsWith(filter) : filter)
  }

  /** The `count`th matching request, whether it has arrived already or is still to come. */
  function waitForRequest(filter: RequestFilter, count = 1): Promise<RecordedRequest> {
    return new Promise((resolve) => {
      const look = () => {
        const found = requestsTo(filter)[count - 1]
        if (!found) return
        watchers.delete(look)
        resolve(found)
      }
      watchers.add(look)
      look()
    })
  }

  return { requests, record, requestsTo, waitForRequest }
}
