import {
  confirmsStoryboardMutation,
  type StoryboardMutation,
  type StoryboardTask,
  webStoryboardDurationBlockReason,
} from '@shared/storyboard-tasks/types'
import { isOneOf } from '@shared/values'
import type { WebContext } from './core/context'
import type { Fence } from './core/session-scope'
import { createTaskService } from './core/task-service'
import type { WebMembers } from './members'

/** The forms of the answers, which only those who use the service need. */
const forms = () => import('@shared/storyboard-tasks/protocol')

export function createStoryboardTaskMembers(context: WebContext) {
  const { captureFence, isFenceValid, queryString, staleResult } = context
  const ask = createTaskService(context, {
    path: '/api/vq-web/storyboards',
    failure: '云端分镜请求失败',
    mismatch: '云端分镜响应无法核对',
    isRefusal: ({ status }) => isOneOf(status, [400, 409, 422, 429]),
  })

  /** For a page whose account has changed the scope of its operations has ended, whatever became of them. */
  const send: typeof ask = async (asked) => {
    const stale = { ...staleResult(), accessLost: true }
    if (!isFenceValid(asked.fence)) return stale
    const answer = await ask(asked)
    return isFenceValid(asked.fence) ? answer : stale
  }

  async function list(projectId: string, chapterId: string, fence: Fence) {
    const { storyboardOverviewSchema } = await forms()
    return send({
      ...{ projectId, fence, query: queryString({ projectId, chapterId }) },
      accepts(result) {
        const overview = storyboardOverviewSchema.safeParse(result).data
        if (!overview) return undefined
        const ids = [...overview.tasks.map((task) => task.chapterId), overview.chapter?.id ?? chapterId]
        return ids.every((id) => id === chapterId) ? overview : undefined
      },
    })
  }

  async function sendTask(
    { projectId, chapterId }: Pick<StoryboardMutation, 'projectId' | 'chapterId'>,
    request: { fence: Fence; query?: string; change?: StoryboardMutation },
    isMeant: (task: StoryboardTask) => boolean,
  ) {
    const { storyboardTaskSchema } = await forms()
    return send({
      ...{ projectId, ...request },
      accepts(result) {
        const task = storyboardTaskSchema.safeParse(result).data
        return task?.chapterId === chapterId && isMeant(task) ? task : undefined
      },
    })
  }

  return {
    listStoryboards: (projectId, chapterId) => list(projectId, chapterId, captureFence()),

    getStoryboard: (projectId, chapterId, taskId) =>
      sendTask(
        { projectId, chapterId },
        { fence: captureFence(), query: queryString({ projectId, chapterId, taskId }) },
        ({ id }) => id === taskId,
      ),

    async mutateStoryboard(mutation) {
      const fence = captureFence()
      if (mutation.action === 'start' && mutation.options.duration === 45) {
        const overview = await list(mutation.projectId, mutation.chapterId, fence)
        if (!overview.success) return overview
        const { skill } = overview.result
        const reason = webStoryboardDurationBlockReason(45, overview.result)
        if (reason) return { success: false, error: reason }
        if (skill?.version !== mutation.skillVersion)
          return { success: false, error: '云端分镜 Skill 版本已变更，请刷新配置后重试。' }
      }
      return sendTask(mutation, { fence, change: mutation }, (task) => confirmsStoryboardMutation(task, mutation))
    },
  } satisfies WebMembers
}
