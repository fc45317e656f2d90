import type { WebContext } from './core/context'
import type { MembersOf } from './members'

export function createArchiveMembers(_context: WebContext): MembersOf<'archives'> {
  return {}
}
