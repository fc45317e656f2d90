// What a project has to show, by the names that a text can call it.
import { aliasesOfCast } from '@shared/characters/former-names'
import type { CharacterRecord } from '@shared/characters/types'
import type { ChapterAssetAssociationOverrides } from '@shared/images/types'
import type { PropItemRecord } from '@shared/props/types'
import { withNamesInTexts } from '@shared/scenes/former-names'
import type { SceneLocationRecord } from '@shared/scenes/types'
import type { BindableAsset } from '@shared/storyboard/units/bindings'
import { normalizeSearchValue } from '@shared/text/search'
import { episodeAssetNames } from './name-index'
import type { AssetKind, NamedAsset } from './types'

export interface EpisodeAssetInventoryAppearance {
  id: string
  name: string
  isBaseAppearance: boolean
  hasImage: boolean
  /** Of another than the usual look. */
  description?: string
}

/** Images stay where they are: names and whether there is one suffice. */
export interface EpisodeAssetInventoryItem extends NamedAsset {
  kind: AssetKind
  hasImage: boolean
  /** How a character usually looks. */
  appearance?: string
  looks?: readonly EpisodeAssetInventoryAppearance[]
}

export function assetInventory(
  characters: readonly CharacterRecord[],
  scenes: readonly SceneLocationRecord[],
  props: readonly PropItemRecord[],
): EpisodeAssetInventoryItem[] {
  const called = aliasesOfCast(characters)
  return [
    ...characters.map(({ id, name, characterImages, appearanceVariants, appearanceDescription }, at) => ({
      id,
      name,
      aliases: called[at],
      kind: 'character' as const,
      hasImage: characterImages.length > 0,
      appearance: appearanceDescription,
      looks: appearanceVariants.map((variant) => ({
        id: variant.id,
        name: variant.name,
        isBaseAppearance: variant.isBase,
        hasImage: variant.images.length > 0,
        ...(!variant.isBase && { description: variant.deltaDescription }),
      })),
    })),
    ...withNamesInTexts(scenes).map(({ id, name, aliases, sceneImages }) => ({
      id,
      name,
      aliases,
      kind: 'scene' as const,
      hasImage: sceneImages.length > 0,
    })),
    ...props.map(({ id, name, aliases, propImages }) => ({
      id,
      name,
      aliases,
      kind: 'prop' as const,
      hasImage: propImages.length > 0,
    })),
  ]
}

/** To be found in a text. Its pictures are marks that there is one. */
export function bindableAsset(item: EpisodeAssetInventoryItem): BindableAsset {
  const mark = ({ hasImage }: { hasImage: boolean }) => (hasImage ? 'available' : undefined)
  const looks = item.looks?.map((look) => ({ ...look, imageUrl: mark(look) }))
  return { ...item, imageUrl: mark(item), looks }
}

const namesOf = (asset: EpisodeAssetInventoryItem) =>
  episodeAssetNames(asset).map((name) => `${asset.kind} ${normalizeSearchValue(name)}`)

/** What the author has taken out of the episode. */
export const excludedAssetIds = (overrides?: ChapterAssetAssociationOverrides) => ({
  character: overrides?.excludedCharacterIds ?? [],
  scene: overrides?.excludedSceneLocationIds ?? [],
  prop: overrides?.excludedPropItemIds ?? [],
})

/** Of namesakes, those that the author has taken out of the episode are not meant by its text. */
export function meantInEpisode(
  inventory: readonly EpisodeAssetInventoryItem[],
  overrides?: ChapterAssetAssociationOverrides,
): readonly EpisodeAssetInventoryItem[] {
  const excluded = excludedAssetIds(overrides)
  const isIn = ({ kind, id }: EpisodeAssetInventoryItem) => !excluded[kind].includes(id)
  const left = inventory.filter(isIn)
  if (left.length === inventory.length) return inventory
  const names = new Set(left.flatMap(namesOf))
  return inventory.filter((asset) => isIn(asset) || !namesOf(asset).some((name) => names.has(name)))
}
