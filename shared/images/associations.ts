/*
 * Turns whatever is stored about a chapter's characters, scenes, props and images into records of
 * a fixed shape. `normalizeChapterAssetAssociationOverrides` is the way in for a whole chapter and
 * hands each field to a normalizer of its own. Those for temporary images and cloud references
 * read the entries, filter out the unusable, remove duplicates and only then cut to the limit, so
 * bad entries take no places. What does not fit is dropped without an error. Apart from this, a
 * prop's links to characters are brought into one form, in which the single id and the list agree.
 */
import {
  asRecord,
  EPOCH_ISO,
  finiteNumber,
  isOneOf,
  parseIsoTime,
  recordList,
  savableText,
  trimmedText,
  type UnknownRecord,
  uniqueBy,
  uniqueTrimmedList,
} from '@shared/values'
import { normalizeEpisodeImageOverrides } from './image-overrides'
import { slashedPath } from './references'
import {
  ASSET_ENTITY_TYPES,
  type ChapterAssetAssociationOverrides,
  type ChapterCloudAssetRef,
  CLOUD_ASSET_STATES,
  type EpisodeTemporaryImage,
  type PropCharacterLinks,
} from './types'

/**
 * An incremental save refuses longer lists, longer ids and texts that hold a NUL. The normalizers keep none,
 * or one bad entry would stop its chapter from ever being saved.
 */
export const MAX_ASSOCIATION_ENTRIES = 500
export const MAX_IDENTIFIER_LENGTH = 256
export const MAX_PATH_LENGTH = 2048
export const MAX_LABEL_LENGTH = 512

/**
 * Matches lower case alone, so `readCloudAssetRef` lowers the hash before it is tested.
 */
export const SHA256 = /^[0-9a-f]{64}$/

/** Nearly every list of nearly every chapter is empty, and a workspace holds thousands of chapters. */
function isEmpty(value: unknown): boolean {
  // Anything that is no array counts as empty too, so a stored "p" in place of a list reads as no
  // entries.
  return !Array.isArray(value) || value.length === 0
}

/** Distinct trimmed ids in the given order. */
export function uniqueIds(value: unknown): string[] {
  // Sets no limit on length or number; `savableIds` adds those.
  return uniqueTrimmedList(value)
}

function savableIds(value: unknown): string[] {
  if (isEmpty(value)) return []
  // Filtering comes before the cut: with one id of 257 characters ahead of 600 good ones, the
  // first 500 good ones are kept.
  return uniqueIds(value)
    .filter((id) => id.length <= MAX_IDENTIFIER_LENGTH && !id.includes('\0'))
    .slice(0, MAX_ASSOCIATION_ENTRIES)
}

/**
 * An unusable id or path comes out empty, and the caller drops the image. An unreadable time
 * becomes the epoch and not the present, so that repeated passes give the same record.
 */
function readTemporaryImage(entry: UnknownRecord): EpisodeTemporaryImage {
  return {
    id: savableText(entry.id, MAX_IDENTIFIER_LENGTH),
    name: savableText(entry.name, 256) || '临时素材',
    path: slashedPath(savableText(entry.path, MAX_PATH_LENGTH)),
    createdAt: parseIsoTime(entry.createdAt) ?? EPOCH_ISO,
  }
}

export function normalizeTemporaryImages(value: unknown): EpisodeTemporaryImage[] {
  if (isEmpty(value)) return []
  const images = recordList(value)
    .map(readTemporaryImage)
    .filter((image) => image.id && image.path)
  // The first image with an id wins. Images without a path are gone by now and cannot displace a
  // usable one.
  return uniqueBy(images, (image) => image.id).slice(0, MAX_ASSOCIATION_ENTRIES)
}

function readCloudAssetRef(entry: UnknownRecord): ChapterCloudAssetRef {
  // Only a positive safe integer counts as a revision: "3" becomes 3, while 1.5 and -1 become 0.
  const revision = finiteNumber(entry.revision) ?? 0
  const localCachePath = slashedPath(savableText(entry.localCachePath, MAX_PATH_LENGTH))
  const graphEntityId = savableText(entry.graphEntityId, MAX_IDENTIFIER_LENGTH)
  const label = trimmedText(entry.label, MAX_LABEL_LENGTH)
  const { state, graphEntityType } = entry
  // Optional fields are spread in only when they have a value, so an absent one leaves no key in
  // the saved JSON. The entity type and id go together: one without the other is dropped.
  return {
    cloudProjectId: savableText(entry.cloudProjectId, MAX_IDENTIFIER_LENGTH),
    cloudNodeId: savableText(entry.cloudNodeId, MAX_IDENTIFIER_LENGTH),
    cloudMediaId: savableText(entry.cloudMediaId, MAX_IDENTIFIER_LENGTH),
    sha256: trimmedText(entry.sha256).toLowerCase(),
    revision: Number.isSafeInteger(revision) && revision > 0 ? revision : 0,
    ...(localCachePath && { localCachePath }),
    ...(isOneOf(state, CLOUD_ASSET_STATES) && { state }),
    ...(graphEntityId && isOneOf(graphEntityType, ASSET_ENTITY_TYPES) && { graphEntityType, graphEntityId }),
    ...(label && { label }),
  }
}

export function normalizeCloudAssetRefs(value: unknown): ChapterCloudAssetRef[] {
  if (isEmpty(value)) return []
  const refs = recordList(value)
    .map(readCloudAssetRef)
    .filter((ref) => ref.cloudProjectId && ref.cloudNodeId && ref.cloudMediaId && SHA256.test(ref.sha256))
  // The node is not part of the key, so the same media under a second node is a repeat, and the
  // first entry stays. The NUL keeps the pairs "a", "bc" and "ab", "c" apart.
  return uniqueBy(refs, (ref) => `${ref.cloudProjectId}\0${ref.cloudMediaId}`).slice(0, MAX_ASSOCIATION_ENTRIES)
}

/**
 * Takes any value, even none, and can be applied to its own result without changing it. Only the
 * fields named here survive, so a new stored field must be added here or it is lost.
 */
export function normalizeChapterAssetAssociationOverrides(value?: unknown): ChapterAssetAssociationOverrides {
  const stored = asRecord(value)
  const overrides: ChapterAssetAssociationOverrides = {
    includedCharacterIds: savableIds(stored.includedCharacterIds),
    excludedCharacterIds: savableIds(stored.excludedCharacterIds),
    includedSceneLocationIds: savableIds(stored.includedSceneLocationIds),
    excludedSceneLocationIds: savableIds(stored.excludedSceneLocationIds),
    includedPropItemIds: savableIds(stored.includedPropItemIds),
    excludedPropItemIds: savableIds(stored.excludedPropItemIds),
    temporaryImages: normalizeTemporaryImages(stored.temporaryImages),
    cloudAssetRefs: normalizeCloudAssetRefs(stored.cloudAssetRefs),
  }
  // An absent key stays absent, while null counts as present and becomes an empty list.
  if (stored.imageOverrides !== undefined) {
    overrides.imageOverrides = normalizeEpisodeImageOverrides(stored.imageOverrides)
  }
  return overrides
}

/** With `allowedIds`, links to any other character fall away. */
export function normalizePropCharacterLinks(
  prop: unknown,
  allowedIds?: ReadonlySet<string> | readonly string[],
): PropCharacterLinks {
  const stored = asRecord(prop)
  // The single id counts only where there is no list; an empty list means no links.
  const linked = uniqueIds(Array.isArray(stored.characterIds) ? stored.characterIds : [stored.characterId])
  // An empty collection is truthy and so allows nobody; leaving the argument out allows everybody.
  const characterIds = allowedIds
    ? linked.filter((id) => ('has' in allowedIds ? allowedIds.has(id) : allowedIds.includes(id)))
    : linked
  return { characterId: characterIds[0] ?? '', characterIds }
}

/**
 * Returns a copy in which both link fields are replaced together, so they cannot disagree. `prop`
 * itself is not changed.
 */
export function updatePropCharacterLinks<Prop extends object>(prop: Prop, characterIds: readonly string[]) {
  return { ...prop, ...normalizePropCharacterLinks({ characterIds }) }
}
