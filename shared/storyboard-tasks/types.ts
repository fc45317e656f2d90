import type { z } from 'zod'
import { isStoryboardSkillContentVersionAtLeast, STORYBOARD_45S_MIN_SKILL_VERSION } from '../storyboard/skill-version'
import { isOneOf } from '../values'
import type { storyboardMutationSchema, storyboardOverviewSchema, storyboardTaskSchema } from './protocol'

export type StoryboardTask = z.infer<typeof storyboardTaskSchema>
export type StoryboardOverview = z.infer<typeof storyboardOverviewSchema>
export type StoryboardMutation = z.infer<typeof storyboardMutationSchema>
export type StoryboardMutationOf<Action> = Extract<StoryboardMutation, { action: Action }>

export const isActiveStoryboardTask = ({ status }: StoryboardTask) => isOneOf(status, ['queued', 'pending', 'running'])

/** Whether a task shows that the operation has reached it, also when its answer was lost. */
export function confirmsStoryboardMutation(task: StoryboardTask, mutation: StoryboardMutation): boolean {
  const { chapterId, operationId } = mutation
  if (task.chapterId !== chapterId) return false
  if (mutation.action === 'start') return task.operationId === operationId
  return task.id === mutation.taskId && task.lastOperationId === operationId
}

/** Why a storyboard of this duration cannot be started; empty when it can. */
export function webStoryboardDurationBlockReason(
  duration: number,
  overview?: Pick<StoryboardOverview, 'supportedDurations' | 'skill'> | null,
): string {
  if (duration !== 45) return ''
  if (!overview?.supportedDurations?.includes(45)) {
    return '当前云端分镜服务尚未声明支持 45 秒，请等待服务升级或选择其他时长。'
  }
  if (isStoryboardSkillContentVersionAtLeast(overview.skill?.version, STORYBOARD_45S_MIN_SKILL_VERSION)) return ''
  return `45 秒分镜需要内容版本 v${STORYBOARD_45S_MIN_SKILL_VERSION} 或更高的自动分镜 Skill，请先更新项目导入的 Skill。`
}
