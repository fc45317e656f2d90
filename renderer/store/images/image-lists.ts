// The image lists of one entity, read and replaced without touching anything else of its record.
import type { ImageEntityType } from '@shared/images/types'
import type { SceneFamilyRecord } from '@shared/scenes/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { updateById } from '../core/lists'

export interface ImageOwner {
  projectId: string
  entityType: ImageEntityType
  entityId: string
}

/** The pictures of a character, scene or prop, or the palettes of a family. */
export const MAIN_LIST = 'main'

/** `list` is `MAIN_LIST`, or names a scene's palettes or one variant of a character. */
export type ImageListUpdate = (images: string[], list: string) => string[]

/** The plan of the colours tells of the newest card, and goes with it: the card behind it was drawn from another one. */
function withPalettes(
  { colorPaletteImages: [newest = ''] }: Pick<SceneFamilyRecord, 'colorPaletteImages'>,
  colorPaletteImages: string[],
) {
  const isGone = newest !== '' && !colorPaletteImages.includes(newest)
  return { colorPaletteImages, ...(isGone && { colorPalettePrompt: '' }) }
}

export function withImageLists(
  held: ProjectWorkspace,
  { entityType, entityId }: ImageOwner,
  update: ImageListUpdate,
): ProjectWorkspace {
  switch (entityType) {
    case 'character':
      return {
        ...held,
        characters: updateById(held.characters, entityId, (character) => ({
          ...character,
          characterImages: update(character.characterImages, MAIN_LIST),
          appearanceVariants: character.appearanceVariants?.map((variant) => ({
            ...variant,
            images: update(variant.images, `variant:${variant.id}`),
          })),
        })),
      }
    case 'scene_location':
      return {
        ...held,
        sceneLocations: updateById(held.sceneLocations, entityId, (scene) => ({
          ...scene,
          sceneImages: update(scene.sceneImages, MAIN_LIST),
          ...withPalettes(scene, update(scene.colorPaletteImages, 'palettes')),
        })),
      }
    case 'scene_family':
      return {
        ...held,
        sceneFamilies: updateById(held.sceneFamilies, entityId, (family) => ({
          ...family,
          ...withPalettes(family, update(family.colorPaletteImages, MAIN_LIST)),
        })),
      }
    case 'prop_item':
      return {
        ...held,
        propItems: updateById(held.propItems, entityId, (prop) => ({
          ...prop,
          propImages: update(prop.propImages, MAIN_LIST),
        })),
      }
  }
}
