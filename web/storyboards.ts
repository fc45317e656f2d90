import type { WebContext } from './core/context'
import type { MembersOf } from './members'

export function createStoryboardMembers(_context: WebContext): MembersOf<'storyboards'> {
  return {}
}
