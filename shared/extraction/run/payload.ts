// The candidates of a run, gathered from the passes of its chunks.
import { mergePropExtractionRecords } from '@shared/props/merge'
import type { ExtractedProp } from '@shared/props/types'
import type { AssetExtractionPayload } from '../candidates'
import { sceneKey } from '../keys'
import { mergeCharacterPasses, mergeFamilyPasses, mergeScenePasses } from './merges'
import type { AssetExtractionChunk, AssetExtractionRun } from './types'

export function joinPasses(passes: readonly Partial<AssetExtractionPayload>[]): AssetExtractionPayload {
  // A pass may lack any of the lists. Pass order is kept, because the merges take a later entry as
  // the newer one.
  return {
    characters: passes.flatMap(({ characters = [] }) => characters),
    appearances: passes.flatMap(({ appearances = [] }) => appearances),
    scenes: passes.flatMap(({ scenes = [] }) => scenes),
    sceneFamilies: passes.flatMap(({ sceneFamilies = [] }) => sceneFamilies),
    props: passes.flatMap(({ props = [] }) => props),
  }
}

export const hasCandidates = (payload: AssetExtractionPayload) => Object.values(payload).some((list) => list.length > 0)

/**
 * A chunk that was never acknowledged has no count, so all its passes are returned.
 */
export const unreviewedPasses = (chunk: AssetExtractionChunk) => chunk.passes.slice(chunk.reviewedPasses ?? 0)

function candidatesOf(chunk: AssetExtractionChunk, reviewOnly: boolean): AssetExtractionPayload {
  // Passes are cut before they are merged, so with `reviewOnly` a profile is joined only with
  // roster entries that are themselves unreviewed.
  const found = joinPasses(reviewOnly ? unreviewedPasses(chunk) : chunk.passes)
  if (chunk.phase !== 'profile') return found
  return {
    ...found,
    characters: mergeCharacterPasses(found.characters),
    scenes: mergeScenePasses(found.scenes),
    sceneFamilies: mergeFamilyPasses(found.sceneFamilies),
  }
}

function inReadingOrder(props: readonly ExtractedProp[], { chapters }: AssetExtractionRun): ExtractedProp[] {
  // Reversed because a later `Map` entry replaces an earlier one: for titles A, B, A the last
  // write for A is place 0, its first chapter.
  const places = new Map(chapters.map(({ title }, place) => [title, place] as const).reverse())
  // An unknown title gets a place after the last chapter and so sorts to the end.
  const placeOf = (title: string) => places.get(title) ?? chapters.length
  return props.map((prop) => {
    const chapterTitles = prop.chapterTitles.toSorted((a, b) => placeOf(a) - placeOf(b))
    return { ...prop, chapterTitles, firstSeenTitle: chapterTitles[0] ?? prop.firstSeenTitle }
  })
}

function withDescriptions(
  found: AssetExtractionPayload['scenes'],
  { visuals }: AssetExtractionRun,
  reviewOnly: boolean,
) {
  if (!visuals.length) return found
  const keys = new Set(found.map(sceneKey))
  // Covers a scene whose pass was reviewed before its description arrived: it is no longer in
  // `found`, yet the new description needs a review.
  const newlyDescribed = visuals
    .filter(
      ({ id, done, description, reviewedDescription }) => done && description !== reviewedDescription && !keys.has(id),
    )
    .map(({ scene }) => scene)
  // The lookup works because a visual's id is compared with `sceneKey`. An open visual has no
  // description to give, and the scene keeps its own.
  const descriptions = new Map(visuals.map(({ id, description }) => [id, description]))
  return [...found, ...(reviewOnly ? newlyDescribed : [])].map((scene) => ({
    ...scene,
    visualDescription: descriptions.get(sceneKey(scene)) || scene.visualDescription,
  }))
}

/** With `reviewOnly`, just what came after the last acknowledgement. */
export function payloadOf(run: AssetExtractionRun, reviewOnly = false): AssetExtractionPayload {
  // Characters and scenes are merged within a chunk only, so the same one found in two chunks
  // appears twice here. Props are merged over the whole run.
  const found = joinPasses(run.chunks.map((chunk) => candidatesOf(chunk, reviewOnly)))
  return {
    ...found,
    scenes: withDescriptions(found.scenes, run, reviewOnly),
    props: inReadingOrder(mergePropExtractionRecords(found.props), run),
  }
}
