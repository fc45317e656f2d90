/*
 * Joins the streams, the single tasks and the cloud calls of the AI into one group of members. A
 * reset of the session resets both streams and tasks, so that neither goes on under the next
 * account. Stopping a task ends it on the page first and then tells the backend.
 */
import { asText } from '@shared/values'
import { createAiCloudMembers } from './ai/cloud'
import { createAiGeneration } from './ai/generation'
import { createAiStreams } from './ai/streams'
import type { WebContext } from './core/context'
import type { WebMembers } from './members'
import { setWebBillingProjectContext } from './transport/billing'

export function createAiMembers(context: WebContext) {
  const { captureFence, isFenceValid, request, cancelWaiting, ok, dataOf, failure, staleResult } = context
  const streams = createAiStreams(context)
  const generation = createAiGeneration(context)
  context.onSessionReset((notify) => {
    streams.reset(notify)
    generation.reset()
  })

  return {
    setBillingProject: setWebBillingProjectContext,
    ...generation.members,
    ...streams.members,
    ...createAiCloudMembers(context),

    /** By its id also a picture that is being made. */
    async cancelAiTask(id) {
      // Taken before the wait for the streams, so the request to the backend belongs to the
      // session in which the stop was asked for.
      const fence = captureFence()
      if (!isFenceValid(fence)) return staleResult()
      const clientTaskId = asText(id)
      cancelWaiting(clientTaskId)
      generation.cancelTask(clientTaskId)
      await streams.cancelTask(clientTaskId)
      const answer = await request('/api/vq-web/ai/cancel', 'POST', { clientTaskId }, undefined, fence)
      return answer.ok ? ok(dataOf(answer.data)) : failure(answer)
    },
  } satisfies WebMembers
}
