import type { WebContext } from './core/context'
import type { MembersOf } from './members'

export function createMediaMembers(_context: WebContext): MembersOf<'media'> {
  return {}
}
