// What the chosen candidates of a review make of the scene library. Writing the same review again adds nothing.

import { sceneShouldRunAsDerivedState } from '@shared/scenes/asset-state'
import { comparedSceneState } from '@shared/scenes/base-state'
import type { SceneLibrary } from '@shared/scenes/batch-plan'
import { rememberingFamily, rememberingName } from '@shared/scenes/former-names'
import { sceneAssetStateHasMajorSpatialChange } from '@shared/scenes/identity'
import { normalizeSceneName } from '@shared/scenes/lists'
import { normalizeSceneAssetState } from '@shared/scenes/normalize'
import type { SceneFamilyRecord, SceneLocationRecord } from '@shared/scenes/types'
import { DEFAULT_SCENE_DESCRIPTION } from '@shared/stand-ins/texts'
import type { SceneExtractionReview } from './draft'
import {
  foundNameOf,
  hasSupplement,
  isChosen,
  isPlaceholderDescription,
  vanishedTargetError,
  withFoundDescription,
} from './rows'
import {
  joinSceneFindings,
  NEW_SCENE_TARGET,
  normalizeSourceRefs,
  type SceneExtractionCandidate,
} from './scene-candidates'
import {
  inferMergedSceneFamilyId,
  mergeExtractedTextIntoExisting,
  mergeSceneFamilySpatialBlueprint,
  resolveExistingFamilyId,
  type SceneFamilyExtractionCandidate,
} from './scene-families'

/** The prompts of pictures read the description. One that already draws the place is not made longer. */
const DRAWN_LENGTH = 24

/** The operations of one project's library. `createScene` may answer a scene that exists. */
interface SceneLibraryWriter {
  read(): SceneLibrary
  createFamily(fields: Partial<SceneFamilyRecord>): string
  updateFamily(id: string, fields: Partial<SceneFamilyRecord>): void
  createScene(fields: Partial<SceneLocationRecord>): string
  updateScene(id: string, fields: Partial<SceneLocationRecord>): void
}

type Reviewed = Pick<SceneExtractionReview, 'candidates' | 'familyCandidates'>

export function mergeSceneDescription({ description }: { description: string }, candidate: { description: string }) {
  const found = candidate.description.trim()
  if (found === DEFAULT_SCENE_DESCRIPTION || description.includes(found)) return description
  if (isPlaceholderDescription(description)) return found
  return description.trim().length < DRAWN_LENGTH && !hasSupplement(description)
    ? withFoundDescription(description, found)
    : description
}

const byId = <Held extends { id: string }>(records: readonly Held[], id?: string) =>
  id && id !== NEW_SCENE_TARGET ? records.find((one) => one.id === id) : undefined

/** The family that a candidate goes into; nothing for a new one. */
export function existingFamilyOf(
  row: SceneFamilyExtractionCandidate,
  { candidates }: Pick<Reviewed, 'candidates'>,
  library: SceneLibrary,
): SceneFamilyRecord | undefined {
  const { sceneFamilies: families, sceneLocations } = library
  return (
    byId(families, row.extractionAssetId) ??
    byId(families, row.familyId) ??
    byId(families, inferMergedSceneFamilyId(row.key, candidates, sceneLocations)) ??
    (row.longTextIdentityId ? undefined : byId(families, resolveExistingFamilyId(row.name, families)))
  )
}

function writeFamily(row: SceneFamilyExtractionCandidate, review: Reviewed, writer: SceneLibraryWriter): string {
  const { extractionAssetId: id, name, description, sharedVisualRules, spatialBlueprint, sourceRefs } = row
  const held = existingFamilyOf(row, review, writer.read())
  if (!held) {
    const fields = { id, name, description, sharedVisualRules, spatialBlueprint, sourceRefs }
    return writer.createFamily(rememberingName({ name: foundNameOf(row) }, fields))
  }
  writer.updateFamily(held.id, {
    description: mergeSceneDescription(held, row),
    sharedVisualRules: mergeExtractedTextIntoExisting(held.sharedVisualRules, sharedVisualRules),
    spatialBlueprint: mergeSceneFamilySpatialBlueprint(held.spatialBlueprint, spatialBlueprint),
    sourceRefs: normalizeSourceRefs([...held.sourceRefs, ...sourceRefs]),
  })
  return held.id
}

/** A scene needs a family. Of one that was not chosen, only the name is taken. */
function unchosenFamilyId(scene: SceneExtractionCandidate, review: Reviewed, writer: SceneLibraryWriter): string {
  const row = review.familyCandidates.find(({ key }) => key === scene.familyKey)
  const name = scene.familyName.trim() || scene.name
  const library = writer.read()
  const heldId = row
    ? existingFamilyOf({ ...row, name }, review, library)?.id
    : inferMergedSceneFamilyId(scene.familyKey, review.candidates, library.sceneLocations) ||
      resolveExistingFamilyId(name, library.sceneFamilies)
  return (
    heldId ||
    writer.createFamily(rememberingName({ name: row ? foundNameOf(row) : name }, { id: row?.extractionAssetId, name }))
  )
}

/** Base and forerunner are sought in the scene's own family. Without a base there, a ruin is a base itself. */
function linkedState(
  row: SceneExtractionCandidate,
  familyId: string,
  library: SceneLibrary,
  written: Map<string, string>,
  { candidates }: Reviewed,
) {
  const state = normalizeSceneAssetState({ ...row.assetState, sourceEntityId: row.longTextIdentityId }, row.name)
  if (!sceneShouldRunAsDerivedState(row)) return state
  const kin = library.sceneLocations.filter((scene) => scene.familyId === familyId)
  const isIntact = ({ assetState }: SceneLocationRecord) => comparedSceneState(assetState).isBaseState
  const bases = kin
    .filter(({ assetState }) => assetState.isBaseState)
    .sort((a, b) => Number(isIntact(b)) - Number(isIntact(a)))
  function named(scenes: readonly SceneLocationRecord[], name: string) {
    const key = normalizeSceneName(name)
    const isSo = (one: string) => normalizeSceneName(one) === key
    return (
      byId(scenes, written.get(`${familyId}:${key}`)) ??
      scenes.find((one) => isSo(one.name)) ??
      scenes.find(({ formerNames = [] }) => formerNames.some(isSo))
    )
  }
  // The author may have left out the room that it is of, or moved it to another house. No other room is its base then.
  const { baseSceneName } = row.assetState
  const isOfAnother = candidates.some((other) => other !== row && foundNameOf(other) === baseSceneName)
  const ofFamily = byId(bases, byId(library.sceneFamilies, familyId)?.baseSceneId) ?? bases[0]
  const base = named(bases, baseSceneName) ?? (isOfAnother ? undefined : ofFamily)
  // As a base it would have the key of the intact place, unless its state tells the two apart.
  if (!base) return sceneAssetStateHasMajorSpatialChange(state) ? { ...state, isBaseState: true } : state
  const forerunner = named(kin, row.assetState.inheritedFromSceneName) ?? base
  return { ...state, baseSceneId: base.id, inheritedFromSceneId: forerunner.id }
}

/** The card, once the author has said in the review that it is this one, or that it stands in this family. */
function placedByAuthor<Card extends Partial<SceneLocationRecord>>(
  card: Card,
  { foundFamilyName }: SceneExtractionCandidate,
  family?: SceneFamilyRecord,
): Card {
  return foundFamilyName ? rememberingFamily(card, foundFamilyName, family) : card
}

function newSceneFields(row: SceneExtractionCandidate, family?: SceneFamilyRecord): Partial<SceneLocationRecord> {
  const { extractionAssetId: id, name, type, description, familyRole, firstSeenTitle, generateAssetImage } = row
  const fields = { id, name, type, description, familyRole, firstSeenTitle, generateAssetImage }
  return placedByAuthor(
    { ...rememberingName({ name: foundNameOf(row) }, fields), ...joinSceneFindings(row, row) },
    row,
    family,
  )
}

function mergedSceneFields(
  held: SceneLocationRecord,
  row: SceneExtractionCandidate,
  family?: SceneFamilyRecord,
): Partial<SceneLocationRecord> {
  const isAuthorsWord = row.targetEdited || row.name !== foundNameOf(row)
  const { formerNames, formerFamilies } = isAuthorsWord
    ? placedByAuthor(rememberingName({ name: foundNameOf(row) }, held), row, family)
    : held
  return {
    ...joinSceneFindings(held, row),
    ...(formerNames && { formerNames }),
    ...(formerFamilies && { formerFamilies }),
    description: mergeSceneDescription(held, row),
    type: held.type === '场景' ? row.type : held.type,
    firstSeenTitle: held.firstSeenTitle || row.firstSeenTitle,
  }
}

/** A family's named base first, since the first base becomes the family's; derived states after their forerunners. */
function inWritingOrder({ candidates, familyCandidates }: Reviewed): SceneExtractionCandidate[] {
  const chosen = candidates.filter(isChosen)
  const baseNames = new Map(familyCandidates.map(({ key, baseSceneName }) => [key, baseSceneName]))
  function depthOf(row: SceneExtractionCandidate, passed: SceneExtractionCandidate[]): number {
    if (!sceneShouldRunAsDerivedState(row)) return baseNames.get(row.familyKey) === foundNameOf(row) ? 0 : 1
    const path = [...passed, row]
    const forerunner = chosen.find(
      (other) =>
        other.familyKey === row.familyKey &&
        foundNameOf(other) === row.assetState.inheritedFromSceneName &&
        !path.includes(other),
    )
    return Math.max(2, forerunner ? depthOf(forerunner, path) + 1 : 0)
  }
  const depths = chosen.map((row) => ({ row, depth: depthOf(row, []) }))
  return depths.sort((a, b) => a.depth - b.depth).map(({ row }) => row)
}

/** Throws a sentence for the user, before anything is written, when a chosen target is gone. */
export function writeReviewedScenes(review: Reviewed, writer: SceneLibraryWriter) {
  const sceneOf = (id?: string) => byId(writer.read().sceneLocations, id)
  const familyOf = (id: string) => byId(writer.read().sceneFamilies, id)
  const targetOf = (row: SceneExtractionCandidate) => sceneOf(row.extractionAssetId) ?? sceneOf(row.mergeTargetId)
  const scenes = inWritingOrder(review)
  const astray = scenes.find((row) => row.mergeTargetId !== NEW_SCENE_TARGET && !targetOf(row))
  if (astray) throw vanishedTargetError(astray.name)

  const families = review.familyCandidates.filter(isChosen)
  const familyIds = new Map(families.map((row) => [row.key, writeFamily(row, review, writer)]))
  // By family and the name in the text, which the scene need not bear.
  const written = new Map<string, string>()

  function create(row: SceneExtractionCandidate): SceneLocationRecord | undefined {
    const familyId = familyIds.get(row.familyKey) ?? unchosenFamilyId(row, review, writer)
    const assetState = linkedState(row, familyId, writer.read(), written, review)
    return sceneOf(writer.createScene({ ...newSceneFields(row, familyOf(familyId)), familyId, assetState }))
  }

  for (const row of scenes) {
    const target = targetOf(row)
    const scene = target ?? create(row)
    if (!scene) continue
    if (target || scene.id !== row.extractionAssetId)
      writer.updateScene(scene.id, mergedSceneFields(scene, row, familyOf(scene.familyId)))
    const name = `${scene.familyId}:${normalizeSceneName(foundNameOf(row))}`
    if (!written.has(name)) written.set(name, scene.id)
  }
  return { familyCount: families.length, sceneCount: scenes.length }
}
