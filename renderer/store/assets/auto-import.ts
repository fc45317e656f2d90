import { isProjectVisibleForActiveTeam } from '@shared/cloud/project-sync'
import { type AssetAutoPlan, applyAssetAutoPlanToWorkspace } from '@shared/extraction/auto-plan'
import { copyAssetAutoReceipt, getScopedAssetAutoReceipt } from '@shared/extraction/receipts'
import type { AssetAutoReceipt, AssetExtractionRecord, AssetExtractionType } from '@shared/extraction/types'
import { computed } from 'vue'
import { sharedCloudSyncOverview } from '../cloud-projects'
import { sharedCloudSession } from '../cloud-session'
import type { StoreCore } from '../core'

/** Jobs belong to a user and a team, and so do the receipts of their imports. Empty while nobody is signed in. */
export const assetAutoScope = computed(() => {
  const session = sharedCloudSession.value
  return session ? JSON.stringify([session.user.id, session.activeTeamId ?? null]) : ''
})

/** Where the results of long-text jobs enter the open project. */
export function createAssetAutoImport({ state, workspaces }: StoreCore) {
  function isCurrentAssetAutoProject(projectId: string): boolean {
    const bindings = sharedCloudSyncOverview.value?.projects ?? []
    return (
      state.hasHydrated.value &&
      projectId === state.selectedProjectId.value &&
      workspaces.findProject(projectId) !== undefined &&
      isProjectVisibleForActiveTeam(projectId, bindings, sharedCloudSession.value)
    )
  }

  const currentWorkspace = (projectId: string) =>
    isCurrentAssetAutoProject(projectId) ? workspaces.findWorkspace(projectId) : undefined

  function assetAutoReceipt(assetType: AssetExtractionType): AssetAutoReceipt | undefined {
    const extractions = currentWorkspace(state.selectedProjectId.value)?.assetExtractionState
    const receipt = getScopedAssetAutoReceipt(extractions, assetType, assetAutoScope.value)
    return receipt && copyAssetAutoReceipt(receipt)
  }

  function reservedIds(idsElsewhere: readonly string[]): Set<string> {
    const assets = Object.values(state.projectWorkspaces.value).flatMap((held) => [
      ...held.characters,
      ...held.sceneFamilies,
      ...held.sceneLocations,
      ...held.propItems,
    ])
    return new Set([...idsElsewhere, ...[...state.projects.value, ...assets].map(({ id }) => id)])
  }

  /**
   * Schedules no save: the import saves itself, since it must know that it has. `idsElsewhere` are those of the assets in
   * all books, of which only some are in memory.
   */
  function applyAssetAutoPlan(
    projectId: string,
    assetType: AssetExtractionType,
    plan: AssetAutoPlan,
    processedChapters: readonly AssetExtractionRecord[],
    idsElsewhere: readonly string[],
  ): void {
    const held = currentWorkspace(projectId)
    if (!held) throw new Error('自动入库计划不属于当前作品')
    const scope = assetAutoScope.value
    const next = applyAssetAutoPlanToWorkspace(
      held,
      assetType,
      scope,
      plan,
      processedChapters,
      reservedIds(idsElsewhere),
    )
    if (next !== held) workspaces.updateProjectWorkspace(projectId, () => next)
  }

  return { isCurrentAssetAutoProject, assetAutoReceipt, applyAssetAutoPlan }
}
