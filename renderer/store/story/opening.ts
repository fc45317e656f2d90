import { type MergedOpening, mergeStoryOpening } from '@shared/opening/merge-opening'
import type { StoryOpeningResult } from '@shared/opening/types'
import type { StoreCore } from '../core'
import { resolveVolumeId } from '../core/lists'

export function createOpeningMerge({ state, workspaces, changeProject }: StoreCore) {
  /** Answers nothing when the project is gone. */
  function applyStoryOpeningResult(
    result: StoryOpeningResult,
    projectId = state.selectedProjectId.value,
    volumeId = state.activeWorkflowVolumeId.value,
  ): Omit<MergedOpening, 'workspace'> | undefined {
    const held = workspaces.getProjectWorkspace(projectId)
    const context = workspaces.getChapterContext(projectId)
    const { workspace, ...outcome } = mergeStoryOpening(
      held,
      result,
      context,
      resolveVolumeId(held.outlineVolumes, volumeId),
    )
    // Its plots were made for the chapters that are there, whatever it calls them.
    return changeProject(projectId, () => workspaces.withLinks(projectId, held, workspace)) ? outcome : undefined
  }

  return { applyStoryOpeningResult }
}
