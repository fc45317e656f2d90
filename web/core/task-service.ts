import type { TaskAnswer } from '@shared/channels/web-edition'
import { isOneOf, isRecord } from '@shared/values'
import type { WebResult } from '../transport/http-error'
import type { WebContext } from './context'
import type { Fence } from './session-scope'

interface ServiceTerms {
  path: string
  /** When the service has given no reason. */
  failure: string
  /** For an answer that is not what was asked for. */
  mismatch: string
  /** Whether a refusal says for certain that nothing was changed. */
  isRefusal(answer: WebResult & { ok: false }): boolean
}

interface TaskRequest<Result> {
  projectId: string
  fence: Fence
  query?: string
  /** The body of a change. Without it the request only reads. */
  change?: object
  accepts(result: unknown): Result | undefined
}

/**
 * A service whose tasks go on without the page. A request is done, refused, or, when a change got no proper answer,
 * unknown: then it is not sent again as a new one, but looked for among the tasks.
 */
export function createTaskService({ request }: WebContext, terms: ServiceTerms) {
  return async <Result>(asked: TaskRequest<Result>): Promise<TaskAnswer<Result>> => {
    const { projectId, fence, query, change, accepts } = asked
    const path = query ? `${terms.path}?${query}` : terms.path
    const answer = await request(path, change ? 'POST' : 'GET', change, projectId, fence)
    if (!answer.ok) {
      const accessLost = isOneOf(answer.status, [401, 403, 404])
      const isUnknown = change !== undefined && !accessLost && !terms.isRefusal(answer)
      return {
        success: false,
        error: answer.error.message || terms.failure,
        ...(isUnknown && { unknown: true }),
        ...(accessLost && { accessLost }),
      }
    }
    const { data } = answer
    const result = isRecord(data) && data.success === true ? accepts(data.result) : undefined
    if (result !== undefined) return { success: true, result }
    return { success: false, error: terms.mismatch, ...(change && { unknown: true }) }
  }
}
