// Which stored pictures a request may name. A page sends paths, and only these are ever opened and sent on.
import { ASSETS_DIR_NAME, projectAssetFolder } from '@main/asset-files/paths'
import { inferCharacterVisualForm } from '@shared/characters/form'
import type { CharacterVisualForm } from '@shared/characters/types'
import { assetFolderOwner } from '@shared/copies/remap'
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
  /**
   * What lies in this very project, here or in its team library. Within it any folder will do: a record also lists pictures
   * of records that were merged into it, and copies that kept the folder of their original.
   */
  const owned = (images: unknown, folder = `${ASSETS_DIR_NAME}/projects/${projectId}`) =>
    trimmedList(images).filter(
      (image) =>
        isPathWithinProjectAssetDirectory(image, folder) ||
        parseCloudAssetMediaReference(image)?.projectId === projectId,
    )
  const ownedByStyle = (entityId: string, image: string) =>
    owned([image], projectAssetFolder({ projectId, kind: 'visual-style', entityId }))

  function styleReferences(role: AssetEntityType): string[] {
    const { references = [], projectPalette } = project?.visualStyleProfile ?? {}
    const pictures = references
      .filter((reference) => reference.enabled && [role, 'shared'].includes(reference.role))
      .flatMap(({ id, cleanPath, sourcePath }) => ownedByStyle(id, cleanPath || sourcePath))
    const hasPalette = role === 'scene' && projectPalette?.enabled
    return hasPalette ? [...pictures, ...ownedByStyle('project-palette', projectPalette.imagePath)] : pictures
  }

  const withPalettes = ({ sceneImages, colorPaletteImages }: SceneLocationRecord) =>
    owned([...sceneImages, ...colorPaletteImages])
  const scenesOf = (familyId: string) => project?.sceneLocations.filter((scene) => scene.familyId === familyId) ?? []
  const familyPalettes = (id: string) => owned(byId(project?.sceneFamilies, id)?.colorPaletteImages)

  function sceneMedia(id: string): string[] {
    const scene = byId(project?.sceneLocations, id)
    if (!scene) return []
    // The base of a state is drawn on even after one of them has moved to another family.
    const base = byId(project?.sceneLocations, resolveExplicitSceneBaseId(scene))
    const relatives = [...(scene.familyId ? scenesOf(scene.familyId) : []), ...(base ? [base] : [])]
    const ofRelatives = relatives.flatMap(({ sceneImages }) => owned(sceneImages))
    return [...withPalettes(scene), ...familyPalettes(scene.familyId), ...ofRelatives]
  }

  /** The entity's own pictures: what may be retouched. */
  function images(kind: AssetEntityType, id: string): string[] {
    if (kind === 'scene') return byId(project?.sceneLocations, id)?.sceneImages ?? []
    if (kind === 'prop') return byId(project?.propItems, id)?.propImages ?? []
    const { characterImages = [], appearanceVariants = [] } = byId(project?.characters, id) ?? {}
    return owned([...characterImages, ...appearanceVariants.flatMap((variant) => variant?.images)])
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

const BORROWED = '引用的图片还存放在另一部作品中，请先在项目设置里保存独立副本，或重新上传图片'

export function assertAmong(projectId: string, allowed: string[], paths: string[], refusal: string): void {
  const refused = paths.filter((path) => !allowed.includes(path))
  if (refused.length === 0) return
  const isBorrowed = refused.some((path) => (assetFolderOwner(path) ?? projectId) !== projectId)
  throw new Error(isBorrowed ? `${refusal}。${BORROWED}` : refusal)
}
