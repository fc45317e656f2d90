import type { WebContext } from './core/context'
import type { MembersOf } from './members'

export function createAiMembers(context: WebContext): MembersOf<'ai'> {
  const { request, captureFence, isFenceValid, cancelWaiting, ok, failure, staleResult, dataOf } = context
  return {
    async cancelAiTask(clientTaskId) {
      const fence = captureFence()
      if (!isFenceValid(fence)) return staleResult()
      if (cancelWaiting(clientTaskId)) return { success: true }
      const answer = await request('/api/vq-web/ai/cancel', 'POST', { clientTaskId }, undefined, fence)
      return answer.ok ? ok(dataOf(answer.data)) : failure(answer)
    },
  }
}
