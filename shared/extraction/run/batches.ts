// The entries of a roster are completed a few at a time, so that each answer fits the model's output.
import { slicesOf } from '@shared/values'
import type { AssetExtractionPayload } from '../candidates'
import { characterKey, familyNameOf, matchesSceneRoster, nameKey } from '../keys'
import { mergeFamilyPasses, mergeRosterCharacters, mergeScenePasses } from './merges'
import type { AssetExtractionChunk, AssetExtractionProfileBatch } from './types'

const CHARACTERS_PER_BATCH = 8
const SCENES_PER_BATCH = 6
/**
 * After three rounds of halving, what is still missing is no longer asked for.
 */
const MAX_PROFILE_SPLIT_DEPTH = 3

type Batch = AssetExtractionProfileBatch

export function makeProfileBatches(roster: AssetExtractionPayload): Batch[] {
  // Merging comes first, so that an entry found in several passes is asked for once. Nine
  // characters make batches of 8 and 1.
  const characterBatches = slicesOf(mergeRosterCharacters(roster.characters), CHARACTERS_PER_BATCH)
  const sceneBatches = slicesOf(mergeScenePasses(roster.scenes), SCENES_PER_BATCH)
  const batches = sceneBatches.map((scenes): Batch => ({ scenes, families: [] }))
  for (const family of mergeFamilyPasses(roster.sceneFamilies)) {
    const key = nameKey(family.name)
    // A family travels with the first batch that holds one of its scenes. Without such a batch it
    // gets one of its own, which no later family can join because its scene list is empty.
    const batch = batches.find(({ scenes }) => scenes?.some((scene) => nameKey(familyNameOf(scene)) === key))
    if (batch) batch.families?.push(family)
    else batches.push({ scenes: [], families: [family] })
  }
  return [...characterBatches.map((characters) => ({ characters })), ...batches]
}

/**
 * An empty batch when there are none or the index is past the end, so callers must expect missing
 * lists.
 */
export const currentBatch = (chunk: AssetExtractionChunk): Batch =>
  chunk.profileBatches?.[chunk.profileBatchIndex ?? 0] ?? {}

/**
 * A batch that carries only the `splitAttempted` flag counts as split once.
 */
export const profileSplitDepth = (batch: Batch) => batch.splitDepth ?? (batch.splitAttempted ? 1 : 0)

/** The entries of the batch that the answer lacks. */
export function missingEntries(batch: Batch, answer: AssetExtractionPayload): Required<Omit<Batch, `split${string}`>> {
  const { characters = [], scenes = [], families = [] } = batch
  const characterKeys = new Set(answer.characters.map(characterKey))
  const familyKeys = new Set(answer.sceneFamilies.map(({ name }) => nameKey(name)))
  return {
    characters: characters.filter((entry) => !characterKeys.has(characterKey(entry))),
    scenes: scenes.filter((entry) => !answer.scenes.some((scene) => matchesSceneRoster(scene, entry))),
    families: families.filter(({ name }) => !familyKeys.has(nameKey(name))),
  }
}

/**
 * One entry per batch lets characters, scenes and families be counted and halved as a single list.
 */
function singleEntries({ characters = [], scenes = [], families = [] }: Batch): Batch[] {
  return [
    ...characters.map((entry) => ({ characters: [entry] })),
    ...scenes.map((entry) => ({ scenes: [entry] })),
    ...families.map((entry) => ({ families: [entry] })),
  ]
}

/** Puts the pending entries, in halves, in the place of the current batch. False when that is no use any more. */
export function replaceIncompleteProfileBatch(chunk: AssetExtractionChunk, batch: Batch, pending: Batch): boolean {
  const splitDepth = profileSplitDepth(batch) + 1
  const entries = singleEntries(pending)
  // The size test looks at the batch, not at what is pending: a batch of 8 with one entry missing
  // is replaced by a batch of one, which is then never replaced again.
  if (singleEntries(batch).length <= 1 || splitDepth > MAX_PROFILE_SPLIT_DEPTH || !entries.length) return false
  // Rounded up: three pending entries become 2 and 1, a single one stays one batch.
  const halves = slicesOf(entries, Math.ceil(entries.length / 2)).map((half) => ({
    characters: half.flatMap(({ characters = [] }) => characters),
    scenes: half.flatMap(({ scenes = [] }) => scenes),
    families: half.flatMap(({ families = [] }) => families),
    splitDepth,
  }))
  chunk.profileBatches?.splice(chunk.profileBatchIndex ?? 0, 1, ...halves)
  return true
}
