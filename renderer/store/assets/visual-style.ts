import { replaceStyle } from '@shared/visual-style/profile-changes'
import type { VisualStyleProfile, VisualStyleScope } from '@shared/visual-style/types'
import { EMPTIED_PREFIX } from '@shared/workspace/picture-prefixes'
import type { StoreCore } from '../core'

export function createVisualStyle({ state, workspaces, changeProject }: StoreCore) {
  /** Applies `change` to the profile as it stands now. False when the project is gone or has no profile any more. */
  function updateVisualStyleProfileInProject(
    projectId: string,
    change: (profile: VisualStyleProfile) => VisualStyleProfile,
  ): boolean {
    const profile = workspaces.findWorkspace(projectId)?.visualStyleProfile
    if (profile)
      changeProject(projectId, (held) => ({ ...held, visualStyleProfile: replaceStyle(profile, change(profile)) }))
    return Boolean(profile)
  }

  function updateUnifiedPrefix(scope: VisualStyleScope, prefix: string): void {
    const written = prefix || EMPTIED_PREFIX
    changeProject(state.selectedProjectId.value, (held) => ({ ...held, [`${scope}UnifiedPrefix`]: written }))
  }

  return { updateVisualStyleProfileInProject, updateUnifiedPrefix }
}
