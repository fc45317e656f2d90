/*
 * Sends typed requests from the canvas page to the host. The member picks the request and answer
 * types at compile time, and the channel name and fallback text at run time. A caller tests
 * `success` and needs no catch for a rejected request.
 */
import type { PageHost } from '@desktop/wire'
import { canvasRequests } from '@shared/channels/canvas'
import { diagnosticsRequests } from '@shared/channels/diagnostics'
import { errorMessage } from '@shared/values'

const REQUESTS = { ...canvasRequests, recordPerformanceEvents: diagnosticsRequests.recordPerformanceEvents }

type Requests = typeof REQUESTS
type Member = keyof Requests
type Types<M extends Member> = NonNullable<Requests[M]['types']>

export type AnswerTo<M extends Member> = Types<M>['answer']

/** Asks a channel of the host. A request that breaks off is answered as a failure too. */
export type AskHost = <M extends Member>(member: M, request?: Types<M>['request']) => Promise<AnswerTo<M>>

export function createAskHost(host: PageHost): AskHost {
  return async <M extends Member>(member: M, request?: Types<M>['request']) => {
    const { name, fallback } = REQUESTS[member]
    const answer = await host
      .invoke(name, request)
      .catch((error: unknown) => ({ success: false, error: errorMessage(error, fallback) }))
    // The cast checks nothing at run time: the type holds only as far as the host keeps to the
    // channel table.
    return answer as AnswerTo<M>
  }
}
