import type { WebContext } from './core/context'
import type { MembersOf } from './members'

export function createAiMembers(_context: WebContext): MembersOf<'ai'> {
  return {}
}
