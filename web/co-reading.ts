import { notifyWebAssetInvalidation } from '@renderer/platform/web-assets'
import type { TaskAnswer } from '@shared/channels/web-edition'
import { type CoReadingTask, confirmsCoReadingMutation } from '@shared/co-reading/types'
import { asRecord, isOneOf } from '@shared/values'
import type { WebContext } from './core/context'
import type { Fence } from './core/session-scope'
import { createTaskService } from './core/task-service'
import type { WebMembers } from './members'

/** The forms of the answers, which only those who use the service need. */
const forms = () => import('@shared/co-reading/protocol')

export function createCoReadingMembers(context: WebContext) {
  const { captureFence, isFenceValid, queryString } = context
  const send = createTaskService(context, {
    path: '/api/vq-web/co-reading',
    failure: '云端共读请求失败',
    mismatch: '云端共读响应无法核对',
    isRefusal: ({ status, data }) => isOneOf(status, [400, 405, 409, 422, 429]) && asRecord(data).success === false,
  })

  /** An approval has changed the cards of the work. */
  function toldOf(answer: TaskAnswer<CoReadingTask>, projectId: string, fence: Fence): TaskAnswer<CoReadingTask> {
    if (answer.success && answer.result.receipt) notifyWebAssetInvalidation(projectId, () => isFenceValid(fence))
    return answer
  }

  return {
    async listCoReading(projectId) {
      const fence = captureFence()
      const { coReadingOverviewSchema } = await forms()
      const accepts = (result: unknown) => coReadingOverviewSchema.safeParse(result).data
      return send({ projectId, fence, query: queryString({ projectId }), accepts })
    },
    async getCoReading(projectId, taskId) {
      const fence = captureFence()
      const { coReadingTaskSchema } = await forms()
      const accepts = (result: unknown) => {
        const task = coReadingTaskSchema.safeParse(result).data
        return task?.id === taskId ? task : undefined
      }
      return toldOf(
        await send({ projectId, fence, query: queryString({ projectId, taskId }), accepts }),
        projectId,
        fence,
      )
    },
    async mutateCoReading(mutation) {
      const { projectId } = mutation
      const fence = captureFence()
      const { coReadingTaskSchema } = await forms()
      const accepts = (result: unknown) => {
        const task = coReadingTaskSchema.safeParse(result).data
        return task && confirmsCoReadingMutation(task, mutation) ? task : undefined
      }
      return toldOf(await send({ projectId, fence, change: mutation, accepts }), projectId, fence)
    },
  } satisfies WebMembers
}
