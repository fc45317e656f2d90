// The new assets of one result. They are written by the rules of the reviews, and get the ids that a review would give.

import { normalizeAssetCandidateName } from '@shared/assets/candidate-name'
import type { AssetAutoPlan } from '@shared/extraction/auto-plan'
import { mergeExtractedAppearances, mergeExtractedCharacters } from '@shared/extraction/review/character-candidates'
import { writeReviewedCharacters } from '@shared/extraction/review/character-writes'
import { extractionAssetId } from '@shared/extraction/review/draft'
import { preparePropCandidates } from '@shared/extraction/review/prop-candidates'
import { planPropReviewWrites } from '@shared/extraction/review/prop-writes'
import { entityKey, type ReviewRow } from '@shared/extraction/review/rows'
import {
  type FoundScene,
  mergeExtractedScenes,
  prepareExtractedScenes,
} from '@shared/extraction/review/scene-candidates'
import { mergeExtractedFamilies } from '@shared/extraction/review/scene-families'
import { writeReviewedScenes } from '@shared/extraction/review/scene-writes'
import type { AssetAutoReceipt } from '@shared/extraction/types'
import { normalizePropItem } from '@shared/props/normalize'
import { sceneShouldRunAsDerivedState } from '@shared/scenes/asset-state'
import { newSceneFamily, newSceneLocation, sceneIdentityKeyIn } from '@shared/scenes/editing'
import { normalizeSceneName } from '@shared/scenes/lists'
import type { SceneFamilyRecord, SceneLocationRecord } from '@shared/scenes/types'
import { groupBy, uniqueBy, uniqueTrimmedList } from '@shared/values'
import { type Candidate, HOLD_REASONS, hold, indexByLabel, isFree, link, readCandidates, spreadHolds } from './holds'
import type { AssetAutoPlanRequest as Request } from './plan-request'

type AssetKind = Parameters<typeof extractionAssetId>[1]

interface Planned extends Partial<Omit<AssetAutoPlan, 'receipt'>> {
  candidates: Candidate<unknown>[]
  /** Beside those of the candidates themselves. */
  furtherTargets?: AssetAutoReceipt['targets']
}

const NO_SCENES = { sceneFamilies: [], sceneLocations: [] }

const assetId = ({ projectId, jobId }: Request, kind: AssetKind, key: string) =>
  extractionAssetId({ projectId, runId: jobId }, kind, key)
const freeRows = <Row>(candidates: readonly Candidate<Row>[]) => candidates.filter(isFree).map(({ row }) => row)
const byEntity = <Row>(candidates: readonly Candidate<Row>[]) =>
  new Map(candidates.map((candidate) => [candidate.row.longTextIdentityId, candidate]))
const nextSortOrder = (assets: readonly { sortOrder: number }[]) =>
  assets.reduce((next, { sortOrder }) => Math.max(next, sortOrder + 1), assets.length)

function chosen<Row extends ReviewRow>(request: Request, kind: AssetKind, rows: readonly Row[]): Row[] {
  return rows.map((row) => ({ ...row, selected: true, extractionAssetId: assetId(request, kind, row.key) }))
}

function planCharacters(request: Request): Planned {
  const { projection, projectId, jobId, chapters } = request
  const people = readCandidates(request, 'characters', projection.characters, request.characters, (row) =>
    assetId(request, 'characters', entityKey(row.longTextIdentityId)),
  )
  const owners = byEntity(people)
  const ownerOf = (look: Request['projection']['appearances'][number]) =>
    owners.get(look.longTextFamilyIdentityId ?? look.longTextIdentityId)
  const looks = readCandidates(request, 'appearances', projection.appearances, [], (row) => ownerOf(row)?.assetId ?? '')
  for (const look of looks) {
    const owner = ownerOf(look.row)
    // A look goes where its character goes.
    Object.assign(look, { reason: '', assetId: owner?.assetId })
    link(look, owner)
  }
  const candidates = [...people, ...looks]
  spreadHolds(candidates)

  const review = {
    projectId,
    runId: jobId,
    processedChapters: [],
    candidates: chosen(request, 'characters', mergeExtractedCharacters(freeRows(people), [])),
    appearances: mergeExtractedAppearances(freeRows(looks)).map((look) => ({ ...look, selected: true })),
  }
  const first = nextSortOrder(request.characters)
  const characters = writeReviewedCharacters(review, { characters: [], chapters }).characters.map((character, at) => ({
    ...character,
    sortOrder: first + at,
    assetCode: `CHAR-${String(first + at + 1).padStart(2, '0')}`,
  }))
  return { candidates, characters }
}

function readSceneCandidates(request: Request) {
  const { projection } = request
  const keyOf = (row: FoundScene) => mergeExtractedScenes(prepareExtractedScenes([row]), NO_SCENES)[0]?.key
  const scenes = readCandidates(request, 'scenes', projection.scenes, request.sceneLocations, (row) => {
    const key = keyOf(row)
    return key ? assetId(request, 'scenes', key) : ''
  })
  const families = readCandidates(request, 'sceneFamilies', projection.sceneFamilies, request.sceneFamilies, (row) =>
    assetId(request, 'scene-family', entityKey(row.longTextIdentityId)),
  )
  const familyOfEntity = byEntity(families)
  const existingFamilies = indexByLabel('sceneFamilies', request.sceneFamilies)
  const familyNameOf = ({ familyName, name }: FoundScene) => familyName || name
  const kin = groupBy(scenes, ({ row }) => row.longTextFamilyIdentityId ?? normalizeSceneName(familyNameOf(row)))
  for (const members of kin.values()) {
    const bases = members.filter(({ row }) => !sceneShouldRunAsDerivedState(row))
    for (const scene of members) {
      const { longTextFamilyIdentityId: familyId, assetState } = scene.row
      if (familyId) link(scene, familyOfEntity.get(familyId))
      else if (existingFamilies(normalizeAssetCandidateName(familyNameOf(scene.row))).length)
        hold(scene, HOLD_REASONS.sameName)
      if (!bases.includes(scene))
        link(scene, bases.find(({ row }) => row.name === assetState?.baseSceneName) ?? bases[0])
    }
  }
  spreadHolds([...scenes, ...families])
  // Such a family would stay empty if its scenes were merged into others.
  for (const family of families)
    if (kin.get(family.row.longTextIdentityId)?.some(isFree) === false) hold(family, HOLD_REASONS.parent)
  return { scenes, families }
}

function planScenes(request: Request): Planned {
  const { scenes, families } = readSceneCandidates(request)
  const candidates = chosen(
    request,
    'scenes',
    mergeExtractedScenes(prepareExtractedScenes(freeRows(scenes)), NO_SCENES),
  )
  const familyCandidates = chosen(request, 'scene-family', mergeExtractedFamilies(freeRows(families), candidates, []))
  const sceneFamilies: SceneFamilyRecord[] = []
  const sceneLocations: SceneLocationRecord[] = []
  const [firstFamily, firstScene] = [nextSortOrder(request.sceneFamilies), nextSortOrder(request.sceneLocations)]
  writeReviewedScenes(
    { candidates, familyCandidates },
    {
      read: () => ({ sceneFamilies, sceneLocations }),
      createFamily({ id = '', ...fields }) {
        sceneFamilies.push(newSceneFamily(fields, id, firstFamily + sceneFamilies.length))
        return id
      },
      createScene({ id = '', ...fields }) {
        const scene = newSceneLocation(fields, id, firstScene + sceneLocations.length)
        sceneLocations.push({ ...scene, identityKey: sceneIdentityKeyIn(sceneFamilies, scene) })
        return id
      },
      updateFamily() {},
      updateScene() {},
    },
  )

  const members = groupBy(sceneLocations, ({ familyId }) => familyId)
  const familyIds = new Map(sceneLocations.map(({ id, familyId }) => [id, familyId]))
  return {
    candidates: [...scenes, ...families],
    sceneLocations,
    sceneFamilies: sceneFamilies.map((family) => ({
      ...family,
      baseSceneId: members.get(family.id)?.find(({ assetState }) => assetState.isBaseState)?.id ?? '',
    })),
    // A scene that names no family of the job brings its own.
    furtherTargets: scenes
      .filter((scene) => isFree(scene) && !scene.row.longTextFamilyIdentityId)
      .map(({ row, assetId }) => ({ entityId: row.longTextIdentityId, assetId: familyIds.get(assetId) ?? assetId })),
  }
}

function planProps(request: Request): Planned {
  const props = readCandidates(request, 'props', request.projection.props, request.propItems, (row) =>
    assetId(request, 'props', row.longTextIdentityId),
  )
  const holders = indexByLabel('characters', request.characters)
  const places = indexByLabel('scenes', request.sceneLocations)

  function linkByName(prop: Candidate<unknown>, bearers: typeof holders, name = ''): string {
    if (!name.trim()) return ''
    const [id = '', rival] = bearers(normalizeAssetCandidateName(name))
    if (!id || rival) hold(prop, HOLD_REASONS.propLink)
    return id
  }

  const links = new Map(
    props.map((prop) => {
      const characterId = linkByName(prop, holders, prop.row.holderName)
      return [prop.assetId, { characterId, sceneLocationId: linkByName(prop, places, prop.row.sceneName) }]
    }),
  )
  const rows = chosen(request, 'props', preparePropCandidates(freeRows(props), []))
  const first = nextSortOrder(request.propItems)
  const propItems = planPropReviewWrites(rows, { propItems: [], sceneLocations: [], characters: [], chapters: [] }).map(
    ({ fields }, at) => normalizePropItem({ ...fields, ...links.get(fields.id ?? '') }, first + at),
  )
  return { candidates: props, propItems }
}

const PLANNERS = { characters: planCharacters, scenes: planScenes, props: planProps }

/** Adds only. The same request gives the same ids, so a second import of a result finds them taken. */
export function planAutomaticAssets(request: Request): AssetAutoPlan {
  const { candidates, furtherTargets = [], ...assets } = PLANNERS[request.assetType](request)
  const held = candidates.filter((candidate) => !isFree(candidate))
  const targets = candidates.filter(isFree).map(({ row, assetId }) => ({ entityId: row.longTextIdentityId, assetId }))
  return {
    ...{ characters: [], sceneFamilies: [], sceneLocations: [], propItems: [] },
    ...assets,
    receipt: {
      jobId: request.jobId,
      resultId: request.resultId,
      pendingPaths: held.map(({ path }) => path),
      reasons: uniqueTrimmedList(held.map(({ reason }) => reason)),
      targets: uniqueBy([...targets, ...furtherTargets], (target) => JSON.stringify(target)),
    },
  }
}
