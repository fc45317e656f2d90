// Scenes are found chunk by chunk. For the review, all findings of one place in one state become one candidate.
import { type WithRemovals, withoutRemoved } from '@shared/assets/removed-labels'
import {
  defaultAssetState,
  normalizeAssetStateDependency,
  sceneShouldRunAsDerivedState,
} from '@shared/scenes/asset-state'
import { comparedSceneState, normalizeExtractedSceneAssetIdentity } from '@shared/scenes/base-state'
import type { SceneLibrary } from '@shared/scenes/batch-plan'
import { isSamePlace, placeWithoutHouse, sceneAssetStateHasMajorSpatialChange } from '@shared/scenes/identity'
import { normalizeSceneName, uniqueEvidence, uniqueStrings } from '@shared/scenes/lists'
import type { AssetImportance, EvidenceSnippet, ExtractedSceneAssetState, SceneSourceRef } from '@shared/scenes/types'
import { DEFAULT_SCENE_DESCRIPTION, isStandIn } from '@shared/stand-ins/texts'
import { uniqueBy } from '@shared/values'
import type { ExtractedScene } from '../candidates'
import { formerPlacesOf, placeOf, sceneKey } from '../keys'
import {
  compareByWeight,
  entityKey,
  higherImportance,
  type LongTextIdentity,
  type ReviewRow,
  shownConfidence,
  withKnownSelected,
  withoutSharedTargets,
} from './rows'

// No id holds a colon.
export const NEW_SCENE_TARGET = 'target:new'

const MIN_SELECTED_CONFIDENCE = 0.55
const MAX_ELEMENTS = 30

export interface FoundScene extends ExtractedScene, LongTextIdentity {
  longTextFamilyIdentityId?: string
}

export interface SceneExtractionCandidate extends FoundScene, ReviewRow {
  familyKey: string
  /** As the text has it, wherever the author puts the scene in the review. */
  foundFamilyName?: string
  assetState: ExtractedSceneAssetState
  /** A scene's id, or `NEW_SCENE_TARGET`. */
  mergeTargetId: string
  initialMergeTargetId: string
  /** Several scenes may be the one that was found. It waits until the author says which. */
  isContested?: boolean
}

export function normalizeSourceRefs(
  refs: readonly (EvidenceSnippet & { reason?: string })[],
  limit = 20,
): SceneSourceRef[] {
  const whole = refs
    .map((ref) => ({
      chapterTitle: ref.chapterTitle.trim(),
      snippet: ref.snippet.trim(),
      reason: ref.reason?.trim() || '正文证据',
    }))
    .filter(({ chapterTitle, snippet }) => chapterTitle && snippet)
  return uniqueBy(whole, (ref) => JSON.stringify(ref)).slice(0, limit)
}

const familyNameOf = (scene: FoundScene) => scene.familyName?.trim() || scene.name.trim()
const familyKeyOf = (scene: FoundScene) =>
  entityKey(scene.longTextFamilyIdentityId) || normalizeSceneName(familyNameOf(scene))

const stateOf = ({ assetState }: FoundScene, name: string): ExtractedSceneAssetState => ({
  ...defaultAssetState('', name),
  baseSceneName: '',
  inheritedFromSceneName: '',
  ...assetState,
})

/** What a later state changes in a place, rubble or a new hall, must not show in the pictures of its base state. */
export function applyFutureElementIsolation(scenes: readonly FoundScene[]): FoundScene[] {
  const future = new Map<string, string[]>()
  for (const scene of scenes.filter(sceneShouldRunAsDerivedState)) {
    const { changedElements, forbiddenFutureElements } = stateOf(scene, scene.name)
    const key = familyKeyOf(scene)
    future.set(
      key,
      uniqueStrings([...(future.get(key) ?? []), ...changedElements, ...forbiddenFutureElements], MAX_ELEMENTS),
    )
  }
  return scenes.map((scene) => {
    const elements = future.get(familyKeyOf(scene))
    if (!elements?.length || sceneShouldRunAsDerivedState(scene)) return scene
    const state = stateOf(scene, scene.name)
    const forbiddenFutureElements = uniqueStrings([...state.forbiddenFutureElements, ...elements], MAX_ELEMENTS)
    return { ...scene, assetState: { ...state, forbiddenFutureElements } }
  })
}

/** Folds nights, weathers and events into the base state of their place. */
export function prepareExtractedScenes(scenes: readonly FoundScene[]): FoundScene[] {
  const completed = scenes.map((scene) =>
    scene.assetState ? { ...scene, assetState: stateOf(scene, familyNameOf(scene)) } : scene,
  )
  return applyFutureElementIsolation(completed.map(normalizeExtractedSceneAssetIdentity))
}

/**
 * A stored state has lost its changed elements, so a found one is compared without them. Which scene an earlier job
 * meant says nothing to this one.
 */
function existingSceneLookup({ sceneFamilies, sceneLocations }: SceneLibrary) {
  const families = new Map(sceneFamilies.map((family) => [family.id, family]))
  const places = sceneLocations.map(({ id, name, formerNames, formerFamilies, familyId, assetState }) => {
    const family = families.get(familyId)
    const scene = {
      name,
      formerNames,
      formerFamilies,
      familyName: family?.name,
      assetState: comparedSceneState({ ...assetState, sourceEntityId: undefined }),
    }
    const { byName, byFormerName } = formerPlacesOf(scene, family)
    return { id, generations: [[placeOf(scene)], byName, byFormerName] }
  })
  /** A name means the scene that bears it, and only without one that which bore it. */
  const generations = [0, 1, 2].map((at) =>
    places.flatMap(({ id, generations }) => [...new Set(generations[at])].map((place) => ({ id, place }))),
  )
  function idsAt(sought: string, known: readonly { id: string; place: string }[]): string[] {
    const exact = known.filter(({ place }) => place === sought)
    const found = exact.length ? exact : known.filter(({ place }) => isSamePlace(place, sought))
    return [...new Set(found.map(({ id }) => id))]
  }
  /** The ids of all that fit equally well. */
  return function resolveExistingSceneAssetIds(name: string, familyName: string, state: ExtractedSceneAssetState) {
    function idsOf(assetState: ExtractedSceneAssetState): string[] {
      const sought = placeOf({ name, familyName, assetState })
      return generations.map((known) => idsAt(sought, known)).find(({ length }) => length > 0) ?? []
    }
    const stored = { ...state, changedElements: [] }
    const found = idsOf(stored)
    // A ruin whose family had no base was stored as a base itself.
    return found.length === 0 && sceneAssetStateHasMajorSpatialChange(stored)
      ? idsOf({ ...stored, isBaseState: true })
      : found
  }
}

const shouldSelect = (importance: AssetImportance, confidence: number) =>
  importance !== 'minor' || confidence >= MIN_SELECTED_CONFIDENCE

function newCandidate(scene: FoundScene, key: string, lookUp: ReturnType<typeof existingSceneLookup>) {
  const [name, familyName] = [scene.name.trim(), familyNameOf(scene)]
  const assetState = normalizeAssetStateDependency({
    ...stateOf(scene, name),
    baseSceneId: '',
    inheritedFromSceneId: '',
  })
  const importance = scene.importance ?? 'minor'
  const known = scene.knownName?.trim()
  const matches = lookUp(name, familyName, assetState)
  const [matchedId = '', rival] =
    matches.length > 0 || !known ? matches : lookUp(known, scene.familyName?.trim() || known, assetState)
  const target = rival ? '' : matchedId
  return {
    ...scene,
    key,
    familyKey: familyKeyOf(scene),
    familyName,
    foundFamilyName: familyName,
    name,
    foundName: name,
    type: scene.type?.trim() || '场景',
    description: scene.description?.trim() || DEFAULT_SCENE_DESCRIPTION,
    familyRole: scene.familyRole?.trim() || name,
    assetState,
    sourceRefs: normalizeSourceRefs(scene.sourceRefs ?? scene.evidence),
    firstSeenTitle: scene.firstSeenTitle?.trim() || (scene.evidence[0]?.chapterTitle ?? ''),
    chapterTitles: uniqueStrings(scene.chapterTitles, Infinity),
    tags: uniqueStrings(scene.tags, 8),
    evidence: uniqueEvidence(scene.evidence, 8),
    importance,
    confidence: shownConfidence(scene.confidence),
    selected: !rival && shouldSelect(importance, scene.confidence),
    selectedEdited: false,
    targetEdited: false,
    mergeTargetId: target || NEW_SCENE_TARGET,
    initialMergeTargetId: target,
    isContested: Boolean(rival),
  }
}

type Findings = Pick<
  FoundScene,
  'tags' | 'chapterTitles' | 'visualDescription' | 'evidence' | 'sourceRefs' | 'importance'
>

export function joinSceneFindings(held: Findings & WithRemovals, found: Findings): Findings {
  return {
    tags: uniqueStrings([...held.tags, ...withoutRemoved(held, found.tags)], 8),
    chapterTitles: uniqueStrings([...held.chapterTitles, ...found.chapterTitles], Infinity),
    visualDescription: held.visualDescription.trim() ? held.visualDescription : found.visualDescription.trim(),
    evidence: uniqueEvidence([...held.evidence, ...found.evidence], 8),
    sourceRefs: normalizeSourceRefs([...held.sourceRefs, ...(found.sourceRefs ?? [])]),
    importance: higherImportance(held.importance, found.importance),
  }
}

const fuller = (held: string, found = '') => (found.trim().length > held.trim().length ? found.trim() : held)
const toldIn = (description = '') => (isStandIn(description) ? '' : description)

function withFinding(held: SceneExtractionCandidate, scene: FoundScene): SceneExtractionCandidate {
  const joined = {
    ...joinSceneFindings(held, scene),
    description: fuller(toldIn(held.description), toldIn(scene.description)) || held.description,
    visualDescription: fuller(held.visualDescription, scene.visualDescription),
  }
  const confidence = Math.max(held.confidence, scene.confidence || 0)
  // 林家老宅正厅 may have come without its house.
  const familyName = familyNameOf(scene)
  const house = held.familyName === held.name && {
    familyName,
    foundFamilyName: familyName,
    familyKey: familyKeyOf(scene),
  }
  return {
    ...held,
    ...house,
    ...joined,
    confidence,
    selected: !held.isContested && shouldSelect(joined.importance, confidence),
  }
}

export function mergeExtractedScenes(scenes: readonly FoundScene[], library: SceneLibrary): SceneExtractionCandidate[] {
  const lookUp = existingSceneLookup(library)
  const candidates = new Map<string, SceneExtractionCandidate>()
  const namesakes = new Map<string, { place: string; key: string }[]>()

  function keyOf(scene: FoundScene, stateKey: string): string {
    const entity = entityKey(scene.longTextIdentityId)
    if (entity) return `${entity}:${stateKey}`
    const place = placeOf(scene)
    const others = namesakes.get(placeWithoutHouse(place)) ?? []
    const same = others.find((other) => isSamePlace(other.place, place))
    if (same) return same.key
    const key = candidates.has(stateKey) ? place : stateKey
    namesakes.set(placeWithoutHouse(place), [...others, { place, key }])
    return key
  }

  for (const scene of scenes) {
    const stateKey = sceneKey(scene)
    if (!scene.name.trim() || !stateKey) continue
    const key = keyOf(scene, stateKey)
    const held = candidates.get(key)
    candidates.set(key, held ? withFinding(held, scene) : newCandidate(scene, key, lookUp))
  }
  const { compare } = new Intl.Collator('zh-Hans-CN')
  const stateOrder = (scene: FoundScene) => Number(sceneShouldRunAsDerivedState(scene))
  const newTarget = { mergeTargetId: NEW_SCENE_TARGET, initialMergeTargetId: '' }
  return withKnownSelected(withoutSharedTargets([...candidates.values()], newTarget)).sort(
    (a, b) => compare(a.familyName, b.familyName) || stateOrder(a) - stateOrder(b) || compareByWeight(a, b),
  )
}
