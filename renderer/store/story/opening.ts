import { mergeStoryOpening, type OpeningCounts } from '@shared/opening/merge-opening'
import type { StoryOpeningResult } from '@shared/opening/types'
import type { StoreCore } from '../core'
import { resolveVolumeId } from '../core/lists'

export function createOpeningMerge({ state, workspaces, changeProject }: StoreCore) {
  /** Answers nothing when the project is gone. */
  function applyStoryOpeningResult(
    result: StoryOpeningResult,
    projectId = state.selectedProjectId.value,
    volumeId = state.activeWorkflowVolumeId.value,
  ): OpeningCounts | undefined {
    const held = workspaces.getProjectWorkspace(projectId)
    const context = workspaces.getChapterContext(projectId)
    const { workspace, counts } = mergeStoryOpening(
      held,
      result,
      context,
      resolveVolumeId(held.outlineVolumes, volumeId),
    )
    return changeProject(projectId, () => workspace) ? counts : undefined
  }

  return { applyStoryOpeningResult }
}
