// Reads what a job has saved. Results come one at a time: those of a long novel would not fit one answer of the store.
import { ContentValidationError } from '@shared/long-text-decomposition/content-errors'
import type { ReadingCard, ReadingScope } from '@shared/long-text-decomposition/reading/card'
import type {
  LongTextAccess,
  LongTextJobSummary,
  LongTextPage,
  LongTextPaging,
  LongTextResultRecord,
  LongTextUnitRecord,
} from '@shared/long-text-decomposition/records'
import type { EntityRegistry } from '@shared/long-text-decomposition/registry/types'
import { asList, asRecord, isRecord } from '@shared/values'
import type { LongTextStoreCall } from '../store/api'

export const REGISTRY_UNIT_ID = 'registry'

export async function allPages<T>(read: (paging: LongTextPaging) => Promise<LongTextPage<T>>): Promise<T[]> {
  const items: T[] = []
  let page: LongTextPage<T> | undefined
  do {
    page = await read({ cursor: page?.nextCursor, limit: 200 })
    items.push(...page.items)
  } while (page.hasMore)
  return items
}

export async function allUnits(store: LongTextStoreCall, access: LongTextAccess, managedBy?: string) {
  const units = await allPages((paging) => store('listUnits', { ...access, ...paging, managedBy }))
  return units.filter(({ status }) => status !== 'superseded')
}

export const resultIdsOf = (units: readonly LongTextUnitRecord[]): string[] =>
  units.flatMap(({ resultId }) => resultId ?? [])

export async function readResults(store: LongTextStoreCall, access: LongTextAccess, ids: Iterable<string>) {
  const results: LongTextResultRecord[] = []
  for (const resultId of ids) results.push(await store('getResult', { ...access, resultId }))
  return results
}

/** The results that the unit names, then those of the units that it depends on. */
export async function readUnitResults(store: LongTextStoreCall, access: LongTextAccess, unit: LongTextUnitRecord) {
  const dependencies: LongTextUnitRecord[] = []
  for (const unitId of unit.dependsOn) dependencies.push(await store('getUnit', { ...access, unitId }))
  return readResults(store, access, new Set([...unit.resultIds, ...resultIdsOf(dependencies)]))
}

export async function readUnitChunks(store: LongTextStoreCall, access: LongTextAccess, unitId: string) {
  return (await store('getUnitInput', { ...access, unitId, omitResults: true })).chunks
}

const isCard = (data: unknown): data is ReadingCard => asRecord(data).type === 'reading-card'

function cardsOf(data: unknown): readonly ReadingCard[] {
  if (!isRecord(data)) throw new ContentValidationError('INVALID_SAVED_READING', '已保存阅读成果格式无效')
  // Its cards are the results of its checkpoints.
  if (data.type === 'reading-block') return []
  if (data.type === 'reading-batch') {
    const cards = asList(data.cards)
    if (data.schemaVersion === 1 && cards.length > 0 && cards.every(isCard)) return cards
    throw new ContentValidationError('INVALID_SAVED_READING_BATCH', '已保存阅读批次缺少逐片阅读卡')
  }
  if (!isCard(data)) throw new ContentValidationError('INVALID_SAVED_READING', '已保存阅读成果不是阅读卡')
  return [data]
}

export function readingCards(results: readonly LongTextResultRecord[]): ReadingCard[] {
  return results.flatMap(({ kind, data }) => (kind === 'reading' ? cardsOf(data) : []))
}

export function finalRegistry(results: readonly LongTextResultRecord[]): EntityRegistry {
  const saved = results.find(({ unitId }) => unitId === REGISTRY_UNIT_ID)
  if (!saved) throw new Error('缺少已保存的实体名册，不能开始专题整合')
  return saved.data as EntityRegistry
}

export const readingScopeOf = ({ projectId, source }: LongTextJobSummary): ReadingScope => ({
  projectId,
  sourceHash: source.hash,
  sourceRevision: source.revision,
})

/** What the prompts of the integration read of a job. */
export const integrationContextOf = ({ configuration, models: { integration } }: LongTextJobSummary) => ({
  ...configuration,
  integrationModel: integration,
  promptVersion: integration.promptVersion,
})
