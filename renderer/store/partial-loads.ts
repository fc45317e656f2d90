import { getPlatformBridgeOrNull, platformApi } from '@renderer/platform/api'
import { applyChange } from '@shared/changes/apply-change'
import { omitSupersededSceneFamilies } from '@shared/scenes/automatic-family'
import { onScopeDispose } from 'vue'
import type { StoreCore } from './core'

type ChangedAssetIds = Partial<Record<'characters' | 'scenes' | 'sceneFamilies' | 'props', readonly string[]>>

/**
 * Held records stay unless they are named as changed; those that only the load has are appended. `before` are the records
 * as the host was known to have them when it was asked: what the page has written or deleted since may have come too late.
 */
function mergeRecords<T extends { id: string }>(
  before: readonly T[] = [],
  held: T[],
  loaded: T[],
  changedIds: readonly string[] = [],
): T[] {
  const [known, arrived] = [before, loaded].map((records) => new Map(records.map((record) => [record.id, record])))
  const heldIds = new Set(held.map(({ id }) => id))
  function merged(own: T): T {
    const [base, now] = [known?.get(own.id), arrived?.get(own.id)]
    if (!now || !changedIds.includes(own.id)) return own
    return base ? applyChange<T, keyof T>(now, { base, own }, { late: 'stands' }).value : now
  }
  return [...held.map(merged), ...loaded.filter(({ id }) => !heldIds.has(id) && !known?.has(id))]
}

export function createPartialLoads({ state, workspaces, books, persistence, changeProject }: StoreCore) {
  /** Takes over the asset cards that the host wrote. Answers whether the store was changed. */
  async function refreshProjectAssets(projectId: string, changed: ChangedAssetIds = {}): Promise<boolean> {
    // A book that comes may have been read before they were written. One that nobody has asked for has time.
    if (books.isOnItsWay(projectId)) await books.ensureProjectWorkspace(projectId)
    if (!workspaces.findWorkspace(projectId)) return false
    const epoch = state.webWorkspaceEpoch.value
    const agreed = persistence.agreedWorkspace(projectId)
    const before = agreed && workspaces.normalizeWorkspaceForProject(projectId, agreed)
    // Without `partial` the host would take the whole answer for known here, and the next save would delete the rest.
    const answer = await platformApi
      .loadWorkspace({ partial: true, projectId, takesDigests: true })
      .catch(() => undefined)
    const stored = answer?.success ? answer.payload.workspaces[projectId] : undefined
    if (!stored || epoch !== state.webWorkspaceEpoch.value || !workspaces.findWorkspace(projectId)) return false

    const loaded = workspaces.normalizeWorkspaceForProject(projectId, stored)
    return changeProject(projectId, (held) => {
      const sceneLocations = mergeRecords(
        before?.sceneLocations,
        held.sceneLocations,
        loaded.sceneLocations,
        changed.scenes,
      )
      const families = mergeRecords(
        before?.sceneFamilies,
        held.sceneFamilies,
        loaded.sceneFamilies,
        changed.sceneFamilies,
      )
      return {
        ...held,
        characters: mergeRecords(before?.characters, held.characters, loaded.characters, changed.characters),
        sceneLocations,
        sceneFamilies: omitSupersededSceneFamilies(families, sceneLocations),
        propItems: mergeRecords(before?.propItems, held.propItems, loaded.propItems, changed.props),
      }
    })
  }

  // The store listens rather than a panel, which may be closed when a job ends.
  const unsubscribe = getPlatformBridgeOrNull()?.onDecompositionAssetsChanged?.(({ projectId, ids }) =>
    refreshProjectAssets(projectId, ids),
  )
  if (unsubscribe) onScopeDispose(unsubscribe)

  return { refreshProjectAssets }
}
