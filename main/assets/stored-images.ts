// Which stored pictures a request may name. A page sends paths, and only these are ever opened and sent on.
import { type ProjectAssetKind, projectAssetFolder } from '@main/asset-files/paths'
import { inferCharacterVisualForm } from '@shared/characters/form'
import type { CharacterVisualForm } from '@shared/characters/types'
import { parseCloudAssetMediaReference } from '@shared/images/references'
import type { AssetEntityType } from '@shared/images/types'
import { resolveExplicitSceneBaseId } from '@shared/scenes/asset-state'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { trimmedList } from '@shared/values'
import { isPathWithinProjectAssetDirectory } from '@shared/visual-style/references'
import type { ProjectWorkspace } from '@shared/workspace/types'

export type StoredImages = ReturnType<typeof storedImagesOf>

type ProjectAssets = Pick<
  ProjectWorkspace,
  'characters' | 'sceneLocations' | 'sceneFamilies' | 'propItems' | 'visualStyleProfile'
>

const byId = <T extends { id: string }>(records: T[] | undefined, id: string) =>
  records?.find((record) => record.id === id)

/** Every list is empty for a project or an entity that does not exist. */
export function storedImagesOf(projectId: string, project: ProjectAssets | undefined) {
  /** What lies in the entity's own folder, or in the team library of this very project. */
  function owned(kind: ProjectAssetKind, entityId: string, images: unknown): string[] {
    if (!entityId) return []
    const folder = projectAssetFolder({ projectId, kind, entityId })
    return trimmedList(images).filter(
      (image) =>
        isPathWithinProjectAssetDirectory(image, folder) ||
        parseCloudAssetMediaReference(image)?.projectId === projectId,
    )
  }

  function styleReferences(role: AssetEntityType): string[] {
    const { references = [], projectPalette } = project?.visualStyleProfile ?? {}
    const pictures = references
      .filter((reference) => reference.enabled && [role, 'shared'].includes(reference.role))
      .flatMap(({ id, cleanPath, sourcePath }) => owned('visual-style', id, [cleanPath || sourcePath]))
    const hasPalette = role === 'scene' && projectPalette?.enabled
    return hasPalette
      ? [...pictures, ...owned('visual-style', 'project-palette', [projectPalette.imagePath])]
      : pictures
  }

  const withPalettes = ({ id, sceneImages, colorPaletteImages }: SceneLocationRecord) =>
    owned('scene', id, [...sceneImages, ...colorPaletteImages])
  const scenesOf = (familyId: string) => project?.sceneLocations.filter((scene) => scene.familyId === familyId) ?? []
  const familyPalettes = (id: string) => owned('scene', id, byId(project?.sceneFamilies, id)?.colorPaletteImages)

  function sceneMedia(id: string): string[] {
    const scene = byId(project?.sceneLocations, id)
    if (!scene) return []
    // The base of a state is drawn on even after one of them has moved to another family.
    const base = byId(project?.sceneLocations, resolveExplicitSceneBaseId(scene))
    const relatives = [...(scene.familyId ? scenesOf(scene.familyId) : []), ...(base ? [base] : [])]
    const ofRelatives = relatives.flatMap((relative) => owned('scene', relative.id, relative.sceneImages))
    return [...withPalettes(scene), ...familyPalettes(scene.familyId), ...ofRelatives]
  }

  /** The entity's own pictures: what may be retouched. */
  function images(kind: AssetEntityType, id: string): string[] {
    if (kind === 'scene') return byId(project?.sceneLocations, id)?.sceneImages ?? []
    if (kind === 'prop') return byId(project?.propItems, id)?.propImages ?? []
    const { characterImages = [], appearanceVariants = [] } = byId(project?.characters, id) ?? {}
    return owned(kind, id, [...characterImages, ...appearanceVariants.flatMap((variant) => variant?.images)])
  }

  return {
    images,
    /** What a picture of the entity may refer to. */
    media: (kind: AssetEntityType, id: string) => [
      ...(kind === 'scene' ? sceneMedia(id) : images(kind, id)),
      ...styleReferences(kind),
    ],
    /** What the palette of a scene family may be drawn from. */
    familyMedia: (id: string) =>
      byId(project?.sceneFamilies, id)
        ? [...scenesOf(id).flatMap(withPalettes), ...familyPalettes(id), ...styleReferences('scene')]
        : [],
    characterVisualForm(id: string): CharacterVisualForm | undefined {
      const character = byId(project?.characters, id)
      return character && inferCharacterVisualForm({ ...character, characterTags: character.tags })
    },
  }
}

export function assertAmong(allowed: string[], paths: string[], refusal: string): void {
  if (!paths.every((path) => allowed.includes(path))) throw new Error(refusal)
}
