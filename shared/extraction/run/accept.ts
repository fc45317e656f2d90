// How a chunk moves on when the result of its step comes back.
import { assignPropIdentities } from '@shared/props/identity'
import { normalizeExtractedSceneAssetIdentity } from '@shared/scenes/base-state'
import { isSamePlace } from '@shared/scenes/identity'
import { asList } from '@shared/values'
import { type AssetExtractionPayload, EXTRACTION_LIMITS, type ExtractedScene } from '../candidates'
import { appearanceLabel, characterKey, matchesSceneRoster, nameKey, placeOf, sceneAssetLabel, sceneKey } from '../keys'
import { currentBatch, makeProfileBatches, missingEntries, replaceIncompleteProfileBatch } from './batches'
import { splitChunk } from './chunks'
import { withLowConfidence } from './merges'
import { hasCandidates, joinPasses } from './payload'
import { chunkStepId } from './step-ids'
import { propCatalogOf } from './steps'
import type { AssetExtractionChunk, AssetExtractionResult, AssetExtractionRun } from './types'

/**
 * The run's error when a roster answer is saturated, the text cannot be split and no candidates
 * were found at all.
 */
export const CHUNK_TOO_DENSE = '请拆小正文后新建提取'

/**
 * Counts every pass a chunk holds, including those inherited from a split and those of roster and
 * profile, not the audits alone.
 */
const MAX_PASSES = 8
/**
 * Failures in a row: one answer without issues sets the count back to zero.
 */
const MAX_PROP_FAILURES = 2

interface Answer {
  result: AssetExtractionResult
  /** Its candidates, as they are kept. */
  found: AssetExtractionPayload
}

/**
 * Drops what the project already has, compared by normalized keys. Props pass through unfiltered.
 */
function filterGapFillAssets({ mode, context }: AssetExtractionRun, found: AssetExtractionPayload) {
  if (mode !== 'gap-fill') return found
  const keysOf = (names: unknown) => new Set(asList(names).map(nameKey))
  const characters = keysOf(context.existingCharacterNames)
  const appearances = keysOf(context.existingAppearanceIdentities)
  const families = keysOf(context.knownSceneFamilyNames)
  const scenes = asList(context.sourceSceneKeys).map(String)
  return {
    ...found,
    characters: found.characters.filter((entry) => !characters.has(characterKey(entry))),
    appearances: found.appearances.filter((entry) => !appearances.has(nameKey(appearanceLabel(entry)))),
    sceneFamilies: found.sceneFamilies.filter(({ name }) => !families.has(nameKey(name))),
    scenes: found.scenes.filter((entry) => !scenes.some((place) => isSamePlace(place, placeOf(entry)))),
  }
}

/** A profile that repeats the names of a roster entry is about that entry, however it rewords its state. */
function withIdentity(answered: ExtractedScene, roster: readonly ExtractedScene[]): ExtractedScene {
  // The label decides which roster entry was meant. If the state was reworded so far that the
  // roster match fails, the entry's own name, family and state are put back; otherwise
  // missingEntries would report the scene as missing and it would be asked for again.
  const scene = normalizeExtractedSceneAssetIdentity(answered)
  const entry = roster.find((asked) => sceneAssetLabel(asked) === sceneAssetLabel(answered))
  if (!entry || matchesSceneRoster(scene, entry)) return scene
  return { ...scene, name: entry.name, familyName: entry.familyName, assetState: entry.assetState }
}

/**
 * A props chunk has no phase and keeps none. An audited chunk goes back to 'profile', so only
 * `done` tells that it is finished.
 */
export function finish(chunk: AssetExtractionChunk): void {
  chunk.done = true
  if (chunk.phase) chunk.phase = 'profile'
}

/**
 * Stops the whole run but leaves the chunk undone, with its passes as they were.
 */
function blockIncompleteChunk(run: AssetExtractionRun, chunk: AssetExtractionChunk, error: string): void {
  run.blocked = true
  run.status = 'paused'
  run.failedStep = chunkStepId(chunk)
  run.error = error
  run.description = '提取未完成，已保留候选供审核'
}

function acceptRoster(run: AssetExtractionRun, chunk: AssetExtractionChunk, { result, found }: Answer): void {
  const { complete, rawCharacterCount = 0, rawSceneCount = 0 } = result
  const { rosterCharacters, rosterScenes } = EXTRACTION_LIMITS
  const roster = joinPasses([...chunk.passes, found])
  // The raw counts are those of the answer before the gap-fill filter, so a full list counts as
  // saturated even if few entries survive. A missing `complete` does not count as incomplete.
  if (complete === false || rawCharacterCount >= rosterCharacters || rawSceneCount >= rosterScenes) {
    const halves = splitChunk(chunk, roster)
    // The halves take the chunk's place in the order and start at the roster again, seeded with
    // what was found.
    if (halves) return void run.chunks.splice(run.chunks.indexOf(chunk), 1, ...halves)
    if (!hasCandidates(roster)) return void blockIncompleteChunk(run, chunk, CHUNK_TOO_DENSE)
  }
  // Reached also by a saturated chunk that cannot be split but has candidates: it goes on with
  // those.
  chunk.passes.push(found)
  chunk.phase = 'profile'
  chunk.profileBatches = makeProfileBatches(roster)
  chunk.profileBatchIndex = 0
  if (!chunk.profileBatches.length) finish(chunk)
}

function acceptProfile(chunk: AssetExtractionChunk, { found }: Answer): void {
  const batch = currentBatch(chunk)
  const missing = missingEntries(batch, found)
  // The index stays where it is, because the first half of the missing entries now sits at that
  // position.
  if (replaceIncompleteProfileBatch(chunk, batch, missing)) return void chunk.passes.push(found)
  // Entries that cannot be asked for again are taken from the batch with low confidence, so one
  // stubborn entry does not hold up the chunk.
  const fallbacks = {
    characters: missing.characters.map(withLowConfidence),
    scenes: missing.scenes.map(withLowConfidence),
  }
  chunk.passes.push(joinPasses([found, fallbacks]))
  chunk.profileBatchIndex = (chunk.profileBatchIndex ?? 0) + 1
  if (chunk.profileBatchIndex >= (chunk.profileBatches?.length ?? 0)) chunk.phase = 'coverage-audit'
}

/**
 * Families and props are left out, so an audit that adds only a new family brings no news.
 */
function identitiesOf({ characters, appearances, scenes }: AssetExtractionPayload): string[] {
  return [...characters.map(characterKey), ...appearances.map(appearanceLabel).map(nameKey), ...scenes.map(sceneKey)]
}

function acceptAudit(chunk: AssetExtractionChunk, { result, found }: Answer): void {
  const { complete, rawCharacterCount = 0, rawAppearanceCount = 0, rawSceneCount = 0 } = result
  const isSaturated =
    complete === false ||
    rawCharacterCount >= EXTRACTION_LIMITS.characters ||
    rawAppearanceCount >= EXTRACTION_LIMITS.appearances ||
    rawSceneCount >= EXTRACTION_LIMITS.scenes
  // Must be computed before the push below, or every identity of the answer would already be
  // known.
  const known = new Set(identitiesOf(joinPasses(chunk.passes)))
  const bringsNews = identitiesOf(found).some((identity) => !known.has(identity))
  chunk.passes.push(found)
  // Another audit follows only if this one was saturated and also found something new; a complete
  // answer with a new character still ends the chunk.
  if (!isSaturated || !bringsNews || chunk.passes.length >= MAX_PASSES) finish(chunk)
}

function acceptProps(run: AssetExtractionRun, chunk: AssetExtractionChunk, { result, found }: Answer): void {
  // Taken before the push, while the chunk is still in the state in which the answered step was
  // asked.
  const stepId = chunkStepId(chunk)
  const allocate = (index: number) => `${run.id}:${stepId}:${index}`
  const props = assignPropIdentities(found.props, propCatalogOf(run), chunk.text, allocate, true)
  chunk.passes.push({ props })
  chunk.propError = result.propExtractionIssues?.join('；') || undefined
  chunk.propFailures = chunk.propError ? (chunk.propFailures ?? 0) + 1 : 0
  // Sets the chunk aside without finishing it; a later answer without issues clears the flag.
  chunk.propDeferred = chunk.propFailures >= MAX_PROP_FAILURES
  // A full list may have been cut off, so it earns another pass until the cap is reached.
  const mayHoldMore = props.length >= EXTRACTION_LIMITS.props && chunk.passes.length < MAX_PASSES
  if (!chunk.propError && !mayHoldMore) finish(chunk)
}

export function acceptChunkResult(run: AssetExtractionRun, chunk: AssetExtractionChunk, result: AssetExtractionResult) {
  // Only a profile step has roster scenes to compare with; in other phases the scenes are merely
  // normalized.
  const asked = (chunk.phase === 'profile' && currentBatch(chunk).scenes) || []
  const scenes = result.scenes?.map((scene) => withIdentity(scene, asked))
  const answer = { result, found: filterGapFillAssets(run, joinPasses([{ ...result, scenes }])) }
  if (chunk.phase === 'roster') acceptRoster(run, chunk, answer)
  else if (chunk.phase === 'profile') acceptProfile(chunk, answer)
  else if (chunk.phase === 'coverage-audit') acceptAudit(chunk, answer)
  else acceptProps(run, chunk, answer)
}
