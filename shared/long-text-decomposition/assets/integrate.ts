// The final result of an asset topic: records made from the cards, overwritten with what the model wrote about each.
import { formTag } from '../../characters/form'
import { withPlainNames } from '../../characters/found-names'
import { CHARACTER_IMPORTANCES } from '../../characters/types'
import { createEmptyCharacterVoiceProfile } from '../../characters/voice-profile'
import type { AssetExtractionPayload, ExtractedCharacter, ExtractedScene } from '../../extraction/candidates'
import type { AssetExtractionType } from '../../extraction/types'
import type { ExtractedProp } from '../../props/types'
import { ASSET_IMPORTANCES } from '../../scenes/types'
import { sha256Hex } from '../../text/sha256'
import { choice, trimmedText } from '../../values'
import { ContentValidationError } from '../content-errors'
import { distinct, indexBy } from '../lists'
import { type ReadingCard, type ReadingEvidence, scopeOf } from '../reading/card'
import { snippetOf } from '../reading/quotes'
import { type AmbiguityCluster, aliasesBeside, type EntityRegistry, type RegistryEntity } from '../registry/types'
import { type AssetRow, readAssetRows } from './answer'
import {
  type AssetObservation,
  assertSimpleAssetKinds,
  characterContextEvidence,
  citedEvidence,
  observationNumber,
  ownerOf,
  rowOfObservation,
  simpleAssetObservations,
} from './observations'
import { distinctSnippets } from './records'
import { toAssetExtractionReview } from './review'
import { type AssetIntegrationResult, KIND_OF_TOPIC, ungroupedNote, unresolvedNote } from './types'

/**
 * One card in the making. The observations are exactly those that the row's sources name, sorted
 * in the order of the book, and entityOfAsset and describedCharacter rely on the two belonging
 * together.
 */
interface Asset {
  row: AssetRow
  observations: AssetObservation[]
}

/** The answered assets, then one for each observation that none of them claims. */
function claimObservations(rows: readonly AssetRow[], all: readonly AssetObservation[]): Asset[] {
  const known = indexBy(all, ({ id }) => id)
  // Starts with every observation and loses one at each claim, so what remains is what no row
  // named. With a1 to a4 and rows claiming [a1, a3] and [a2], the result has three assets, the
  // last one made from a4 alone.
  const unclaimed = new Map(known)
  function claim(id: string): AssetObservation {
    const observation = known.get(id)
    if (!observation) throw new ContentValidationError('UNKNOWN_ASSET_SOURCE', '资产引用了本专题不存在的观察', [id])
    // Map.delete returns true only while the id is still present. A second row that names the same
    // observation therefore falls through to the duplicate error, since one observation cannot
    // prove two identities.
    if (unclaimed.delete(id)) return observation
    throw new ContentValidationError('DUPLICATE_ASSET_SOURCE', '同一观察被分配给多个独立资产，请核对身份', [id])
  }
  // Observations are numbered in the order of the book.
  const inOrder = (a: AssetObservation, b: AssetObservation) => observationNumber(a.id) - observationNumber(b.id)
  // An id repeated within one row is dropped before claiming, otherwise the row would collide with
  // itself and be rejected as a duplicate. Sorting by number puts a10 after a9, which sorting by
  // text would not.
  const answered = rows.map((row) => ({ row, observations: distinct(row.sources).map(claim).sort(inOrder) }))
  // Answered assets keep the positions of their rows and the unclaimed ones follow. The count of
  // ungrouped assets later depends on this being a pure addition.
  return [...answered, ...[...unclaimed.values()].map((it) => ({ row: rowOfObservation(it), observations: [it] }))]
}

/**
 * Turns an asset into an entity of the same shape as the registered ones, so that the review can
 * be built from assets in place of the registry's own entities.
 */
function entityOfAsset(
  { row, observations }: Asset,
  context: readonly ReadingEvidence[],
  topic: AssetExtractionType,
  { projectId, sourceHash }: EntityRegistry,
): RegistryEntity {
  const mentions = observations.map(({ mention }) => mention)
  const mentionIds = mentions.map(({ id }) => id)
  // The id is a hash over project, source, topic and the sorted mention ids, cut to 24 hex digits.
  // The same set of mentions gives the same id in any order, and a new name from the model does
  // not change it. Moving a mention from one asset to another changes the ids of both.
  return {
    id: `entity-${sha256Hex(JSON.stringify([projectId, sourceHash, topic, mentionIds.toSorted()])).slice(0, 24)}`,
    kind: KIND_OF_TOPIC[topic],
    name: row.name,
    aliases: aliasesBeside(row.name, [row, ...mentions]),
    mentionIds,
    evidenceIds: distinct([...mentions.flatMap(({ evidenceIds }) => evidenceIds), ...context.map(({ id }) => id)]),
  }
}

/** An identity whose rows could not be merged is in doubt too, or the import would add the hero twice. */
function clustersToWatch({ ambiguityClusters, entities }: EntityRegistry): AmbiguityCluster[] {
  // The registry's own clusters come first, then one for each registered entity with all its
  // mentions. These are the identities before integration, so an entity whose mentions ended up in
  // two assets can still be recognised as one.
  const reason = '同一登记身份的资料未能归并为一张资产卡'
  return [...ambiguityClusters, ...entities.map(({ id, kind, mentionIds }) => ({ id, kind, mentionIds, reason }))]
}

const tagsOf = (record: { tags: string[] }, row: AssetRow) => distinct([...record.tags, ...(row.tags ?? [])])

/**
 * A form given by the row wins. Otherwise animal is looked for before nonhuman among the tags, so
 * a character tagged with both comes out as animal. When neither is found the tags are returned
 * untouched.
 */
function withForm(tags: string[], given: AssetRow['form']): string[] {
  const form = given ?? ['animal', 'nonhuman'].find((name) => tags.includes(formTag(name)))
  // formTag with an empty name serves as the prefix shared by all form tags. The old ones are
  // removed before the chosen one is added, so a character never carries two contradicting forms.
  return form ? [...tags.filter((tag) => !tag.startsWith(formTag(''))), formTag(form)] : tags
}

function describedCharacter(record: ExtractedCharacter, { row, observations }: Asset): ExtractedCharacter {
  /** An age or a voice counts only with one of the asset's own observations behind it. */
  function supported(text: string | undefined, source: string | undefined) {
    // The source has to be the id of an observation of this very asset, and that observation has
    // to cite evidence on its card. For an asset made from a1 and a4, an ageSource of a7 finds
    // nothing, so the text is dropped and the record keeps its own profile.
    const cited = observations.filter(({ id }) => id === source).flatMap(citedEvidence)
    return text?.trim() && cited.length ? { text: text.trim(), evidence: distinctSnippets(cited.map(snippetOf)) } : null
  }
  const age = supported(row.age, row.ageSource)
  const voice = supported(row.voice, row.voiceSource)
  // Used only inside a supported age: a lifeStage that comes without a valid age and ageSource has
  // no effect.
  const lifeStage = row.lifeStage ?? 'unknown'
  return {
    ...record,
    description: row.description,
    tags: withForm(tagsOf(record, row), row.form),
    role: trimmedText(row.role) || record.role,
    importance: choice(row.importance, CHARACTER_IMPORTANCES, record.importance),
    assetKind: row.assetKind ?? record.assetKind,
    ageProfile: age
      ? { lifeStage, ageDescription: age.text, basis: 'explicit', evidence: age.evidence, confidence: 0.8 }
      : record.ageProfile,
    voiceProfile: voice
      ? {
          ...createEmptyCharacterVoiceProfile(),
          description: voice.text,
          sampleText: '',
          basis: 'inferred',
          evidence: voice.evidence,
          confidence: 0.6,
        }
      : record.voiceProfile,
  }
}

/**
 * The description is replaced outright, while a blank type and an importance outside the list fall
 * back to what the record took from the cards. Tags are joined, not replaced.
 */
function describedThing<Thing extends ExtractedScene | ExtractedProp>(record: Thing, { row }: Asset): Thing {
  return {
    ...record,
    description: row.description,
    tags: tagsOf(record, row),
    type: trimmedText(row.type) || record.type,
    importance: choice(row.importance, ASSET_IMPORTANCES, record.importance),
  }
}

function describedProp(record: ExtractedProp, asset: Asset): ExtractedProp {
  // These four fields have no fallback to the record, unlike type and importance. They describe
  // the last known state, so the row's word replaces whatever was gathered from the cards, even
  // where the row is silent.
  const { holder, scene, storyFunction, currentState } = asset.row
  return {
    ...describedThing(record, asset),
    holderName: trimmedText(holder),
    sceneName: trimmedText(scene),
    storyFunction: trimmedText(storyFunction),
    currentState: trimmedText(currentState),
  }
}

/** The records of the topic's own group stand in the order of the assets. */
function describedPayload(topic: AssetExtractionType, payload: AssetExtractionPayload, assets: readonly Asset[]) {
  // Record number n is described by asset number n, with no check of ids. The payload must
  // therefore hold one record per entity in the order in which the entities were handed to the
  // review. Appearances and scene families pass through unchanged.
  const { characters, appearances, scenes, sceneFamilies, props } = payload
  if (topic === 'props') return { props: props.map((record, at) => describedProp(record, assets[at]!)) }
  if (topic === 'scenes') return { scenes: scenes.map((it, at) => describedThing(it, assets[at]!)), sceneFamilies }
  return { characters: characters.map((record, at) => describedCharacter(record, assets[at]!)), appearances }
}

export function integrateAssetRows(
  answered: readonly AssetRow[],
  topic: AssetExtractionType,
  cards: readonly ReadingCard[],
  registry: EntityRegistry,
  keepAmbiguities: boolean,
): AssetIntegrationResult {
  const rows = topic === 'characters' ? withPlainNames(answered) : answered
  const all = simpleAssetObservations(topic, cards, registry)
  // Claiming comes before the check of kinds because it rejects unknown ids, whereas
  // assertSimpleAssetKinds silently skips a source that it cannot resolve.
  const assets = claimObservations(rows, all)
  assertSimpleAssetKinds(rows, topic, registry)
  // An empty list of observations gives an empty map, so context evidence is added only for
  // characters and only when ambiguities are kept.
  const around = characterContextEvidence(keepAmbiguities && topic === 'characters' ? all : [], registry)
  const entities = assets.map((asset) => {
    // An asset may join observations of several registered entities, so it receives the context
    // evidence of each owner. When one entity was split, each of its assets receives that entity's
    // context.
    const owners = distinct(asset.observations.map((observation) => ownerOf(observation, registry).id))
    const context = owners.flatMap((id) => around.get(id) ?? [])
    return entityOfAsset(asset, context, topic, registry)
  })
  // Without ambiguities both the clusters and the decisions of the registry are blanked in the
  // copy passed on. With them the registry's decisions stay and only the list of clusters is
  // extended.
  const ambiguities = keepAmbiguities
    ? { ambiguityClusters: clustersToWatch(registry) }
    : { ambiguityClusters: [], decisions: [] }
  // The assets' entities take the place of the registered ones here, so the payload and the review
  // are both built per asset. The registry itself is not changed.
  const { payload, ...review } = toAssetExtractionReview(cards, { ...registry, entities, ...ambiguities })
  // Entities were mapped from assets one for one, so the same index pairs an entity's id with its
  // row.
  const knownNames = new Map(entities.map(({ id }, at) => [id, trimmedText(assets[at]?.row.known)]))
  const candidateIdentities = review.candidateIdentities.map((identity) => {
    const knownName = knownNames.get(identity.entityId)
    return knownName ? { ...identity, knownName } : identity
  })
  const output = describedPayload(topic, payload, assets)
  // Unclaimed observations were appended after the rows, so the difference is their number: 5
  // assets from 3 rows means 2 ungrouped.
  const ungroupedCount = assets.length - rows.length
  return {
    type: 'integration',
    schemaVersion: 1,
    topic,
    complete: true,
    output,
    ...scopeOf(registry),
    chunkIds: cards.map(({ chunkId }) => chunkId),
    assetPayload: output,
    assetReviewSidecar: { ...review, candidateIdentities, ungroupedCount },
    reviewNotes: [...ungroupedNote(ungroupedCount), ...unresolvedNote(review.unresolvedClusters.length)],
    assetReviewWriteEligible: true,
  }
}

export function materializeSimpleAssetIntegration(
  answer: unknown,
  topic: AssetExtractionType,
  cards: readonly ReadingCard[],
  registry: EntityRegistry,
  keepAmbiguities = false,
): AssetIntegrationResult {
  // The answer is untyped until readAssetRows has turned it into rows. Callers that already hold
  // rows can enter at integrateAssetRows instead.
  return integrateAssetRows(readAssetRows(answer, registry), topic, cards, registry, keepAmbiguities)
}
