// A checked asset topic in the form that the import and the reviews read.

import { normalizeCharacterAgeProfile } from '../../characters/age-profile'
import { inferCharacterAssetKind } from '../../characters/asset-kind'
import { normalizeCharacterVoiceProfile } from '../../characters/voice-profile'
import type { AssetExtractionPayload } from '../../extraction/candidates'
import { characterExtractionSchema, propExtractionSchema, sceneExtractionSchema } from '../../extraction/schemas'
import type { AssetExtractionType } from '../../extraction/types'
import { normalizeSceneAssetState } from '../../scenes/normalize'
import { groupBy } from '../../values'
import { unresolvedClustersOf } from '../assets/review'
import { type AssetReviewData, type CandidateIdentity, type UnresolvedCluster, unresolvedNote } from '../assets/types'
import type { EntityRegistry } from '../registry/types'
import { stableId } from '../stable-id'
import { type IntegrationResult, KINDS_OF_TOPIC } from './topics'

/**
 * Parses the output by the topic's schema and then fills in what the payload needs beyond it.
 * Output that does not fit the schema throws here, before any identity is made.
 */
function payloadOf(topic: AssetExtractionType, output: unknown): Partial<AssetExtractionPayload> {
  if (topic === 'props') return propExtractionSchema.parse(output)
  if (topic === 'characters') {
    const { characters, appearances } = characterExtractionSchema.parse(output)
    const completed = characters.map((row) => ({
      ...row,
      assetKind: inferCharacterAssetKind(row),
      ageProfile: normalizeCharacterAgeProfile(row.ageProfile),
      voiceProfile: normalizeCharacterVoiceProfile(row.voiceProfile),
    }))
    return { characters: completed, appearances }
  }
  const { scenes, sceneFamilies } = sceneExtractionSchema.parse(output)
  // The defaults apply where a field is absent. The fields after `...row` override the row's own,
  // so their order matters: a visual description from the output is blanked, and a scene without a
  // family name takes its own name as one.
  const completed = scenes.map(({ assetCode = '', generateAssetImage = true, ...row }) => ({
    ...row,
    assetCode,
    generateAssetImage,
    visualDescription: '',
    familyName: row.familyName || row.name,
    assetState: { ...row.assetState, ...normalizeSceneAssetState(row.assetState, row.name) },
  }))
  return { scenes: completed, sceneFamilies }
}

function identitiesOf(result: IntegrationResult, payload: Partial<AssetExtractionPayload>): CandidateIdentity[] {
  // Maps each bound path to the first entity of its binding, or to '' if it has none. It is built
  // in full first, because a scene looks up the path of its family below.
  const entityAt = new Map(result.evidenceBindings.map(({ path, entityIds }) => [path, entityIds[0] ?? '']))
  return result.evidenceBindings.map(({ path, evidenceIds }) => {
    const entityId = entityAt.get(path) ?? ''
    const [group, at] = path.split('.')
    if (group === 'appearances') {
      // The binding of an appearance names its character, so that becomes the parent. The path
      // goes into the derived id, which keeps two appearances of one character distinct and keeps
      // them from counting as doubled cards of the character.
      return { path, entityId: stableId('appearance', entityId, path), evidenceIds, parentEntityId: entityId }
    }
    const familyName = group === 'scenes' && payload.scenes?.[Number(at)]?.familyName
    // Finds the family's row by name and then the entity bound to that row. For other groups
    // `familyName` is false and matches no name, so the path has no entry and the parent is left
    // out.
    const family = entityAt.get(`sceneFamilies.${payload.sceneFamilies?.findIndex(({ name }) => name === familyName)}`)
    return { path, entityId, evidenceIds, ...(family && { parentEntityId: family }) }
  })
}

/** Only a scene has several records, one for each state. Any other entity that has them must not be imported unseen. */
function doubledEntities(identities: CandidateIdentity[], registry: EntityRegistry): UnresolvedCluster[] {
  // Rows are counted by entity: a prop with the paths "props.0" and "props.3" is reported, while a
  // scene with two states is not.
  const rows = groupBy(identities, ({ entityId }) => entityId)
  return registry.entities
    .filter(({ id, kind }) => kind !== 'scene' && (rows.get(id)?.length ?? 0) > 1)
    .map(({ id, kind }) => ({ id, kind, reason: '同一登记身份被整理成了多张资产卡', entityIds: [id] }))
}

export function toAssetReviewData(
  result: IntegrationResult,
  topic: AssetExtractionType,
  registry: EntityRegistry,
): AssetReviewData {
  const assetPayload = payloadOf(topic, result.output)
  // Needs the completed payload, not the raw output, since families are matched by the family
  // names filled in there.
  const candidateIdentities = identitiesOf(result, assetPayload)
  // Entities with at least one row. Clusters are then judged among these alone, so a doubt about
  // an entity that was not delivered does not hold up the import.
  const delivered = registry.entities.filter(({ id }) => candidateIdentities.some((it) => it.entityId === id))
  const unresolvedClusters = [
    ...unresolvedClustersOf({ ...registry, entities: delivered }),
    ...doubledEntities(candidateIdentities, registry),
  ]
  const total = registry.entities.filter(({ kind }) => KINDS_OF_TOPIC[topic].includes(kind)).length
  // What is neither delivered nor expressly excluded is told to the user: of 12 entities, with 9
  // delivered and 1 excluded, 2 are reported as left out. At 0 there is no note.
  const leftOut = total - delivered.length - (result.excludedEntities?.length ?? 0)
  const leftOutNote = leftOut ? [`${leftOut}个出场较少的对象未在本次整理，可用资产提取或按名称补漏补齐。`] : []
  return {
    assetPayload,
    assetReviewSidecar: { candidateIdentities, unresolvedClusters, ungroupedCount: 0 },
    reviewNotes: [...unresolvedNote(unresolvedClusters.length), ...leftOutNote],
    assetReviewWriteEligible: true,
  }
}
