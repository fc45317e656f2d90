import type { ChapterRecord } from '@shared/chapters/types'
import type { CharacterRecord } from '@shared/characters/types'
import { withChangedFiles } from '@shared/images/file-fields'
import { slashedPath } from '@shared/images/references'
import { normalizeProjectSummary } from '@shared/projects/normalize'
import type { ProjectRecord } from '@shared/projects/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { type EntityIdMap, isFolderName, type MovePath } from './remap'

const ENTITY_FILE = /^assets\/projects\/([^/]+)\/([^/]+)\/([^/]+)\//

function moveCharacter(character: CharacterRecord, move: MovePath): CharacterRecord {
  const assetCompliance = Object.entries(character.assetCompliance).map(([image, entry]) => [move(image), entry])
  return { ...withChangedFiles('character', character, move), assetCompliance: Object.fromEntries(assetCompliance) }
}

function moveChapter(chapter: ChapterRecord, move: MovePath): ChapterRecord {
  const { overrides } = withChangedFiles(
    'chapter_asset_association',
    { overrides: chapter.assetAssociationOverrides },
    move,
  )
  return { ...chapter, assetAssociationOverrides: overrides }
}

/**
 * Points every asset path of a normalized workspace at the target project's files. For a copy this comes after
 * `remapWorkspaceEntityIds` and before the next normalization, which drops voices that lie in another's folder.
 */
export function remapWorkspaceAssetPaths(
  workspace: ProjectWorkspace,
  targetProjectId: string,
  move: MovePath,
): ProjectWorkspace {
  return {
    ...workspace,
    visualStyleProfile: withChangedFiles('visual_style_profile', workspace.visualStyleProfile, move),
    characters: workspace.characters.map((character) => moveCharacter(character, move)),
    sceneFamilies: withChangedFiles('scene_family', workspace.sceneFamilies, move),
    sceneLocations: withChangedFiles('scene_location', workspace.sceneLocations, move),
    propItems: withChangedFiles('prop_item', workspace.propItems, move),
    chapters: workspace.chapters.map((chapter) => moveChapter(chapter, move)),
    aiRuns: workspace.aiRuns.map((run) => ({ ...run, projectId: targetProjectId })),
  }
}

/** Points the covers that lie in the source's folder at the project's own. */
export function remapProjectAssetPathsInSummary(project: ProjectRecord, move: MovePath): ProjectRecord {
  return withChangedFiles('project', normalizeProjectSummary(project), move)
}

/** Every value that stands where a path belongs, whatever it holds. */
export function listAssetPaths(project: ProjectRecord, workspace: ProjectWorkspace): string[] {
  const paths: string[] = []
  const note: MovePath = (path) => {
    paths.push(path)
    return path
  }
  remapProjectAssetPathsInSummary(project, note)
  remapWorkspaceAssetPaths(workspace, project.id, note)
  return paths
}

/**
 * Whose copies the files of another project become: from the id that names their folder there to that of the record that
 * lists them here. An imported record has an id of its own.
 */
export function borrowersOf(workspace: ProjectWorkspace, lenderId: string): EntityIdMap {
  const borrowers = new Map<string, string>()
  const noteFor =
    (folder: string, { id }: { id: string }): MovePath =>
    (path) => {
      const [, projectId, kind, entityId = ''] = ENTITY_FILE.exec(slashedPath(path)) ?? []
      const isBorrowed = projectId === lenderId && kind === folder
      if (isBorrowed && isFolderName(id) && !borrowers.has(entityId)) borrowers.set(entityId, id)
      return path
    }
  for (const character of workspace.characters) moveCharacter(character, noteFor('characters', character))
  for (const scene of workspace.sceneLocations) withChangedFiles('scene_location', scene, noteFor('scenes', scene))
  for (const family of workspace.sceneFamilies) withChangedFiles('scene_family', family, noteFor('scenes', family))
  for (const prop of workspace.propItems) withChangedFiles('prop_item', prop, noteFor('props', prop))
  for (const chapter of workspace.chapters) moveChapter(chapter, noteFor('episodes', chapter))
  return borrowers
}
