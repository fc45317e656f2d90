import { renamedIn } from '@shared/episodes/name-index'
import { mergeAssetExtractionRecords, unreadChapters } from '@shared/extraction/state'
import type { AssetExtractionRecord, AssetExtractionType } from '@shared/extraction/types'
import type { StoreCore } from '../core'

/** Which version of each chapter was last read for characters, scenes and props. */
export function createExtractionLedger(core: StoreCore) {
  const { selectedProjectId } = core.state

  /** Those that are new, or have changed since. */
  function getPendingAssetExtractionChapters<Chapter extends { id: string; text: string }>(
    assetType: AssetExtractionType,
    chapters: readonly Chapter[],
  ): Chapter[] {
    const workspace = core.workspaces.getProjectWorkspace(selectedProjectId.value)
    return unreadChapters(workspace.assetExtractionState, assetType, chapters, renamedIn(workspace))
  }

  function markAssetExtractionChapters(
    assetType: AssetExtractionType,
    records: readonly AssetExtractionRecord[],
    projectId = selectedProjectId.value,
  ): void {
    if (!records.length) return
    const copies = records.map((record) => ({ ...record }))
    core.changeProject(projectId, (held) => ({
      ...held,
      assetExtractionState: mergeAssetExtractionRecords(held.assetExtractionState, assetType, copies),
    }))
  }

  return { getPendingAssetExtractionChapters, markAssetExtractionChapters }
}
