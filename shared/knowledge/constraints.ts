import type { KnowledgeDocument } from './types'

/** What makes a knowledge document one of its project's constraints. */
export const CONSTRAINT_MARK = { sourceType: 'canon-fact', sourceLabel: 'global-constraint' } as const

/** Of the item that tells a run of all of them at once. */
export const CONSTRAINTS_ID = 'project-constraints'

export function isProjectConstraint({ sourceType, sourceLabel }: KnowledgeDocument): boolean {
  return sourceType === CONSTRAINT_MARK.sourceType && sourceLabel === CONSTRAINT_MARK.sourceLabel
}
