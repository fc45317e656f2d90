import type { WebContext } from './core/context'
import type { MembersOf } from './members'

export function createKnowledgeMembers(_context: WebContext): MembersOf<'knowledge'> {
  return {}
}
