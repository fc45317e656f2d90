// Cuts a topic into units that fit the model: reads of observations, merges of their rows, and one unit that collects.
import { groupByEach, slicesOf } from '@shared/values'
import type { AssetExtractionType } from '../../extraction/types'
import { asRecord, asText, groupBy, recordList } from '../../values'
import { createUnionFind, distinct, fittingRuns } from '../lists'
import type { LongTextModelSnapshot } from '../model-snapshot'
import { decompositionCallOutputTokens, tansyCapacity } from '../output-budget'
import type { PromptFits } from '../prompt-budget'
import type { ReadingCard } from '../reading/card'
import type { LongTextConfiguration, LongTextResultRecord, LongTextUnitSpec } from '../records'
import { readingResultIds } from '../registry/registrar'
import { type EntityRegistry, labelsOf } from '../registry/types'
import { isTansyWorkflow } from '../vocabulary'
import { type AssetObservation, ownerOf, simpleAssetObservations } from './observations'
import { buildSimpleAssetIntegrationPrompt } from './prompt'

/** The member `assetBatch` of a unit's input. */
type AssetBatchInput = { mode: 'read'; observationIds: string[] } | { mode: 'merge' } | { mode: 'collect' }

type SavedResults = readonly Pick<LongTextResultRecord, 'id' | 'kind' | 'data'>[]
type Batch = AssetObservation[]

const TOPIC_LABELS = { characters: '角色', scenes: '场景', props: '道具' }
/**
 * observations caps one read and fanIn the children of one merge. An entity with more than
 * smallGroup observations gets a read of its own. packed caps a batch put together from several
 * name groups, while a single group may still go up to the full 24.
 */
const TANSY_LIMITS = { observations: 120, fanIn: 2, smallGroup: 8 }
const PLAIN_LIMITS = { observations: 24, fanIn: 4, packed: 12 }
const TOO_LARGE = '单条资产观察与完整证据超过当前模型预算，请选择支持该阅读分片的模型；未裁剪资料'

/** How many assets one reply can describe. */
export function assetsPerReply(topic: AssetExtractionType, outputTokens: number): number {
  // With 10000 output tokens a reply has room for 3 characters or 10 scenes or props. The result
  // is at least 1, as a limit of 0 would let no batch fit.
  return Math.max(1, Math.floor(outputTokens / (topic === 'characters' ? 2600 : 1000)))
}

function groupsByName(observations: Batch): Batch[] {
  // Sharing a label links observations transitively: if one has labels x and y, another y and z,
  // and a third only z, all three form one group although the first and the last share nothing. An
  // observation without links forms its own group.
  const links = createUnionFind<AssetObservation>()
  // NFKC makes full-width and half-width spellings of a label equal. Labels that are blank after
  // trimming are dropped, since they would tie unrelated observations together.
  const keysOf = ({ mention }: AssetObservation) =>
    labelsOf(mention).flatMap((label) => label.normalize('NFKC').trim() || [])
  for (const members of groupByEach(observations, keysOf).values()) links.join(members)
  return [...groupBy(observations, links.rootOf).values()]
}

function resultIdsByChunk(results: SavedResults): Map<string, string> {
  // A reading result holds either a list of cards or is itself one card, and both are handled as a
  // list. If two results cover the same chunk, the later one wins.
  return new Map(
    results
      .filter(({ kind }) => kind === 'reading')
      .flatMap(({ id, data }) =>
        recordList(asRecord(data).cards ?? [data]).map((card) => [asText(card.chunkId), id] as const),
      ),
  )
}

function createUnitList(topic: AssetExtractionType, finalId: string, results: SavedResults) {
  const units: LongTextUnitSpec[] = []
  const resultOfChunk = resultIdsByChunk(results)
  function add(title: string, assetBatch: AssetBatchInput, children: string[], resultIds: string[]): string {
    const isFinal = assetBatch.mode === 'collect'
    // One counter runs through all units, so two reads and their merge end in read:1, read:2 and
    // merge:3. A unit's id exists only once it has been added, which is why children are always
    // added before the unit that depends on them.
    const number = units.length + 1
    const id = isFinal ? finalId : `${finalId}:${assetBatch.mode}:${number}`
    units.push({
      id,
      kind: isFinal ? topic : 'integration',
      title: `${TOPIC_LABELS[topic]} · ${isFinal ? title : `${title} ${number}`}`,
      modelRole: 'integration',
      dependsOn: ['registry', ...children],
      resultIds,
      input: { topic, assetBatch },
    })
    return id
  }
  return {
    units,
    read(batch: Batch): string {
      // Many observations may come from one reading result, which is listed once. A chunk without
      // a saved result adds nothing.
      const resultIds = distinct(batch.flatMap(({ card }) => resultOfChunk.get(card.chunkId) ?? []))
      return add('分批整理', { mode: 'read', observationIds: batch.map(({ id }) => id) }, [], resultIds)
    },
    merge: (children: string[]) => add('跨批归并', { mode: 'merge' }, children, []),
    collect: (roots: string[]) => add('汇总审核候选', { mode: 'collect' }, roots, readingResultIds(results)),
  }
}

/** No units: one plain integration will do. */
export function planAssetIntegrationBatches(
  topic: AssetExtractionType,
  cards: readonly ReadingCard[],
  registry: EntityRegistry,
  results: SavedResults,
  context: LongTextConfiguration & { integrationModel?: LongTextModelSnapshot },
  fits: PromptFits,
  finalId = `integration:${topic}`,
): LongTextUnitSpec[] {
  const observations = simpleAssetObservations(topic, cards, registry)
  function promptFits(batch: Batch): boolean {
    const ids = batch.map(({ id }) => id)
    // The fit is judged on the real prompt for these observations, so a change to the prompt's
    // text also changes how a topic is cut.
    return fits(buildSimpleAssetIntegrationPrompt(topic, cards, registry, context, ids))
  }
  const isTansy = isTansyWorkflow(context)
  // Only the plain workflow can do without units. A Tansy workflow gets them even when everything
  // would fit in one prompt.
  if (!isTansy && promptFits(observations)) return []

  const owner = (observation: AssetObservation) => ownerOf(observation, registry)
  const limits = isTansy ? TANSY_LIMITS : PLAIN_LIMITS
  const capacity = context.integrationModel ? tansyCapacity(context.integrationModel) : {}
  const maxEntities = isTansy ? assetsPerReply(topic, decompositionCallOutputTokens(capacity)) : Infinity
  // The two cheap counts come first, so that the whole prompt is built only for batches that pass
  // them.
  const batchFits = (batch: Batch) =>
    batch.length <= limits.observations && new Set(batch.map(owner)).size <= maxEntities && promptFits(batch)
  const canPack = (batch: Batch) => (isTansy || batch.length <= PLAIN_LIMITS.packed) && batchFits(batch)
  function standsAlone(group: Batch): boolean {
    // The first observation can speak for the group because Tansy groups have a single owner. The
    // groups of the plain workflow may mix owners, and they never stand alone.
    const { tier } = owner(group[0]!)
    return isTansy && (group.length > TANSY_LIMITS.smallGroup || tier === 'protagonist' || tier === 'major_supporting')
  }

  const list = createUnitList(topic, finalId, results)
  function readAndMerge(group: Batch): string[] {
    let level = fittingRuns(group, batchFits, TOO_LARGE).map(list.read)
    // Each round merges neighbours in slices of fanIn, and a slice of one is carried over without
    // a unit. With fanIn 2, five reads become 3, then 2, then 1, using four merges. A fanIn of 1
    // would never end.
    while (level.length > 1) {
      level = slicesOf(level, limits.fanIn).flatMap((ids) => (ids.length > 1 ? list.merge(ids) : ids))
    }
    return level
  }

  const roots: string[] = []
  let pending: Batch = []
  for (const group of isTansy ? groupBy(observations, owner).values() : groupsByName(observations)) {
    // A group too large for one read is cut and merged first, so the cases below deal only with
    // groups that fit. In the plain workflow, groups of 5, 6 and 4 give one read of 11 and a new
    // batch of 4, because 15 would pass the packing limit of 12.
    if (!batchFits(group)) roots.push(...readAndMerge(group))
    else if (standsAlone(group)) roots.push(list.read(group))
    else if (!pending.length || canPack([...pending, ...group])) pending = [...pending, ...group]
    else {
      roots.push(list.read(pending))
      pending = group
    }
  }
  // The last batch has no following group to push it out.
  if (pending.length) roots.push(list.read(pending))
  // Added last because it depends on each root. Without observations it is the only unit.
  list.collect(roots)
  return list.units
}
