import { currentSplitDocument } from '@renderer/storyboard/publication-state'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { aliasesInTags } from '@shared/characters/aliases'
import type { CharacterRecord } from '@shared/characters/types'
import { episodeAssetNames, normalizeSearchValue } from '@shared/episodes/name-index'
import type { ChapterAssetAssociationOverrides } from '@shared/images/types'
import type { PropItemRecord } from '@shared/props/types'
import { withFormerNames } from '@shared/scenes/former-names'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { resolveScriptSplitProductionProfile } from '@shared/storyboard/units/compile'
import type { EpisodeAssetInventoryItem } from '../audit-types'

export function assetInventory(
  characters: readonly CharacterRecord[],
  scenes: readonly SceneLocationRecord[],
  props: readonly PropItemRecord[],
): EpisodeAssetInventoryItem[] {
  return [
    ...characters.map(({ id, name, tags, characterImages, appearanceVariants }) => ({
      id,
      name,
      aliases: aliasesInTags(tags),
      kind: 'character' as const,
      hasImage: characterImages.length > 0,
      appearances: appearanceVariants.map((variant) => ({
        id: variant.id,
        name: variant.name,
        isBaseAppearance: variant.isBase,
        hasImage: variant.images.length > 0,
      })),
    })),
    ...withFormerNames(scenes).map(({ id, name, aliases, sceneImages }) => ({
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

const namesOf = (asset: EpisodeAssetInventoryItem) =>
  episodeAssetNames(asset).map((name) => `${asset.kind} ${normalizeSearchValue(name)}`)

/** Of namesakes, those that the author has taken out of the episode are not meant by its text. */
export function meantInEpisode(
  inventory: readonly EpisodeAssetInventoryItem[],
  overrides?: ChapterAssetAssociationOverrides,
): readonly EpisodeAssetInventoryItem[] {
  const excluded = {
    character: overrides?.excludedCharacterIds ?? [],
    scene: overrides?.excludedSceneLocationIds ?? [],
    prop: overrides?.excludedPropItemIds ?? [],
  }
  const isIn = ({ kind, id }: EpisodeAssetInventoryItem) => !excluded[kind].includes(id)
  const left = inventory.filter(isIn)
  if (left.length === inventory.length) return inventory
  const names = new Set(left.flatMap(namesOf))
  return inventory.filter((asset) => isIn(asset) || !namesOf(asset).some((name) => names.has(name)))
}

/** The split document on show, else the episode's newest finished one that can be cut into segments. */
export function auditedDocument(
  documents: readonly ChapterParallelDocument[],
  chapterId: string,
  shownId?: string,
): ChapterParallelDocument | undefined {
  const own = documents.filter((document) => document.chapterId === chapterId)
  const isCut = (document: ChapterParallelDocument) =>
    resolveScriptSplitProductionProfile(document) !== 'skill-native-manual'
  return own.find(({ id }) => id === shownId) ?? currentSplitDocument(own.filter(isCut))
}
