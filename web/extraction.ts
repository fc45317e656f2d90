import type { WebContext } from './core/context'
import type { MembersOf } from './members'

export function createExtractionMembers(_context: WebContext): MembersOf<'extraction'> {
  return {}
}
