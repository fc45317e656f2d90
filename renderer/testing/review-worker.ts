import type { ReviewReply, ReviewRequest } from '@renderer/store/review-drafts/messages'
import { vi } from 'vitest'

type Serve = (request: ReviewRequest & { id: number }) => Promise<ReviewReply>

/** Stands in for the worker of the review drafts. Without `serve` it keeps nothing, and needs no clock. */
export function installReviewWorker(serve: Serve = async ({ id }) => ({ id, success: true })): void {
  vi.stubGlobal(
    'Worker',
    class {
      onmessage?: (event: { data: ReviewReply }) => void
      postMessage = async (request: Parameters<Serve>[0]) => this.onmessage?.({ data: await serve(request) })
    },
  )
}
