import type { CloudScope } from '@shared/cloud/types'
import { asRecord, isOneOf, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import { readJson } from '../../answers'
import type { CloudFetch } from '../../fetch'
import { firstText, recoverableDesktopImageOutputs } from '../answer'
import { refusedImageRequest } from '../errors'
import { IMAGE_GATEWAY_PATH, IMAGE_TARGET_TYPES } from '../types'

const REPAIRED_OUTPUT_COUNT = 4

export function fetchImageTaskPage(
  cloudFetch: CloudFetch,
  query: Record<string, string>,
  expectedScope?: CloudScope,
): Promise<Response> {
  const path = `${IMAGE_GATEWAY_PATH}/tasks?${new URLSearchParams(query)}`
  return cloudFetch(path, { headers: { Accept: 'application/json' } }, { expectedScope })
}

async function readTargetedTasks(response: Response, failure: string) {
  if (!response.ok) throw await refusedImageRequest(failure, response)
  const { tasks, nextCursor, checkpointCursor } = asRecord(await readJson(response))
  return {
    tasks: recordList(tasks).filter(({ targetType }) => isOneOf(targetType, IMAGE_TARGET_TYPES)),
    nextCursor: trimmedText(nextCursor),
    checkpointCursor,
  }
}

/** The finished tasks that the cloud keeps for a project's characters, scenes and props. */
export function createImageTaskListings(defaultFetch: CloudFetch) {
  return {
    async listRecoverableDesktopImageTasks(project: string, cloudFetch = defaultFetch): Promise<UnknownRecord[]> {
      const projectId = project.trim()
      if (!projectId) return []
      const tasks: UnknownRecord[] = []
      // The first page has the empty cursor, so a last page without one ends the listing as a repeated one does.
      const seen = new Set<string>()
      let cursor = ''
      while (!seen.has(cursor)) {
        seen.add(cursor)
        const response = await fetchImageTaskPage(cloudFetch, { projectId, limit: '200', ...(cursor && { cursor }) })
        const page = await readTargetedTasks(response, '查询待领取成功图片失败')
        tasks.push(...page.tasks)
        cursor = page.nextCursor
      }
      return tasks
    },

    /** A cursor holds for the account and team that it was given to. */
    async listNewRecoverableDesktopImageTasks(project: string, cursor = '', scope?: CloudScope) {
      const projectId = project.trim()
      const after = cursor.trim()
      if (!projectId) return { tasks: [], nextCursor: after }
      const query = { projectId, limit: '50', ...(after && { after }) }
      const response = await fetchImageTaskPage(defaultFetch, query, scope)
      const { tasks, checkpointCursor, nextCursor } = await readTargetedTasks(response, '查询新增成功图片失败')
      return { tasks, nextCursor: firstText(checkpointCursor, nextCursor, after) }
    },

    /** Has the cloud fetch again the four images of a task of which it kept only one. */
    async repairRecoverableDesktopImageTask(task: string, project: string, cloudFetch = defaultFetch) {
      const taskId = task.trim()
      const projectId = project.trim()
      if (!taskId || !projectId) throw new Error('修复云端图片任务缺少任务或项目 ID')
      const response = await cloudFetch(`${IMAGE_GATEWAY_PATH}/tasks/${encodeURIComponent(taskId)}/repair`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
        body: JSON.stringify({ projectId }),
      })
      if (!response.ok) throw await refusedImageRequest('修复云端 Midjourney 图片任务失败', response)
      const answer = asRecord(await readJson(response))
      const outputs = recoverableDesktopImageOutputs(answer)
      const outputCount = outputs.length
      if (answer.taskId !== taskId || outputCount !== REPAIRED_OUTPUT_COUNT || answer.outputCount !== outputCount) {
        throw new Error('修复云端 Midjourney 图片任务返回的结果不完整')
      }
      return { taskId, upstreamTaskId: trimmedText(answer.upstreamTaskId), outputCount, outputs }
    },
  }
}
