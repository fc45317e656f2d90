import type { AssetExtractionPayload } from '@shared/extraction/candidates'
import { writeReviewedCharacters } from '@shared/extraction/review/character-writes'
import { extractionAssetId } from '@shared/extraction/review/draft'
import { planPropReviewWrites } from '@shared/extraction/review/prop-writes'
import { writeReviewedScenes } from '@shared/extraction/review/scene-writes'
import { mergeAssetExtractionRecords } from '@shared/extraction/state'
import { type AssetExtractionRecord, type AssetExtractionType, assetExtractionTypes } from '@shared/extraction/types'
import { newPropItem, updatedPropItem } from '@shared/props/editing'
import {
  newSceneFamily,
  newSceneLocation,
  sceneIdentityKeyIn,
  updatedSceneFamily,
  withUpdatedScene,
} from '@shared/scenes/editing'
import { uniqueId } from '@shared/values'
import type { Findings } from '@shared/workspace/titled-chapters'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { type CoReadingRows, candidateIdOf, coReadingRows } from './rows'

export interface CoReadingApproval extends Findings {
  projectId: string
  taskId: string
  startedAt?: string
  found: AssetExtractionPayload
  candidateIds: readonly string[]
  /** Candidate id to the id of the card that it is written onto. */
  reuse: Readonly<Record<string, string>>
  /** The chapters that a later reading may leave out, once the review is finished. */
  read?: { [Kind in AssetExtractionType]?: readonly AssetExtractionRecord[] }
}

/** The scenes are written by the rules of the reviews, but a new card is new even beside one of the same place. */
function withScenes(held: ProjectWorkspace, candidates: CoReadingRows['scenes']): ProjectWorkspace {
  let workspace = held
  const change = (changes: Partial<ProjectWorkspace>) => {
    workspace = { ...workspace, ...changes }
  }
  writeReviewedScenes(
    { candidates, familyCandidates: [] },
    {
      read: () => workspace,
      createFamily({ id = uniqueId('scene-family'), ...fields }) {
        const { sceneFamilies } = workspace
        change({ sceneFamilies: [...sceneFamilies, newSceneFamily(fields, id, sceneFamilies.length)] })
        return id
      },
      updateFamily: (id, fields) =>
        change({
          sceneFamilies: workspace.sceneFamilies.map((one) => (one.id === id ? updatedSceneFamily(one, fields) : one)),
        }),
      createScene({ id = uniqueId('scene'), ...fields }) {
        const { sceneFamilies, sceneLocations } = workspace
        const scene = newSceneLocation(fields, id, sceneLocations.length)
        const identityKey = sceneIdentityKeyIn(sceneFamilies, scene)
        const hasScene = (sceneId: string) => sceneLocations.some((one) => one.id === sceneId)
        change({
          sceneLocations: [...sceneLocations, { ...scene, identityKey }],
          sceneFamilies: sceneFamilies.map((family) =>
            family.id === scene.familyId && !hasScene(family.baseSceneId) && scene.assetState.isBaseState
              ? { ...family, baseSceneId: id }
              : family,
          ),
        })
        return id
      },
      updateScene: (id, fields) =>
        change({
          sceneLocations: withUpdatedScene(workspace.sceneLocations, id, fields, workspace.sceneFamilies),
        }),
    },
  )
  return workspace
}

function withProps(
  workspace: ProjectWorkspace,
  candidates: CoReadingRows['props'],
  startedAt?: string,
): ProjectWorkspace {
  let { propItems } = workspace
  for (const { targetId, fields } of planPropReviewWrites(candidates, workspace, startedAt)) {
    const id = targetId || fields.id || uniqueId('prop')
    if (targetId) propItems = propItems.map((prop) => (prop.id === id ? updatedPropItem(prop, fields) : prop))
    else if (!propItems.some((prop) => prop.id === id))
      propItems = [...propItems, newPropItem(fields, id, propItems.length)]
  }
  return { ...workspace, propItems }
}

/** The approved candidates as cards. Writing the same approval again adds nothing. */
export function writeCoReadingCards(workspace: ProjectWorkspace, approval: CoReadingApproval) {
  const { projectId, taskId, found, candidateIds, reuse, read = {} } = approval
  const scope = { projectId, runId: taskId }
  const approved = new Set(candidateIds)
  const assetIds: string[] = []

  function chosen<Row extends CoReadingRows[AssetExtractionType][number]>(
    kind: AssetExtractionType,
    rows: Row[],
  ): Row[] {
    return rows.flatMap((row) => {
      const id = candidateIdOf(kind, row)
      if (!approved.has(id)) return []
      const target = reuse[id]
      const assetId = extractionAssetId(scope, kind, row.key)
      assetIds.push(target ?? assetId)
      const written = { ...row, selected: true, extractionAssetId: assetId }
      return [target ? { ...written, mergeTargetId: target } : written]
    })
  }

  const rows = coReadingRows(found)
  const people = { ...scope, candidates: chosen('characters', rows.characters), appearances: [], processedChapters: [] }
  const { characters } = writeReviewedCharacters(people, workspace)
  const assetExtractionState = assetExtractionTypes.reduce(
    (state, kind) => mergeAssetExtractionRecords(state, kind, read[kind] ?? []),
    workspace.assetExtractionState,
  )
  const withCast = { ...workspace, characters, assetExtractionState }
  const withPlaces = withScenes(withCast, chosen('scenes', rows.scenes))
  return { workspace: withProps(withPlaces, chosen('props', rows.props), approval.startedAt), assetIds }
}
