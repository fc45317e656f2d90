import { assetFolderOwner, type MovePath } from '@shared/projects/copy-remap'
import { remapWorkspaceAssetPaths } from '@shared/projects/copy-remap-paths'
import { normalizeProjectSummary } from '@shared/projects/normalize'
import type { ProjectRecord } from '@shared/projects/types'
import { normalizeProjectWorkspaceData } from '@shared/workspace/normalize'
import type { ProjectWorkspace } from '@shared/workspace/types'

/** Points the covers that lie in the source's folder at the project's own. */
export function remapProjectAssetPathsInSummary(project: ProjectRecord, move: MovePath) {
  return normalizeProjectSummary({
    ...project,
    cover: move(project.cover),
    coverHistory: project.coverHistory.map((item) => ({ ...item, cover: move(item.cover) })),
  })
}

export function remapProjectAssetPathsInWorkspace(
  workspace: ProjectWorkspace,
  { id, projectKind }: ProjectRecord,
  move: MovePath,
): ProjectWorkspace {
  return normalizeProjectWorkspaceData(remapWorkspaceAssetPaths(workspace, id, move), { projectKind })
}

/** The other projects in whose folders this one's covers and pictures of characters, scenes and props lie. */
export function collectForeignProjectAssetIds(project: ProjectRecord, workspace: ProjectWorkspace): Set<string> {
  const paths = [
    project.cover,
    ...project.coverHistory.map(({ cover }) => cover),
    ...workspace.characters.flatMap(({ avatar, characterImages, appearanceVariants }) => [
      avatar,
      ...characterImages,
      ...appearanceVariants.flatMap(({ images }) => images),
    ]),
    ...workspace.sceneLocations.flatMap((scene) => [...scene.sceneImages, ...scene.colorPaletteImages]),
    ...workspace.propItems.flatMap(({ propImages }) => propImages),
  ]
  const owners = paths.flatMap((path) => assetFolderOwner(path) ?? [])
  return new Set(owners.filter((id) => id !== project.id))
}
