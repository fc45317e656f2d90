import type { ChapterRecord } from '@shared/chapters/types'
import type { CharacterRecord, CharacterVoiceReference } from '@shared/characters/types'
import { slashedPath } from '@shared/images/references'
import { normalizeProjectSummary } from '@shared/projects/normalize'
import type { ProjectRecord } from '@shared/projects/types'
import type { PropItemRecord } from '@shared/props/types'
import type { SceneFamilyRecord, SceneLocationRecord } from '@shared/scenes/types'
import type { VisualStyleProfile } from '@shared/visual-style/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { type EntityIdMap, isFolderName, type MovePath } from './remap'

const ENTITY_FILE = /^assets\/projects\/([^/]+)\/([^/]+)\/([^/]+)\//

function moveStyle(style: VisualStyleProfile, move: MovePath): VisualStyleProfile {
  const palette = style.projectPalette
  return {
    ...style,
    references: style.references.map((reference) => ({
      ...reference,
      sourcePath: move(reference.sourcePath),
      cleanPath: move(reference.cleanPath),
    })),
    ...(palette && {
      projectPalette: {
        ...palette,
        imagePath: move(palette.imagePath),
        ...(palette.earlierCards && {
          earlierCards: palette.earlierCards.map((card) => ({ ...card, imagePath: move(card.imagePath) })),
        }),
      },
    }),
  }
}

function moveCharacter(character: CharacterRecord, move: MovePath): CharacterRecord {
  const moveVoice = (voice: CharacterVoiceReference) => ({ ...voice, audioPath: move(voice.audioPath) })
  return {
    ...character,
    avatar: move(character.avatar),
    characterImages: character.characterImages.map(move),
    assetCompliance: Object.fromEntries(
      Object.entries(character.assetCompliance).map(([image, entry]) => [move(image), entry]),
    ),
    appearanceVariants: character.appearanceVariants.map((look) => ({
      ...look,
      images: look.images.map(move),
      ...(look.drawnFrom && { drawnFrom: move(look.drawnFrom) }),
    })),
    voiceReference: character.voiceReference && moveVoice(character.voiceReference),
    voiceReferenceHistory: character.voiceReferenceHistory.map(moveVoice),
  }
}

const moveFamily = (family: SceneFamilyRecord, move: MovePath): SceneFamilyRecord => ({
  ...family,
  colorPaletteImages: family.colorPaletteImages.map(move),
})

const moveScene = (scene: SceneLocationRecord, move: MovePath): SceneLocationRecord => ({
  ...scene,
  sceneImages: scene.sceneImages.map(move),
  colorPaletteImages: scene.colorPaletteImages.map(move),
})

const moveProp = (prop: PropItemRecord, move: MovePath): PropItemRecord => ({
  ...prop,
  propImages: prop.propImages.map(move),
})

function moveChapter(chapter: ChapterRecord, move: MovePath): ChapterRecord {
  const { temporaryImages, cloudAssetRefs, imageOverrides } = chapter.assetAssociationOverrides
  const assetAssociationOverrides = {
    ...chapter.assetAssociationOverrides,
    temporaryImages: temporaryImages.map((image) => ({ ...image, path: move(image.path) })),
    cloudAssetRefs: cloudAssetRefs.map((ref) =>
      ref.localCachePath ? { ...ref, localCachePath: move(ref.localCachePath) } : ref,
    ),
    ...(imageOverrides && {
      imageOverrides: imageOverrides.map((choice) => ({ ...choice, imagePath: move(choice.imagePath) })),
    }),
  }
  return { ...chapter, assetAssociationOverrides }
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
    visualStyleProfile: workspace.visualStyleProfile && moveStyle(workspace.visualStyleProfile, move),
    characters: workspace.characters.map((character) => moveCharacter(character, move)),
    sceneFamilies: workspace.sceneFamilies.map((family) => moveFamily(family, move)),
    sceneLocations: workspace.sceneLocations.map((scene) => moveScene(scene, move)),
    propItems: workspace.propItems.map((prop) => moveProp(prop, move)),
    chapters: workspace.chapters.map((chapter) => moveChapter(chapter, move)),
    aiRuns: workspace.aiRuns.map((run) => ({ ...run, projectId: targetProjectId })),
  }
}

/** Points the covers that lie in the source's folder at the project's own. */
export function remapProjectAssetPathsInSummary(project: ProjectRecord, move: MovePath): ProjectRecord {
  const summary = normalizeProjectSummary(project)
  const coverHistory = summary.coverHistory.map((item) => ({ ...item, cover: move(item.cover) }))
  return { ...summary, cover: move(summary.cover), coverHistory }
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
  for (const scene of workspace.sceneLocations) moveScene(scene, noteFor('scenes', scene))
  for (const family of workspace.sceneFamilies) moveFamily(family, noteFor('scenes', family))
  for (const prop of workspace.propItems) moveProp(prop, noteFor('props', prop))
  for (const chapter of workspace.chapters) moveChapter(chapter, noteFor('episodes', chapter))
  return borrowers
}
