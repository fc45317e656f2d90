import type { PlatformApi } from '@shared/channels'
import { createExternalJobMembers } from './canvas/external-jobs'
import { createCanvasMembers } from './canvas/members'
import type { WebContext } from './core/context'
import type { MembersOf } from './members'
import { createStoryboardTaskMembers } from './storyboard-tasks'

export function createStoryboardMembers(
  context: WebContext,
): MembersOf<'storyboards'> & Pick<PlatformApi, 'onVqCanvasEvent'> {
  const { request } = context
  return {
    ...createStoryboardTaskMembers(context),
    ...createCanvasMembers(context),
    ...createExternalJobMembers(context),
    async importCanvasStoryboard(storyboard) {
      const { projectId } = storyboard
      const answer = await request('/api/vq-web/canvas/storyboard-import', 'POST', storyboard, projectId)
      return { success: answer.ok, status: answer.status, ...(!answer.ok && { error: answer.error.message }) }
    },
  }
}
