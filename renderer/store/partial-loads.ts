import { getPlatformBridgeOrNull, platformApi } from '@renderer/platform/api'
import { omitSupersededSceneFamilies } from '@shared/scenes/automatic-family'
import { onScopeDispose } from 'vue'
import type { StoreCore } from './core'

export type ChangedAssetIds = Partial<Record<'characters' | 'scenes' | 'sceneFamilies' | 'props', readonly string[]>>

/** Held records stay unless they are named as changed; those that only the load has are appended. */
function mergeRecords<T extends { id: string }>(held: T[], loaded: T[], changedIds: readonly string[] = []): T[] {
  const loadedById = new Map(loaded.map((record) => [record.id, record]))
  const heldIds = new Set(held.map(({ id }) => id))
  return [
    ...held.map((record) => (changedIds.includes(record.id) ? (loadedById.get(record.id) ?? record) : record)),
    ...loaded.filter(({ id }) => !heldIds.has(id)),
  ]
}

export function createPartialLoads({ state, workspaces, books, changeProject }: StoreCore) {
  /** Takes over the asset cards that the host wrote. Answers whether the store was changed. */
  async function refreshProjectAssets(projectId: string, changed: ChangedAssetIds = {}): Promise<boolean> {
    // A book that comes may have been read before they were written. One that nobody has asked for has time.
    if (books.isOnItsWay(projectId)) await books.ensureProjectWorkspace(projectId)
    if (!workspaces.findWorkspace(projectId)) return false
    const epoch = state.webWorkspaceEpoch.value
    // Without `partial` the host would take the whole answer for known here, and the next save would delete the rest.
    const answer = await platformApi
      .loadWorkspace({ partial: true, projectId, takesDigests: true })
      .catch(() => undefined)
    const stored = answer?.success ? answer.payload.workspaces[projectId] : undefined
    if (!stored || epoch !== state.webWorkspaceEpoch.value || !workspaces.findWorkspace(projectId)) return false

    const loaded = workspaces.normalizeWorkspaceForProject(projectId, stored)
    return changeProject(projectId, (held) => {
      const sceneLocations = mergeRecords(held.sceneLocations, loaded.sceneLocations, changed.scenes)
      const families = mergeRecords(held.sceneFamilies, loaded.sceneFamilies, changed.sceneFamilies)
      return {
        ...held,
        characters: mergeRecords(held.characters, loaded.characters, changed.characters),
        sceneLocations,
        sceneFamilies: omitSupersededSceneFamilies(families, sceneLocations),
        propItems: mergeRecords(held.propItems, loaded.propItems, changed.props),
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
