import { assetFolderOwner, type MovePath } from '@shared/copies/remap'
import { listAssetPaths, remapWorkspaceAssetPaths } from '@shared/copies/remap-paths'
import type { ProjectRecord } from '@shared/projects/types'
import { normalizeProjectWorkspaceData } from '@shared/workspace/normalize'
import type { ProjectWorkspace } from '@shared/workspace/types'

export function remapProjectAssetPathsInWorkspace(
  workspace: ProjectWorkspace,
  { id, projectKind }: ProjectRecord,
  move: MovePath,
): ProjectWorkspace {
  return normalizeProjectWorkspaceData(remapWorkspaceAssetPaths(workspace, id, move), { projectKind })
}

/** The other projects in whose folders files of this one lie. */
export function collectForeignProjectAssetIds(project: ProjectRecord, workspace: ProjectWorkspace): Set<string> {
  const owners = listAssetPaths(project, workspace).flatMap((path) => assetFolderOwner(path) ?? [])
  return new Set(owners.filter((id) => id !== project.id))
}
