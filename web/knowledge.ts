import type { WebContext } from './core/context'
import { createCorpusMembers } from './corpus'
import { createDocumentMembers } from './documents'
import type { MembersOf } from './members'
import { createReviewMembers } from './reviews'
import { createSkillMembers } from './skills'

export function createKnowledgeMembers(context: WebContext): MembersOf<'knowledge'> {
  return {
    ...createDocumentMembers(context),
    ...createReviewMembers(context),
    ...createCorpusMembers(context),
    ...createSkillMembers(context),
  }
}
