/*
 * Joins three groups of members, all built on the same context, into the one object that serves
 * storyboards. Where two groups share a name, the later spread wins.
 */
import type { PlatformApi } from '@shared/channels'
import { createExternalJobMembers } from './canvas/external-jobs'
import { createCanvasMembers } from './canvas/members'
import type { WebContext } from './core/context'
import type { MembersOf } from './members'
import { createStoryboardTaskMembers } from './storyboard-tasks'

export const createStoryboardMembers = (
  context: WebContext,
): MembersOf<'storyboards'> & Pick<PlatformApi, 'onVqCanvasEvent'> => ({
  ...createStoryboardTaskMembers(context),
  ...createCanvasMembers(context),
  ...createExternalJobMembers(context),
})
