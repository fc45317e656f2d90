import type { ProjectWorkspace } from '@shared/workspace/types'
import { expandModules, type ProjectArchiveModule } from './modules'

/** The lists of cards, by the module that replaces them. */
const CARD_LISTS = {
  characters: ['characters'],
  scenes: ['sceneFamilies', 'sceneLocations'],
  props: ['propItems'],
} as const satisfies Partial<Record<ProjectArchiveModule, (keyof ProjectWorkspace)[]>>

export type CardModule = keyof typeof CARD_LISTS
export const CARD_MODULES: readonly CardModule[] = ['characters', 'scenes', 'props']

/** How many cards of the project an overwrite removes, since the archive does not have them. */
export function countRemovedCards(
  workspace: Pick<ProjectWorkspace, (typeof CARD_LISTS)[CardModule][number]>,
  archivedIds: readonly string[],
  modules: readonly ProjectArchiveModule[],
): number {
  const selected = expandModules(modules)
  const archived = new Set(archivedIds)
  const cards = CARD_MODULES.filter((module) => selected.has(module)).flatMap((module) =>
    CARD_LISTS[module].flatMap((list) => workspace[list].map(({ id }) => id)),
  )
  return cards.filter((id) => !archived.has(id)).length
}
