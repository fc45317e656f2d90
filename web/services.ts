import type { WebContext } from './core/context'
import type { MembersOf } from './members'

export function createServiceMembers(_context: WebContext): MembersOf<'services'> {
  return {}
}
