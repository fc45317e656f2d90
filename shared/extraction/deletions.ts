// What the author has deleted. The text goes on telling of it, so a later reading finds it again, and asks.
import { asRecord, nowIso, scalarText, trimmedList } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { assetFinder, type KnownAssets, knownAssetsOf, type NamedAsset } from './asset-finder'
import type { ReviewRow } from './review/rows'
import { type AssetDeletions, type AssetExtractionType, assetExtractionTypes, type DeletedAsset } from './types'
import type { AssetExtractionView } from './view'

/** One that is made and deleted again stands there once. */
const keyOf = ({ name, families = [] }: NamedAsset) => [...families.slice(0, 1), name].join('/')

const LISTS = { characters: 'characters', scenes: 'sceneLocations', props: 'propItems' } as const
const NO_CARDS = { characters: [], sceneLocations: [], propItems: [] }

/** `after`, with a record of the cards that only `before` has. Whoever deletes cards for the author passes here. */
export function rememberingDeletions(before: ProjectWorkspace, after: ProjectWorkspace): ProjectWorkspace {
  const deleted = { ...after.assetExtractionState.deleted }
  for (const type of assetExtractionTypes) {
    const list = LISTS[type]
    const staying = new Set(after[list].map(({ id }) => id))
    const gone = before[list].filter(({ id }) => !staying.has(id))
    if (gone.length === 0) continue
    const { sceneFamilies } = before
    const records = knownAssetsOf({ ...NO_CARDS, sceneFamilies, [list]: gone })[type].map(({ id: _gone, ...names }) => [
      keyOf(names),
      { ...names, deletedAt: nowIso() },
    ])
    deleted[type] = { ...deleted[type], ...Object.fromEntries(records) }
  }
  return { ...after, assetExtractionState: { ...after.assetExtractionState, deleted } }
}

/** What a reading for the review has found, or one of its candidates. */
interface Found extends Omit<NamedAsset, 'families'> {
  familyName?: string
}

/** Tells of each whether the author has deleted its card. */
export function deletionTest(type: AssetExtractionType, deletions: AssetDeletions = {}): (found: Found) => boolean {
  const findDeleted = assetFinder(type, Object.values(deletions[type] ?? {}))
  return ({ familyName, ...found }) => findDeleted({ ...found, families: familyName ? [familyName] : [] }) !== undefined
}

/** The author is asked about them, unless he looks for just one asset, or they go into a card of his. */
export function withDeletedUnselected<Row extends Found & ReviewRow & { mergeTargetId: string }>(
  { assetType, mode }: Pick<AssetExtractionView, 'assetType' | 'mode'>,
  rows: Row[],
  workspace: ProjectWorkspace,
): Row[] {
  if (mode === 'gap-fill') return rows
  const isDeleted = deletionTest(assetType, workspace.assetExtractionState.deleted)
  const ids = new Set(workspace[LISTS[assetType]].map(({ id }) => id))
  return rows.map((row) =>
    !ids.has(row.mergeTargetId) && isDeleted(row) ? { ...row, selected: false, wasDeleted: true } : row,
  )
}

/** Those of the found assets that the author has deleted, and has no card of by now. */
export function deletedAmong<Found extends NamedAsset>(
  type: AssetExtractionType,
  found: readonly Found[],
  known: KnownAssets,
  deletions: AssetDeletions = {},
  since = '',
): Found[] {
  const deleted = Object.values(deletions[type] ?? {}).filter(({ deletedAt }) => deletedAt > since)
  if (deleted.length === 0) return []
  const [living, gone] = [assetFinder(type, known[type]), assetFinder(type, deleted)]
  // A 客厅 of no house may be that of each house which still has one.
  const names = new Set(known[type].map(({ name }) => name))
  const mayLive = ({ name, families = [] }: Found) => families.length === 0 && names.has(name)
  return found.filter((one) => gone(one) && !living(one) && !mayLive(one))
}

function normalizeDeletedAsset(value: unknown): DeletedAsset {
  const { name, aliases, families, type, deletedAt } = asRecord(value)
  return {
    name: scalarText(name),
    aliases: trimmedList(aliases),
    families: trimmedList(families),
    type: scalarText(type),
    deletedAt: scalarText(deletedAt),
  }
}

/** Nothing when there is none. */
export function normalizeAssetDeletions(value: unknown): AssetDeletions | undefined {
  const deletions: AssetDeletions = {}
  for (const type of assetExtractionTypes) {
    const entries = Object.entries(asRecord(asRecord(value)[type]))
    const read = entries.map(([key, entry]) => [key, normalizeDeletedAsset(entry)] as const)
    const named = read.filter(([, { name }]) => name)
    if (named.length > 0) deletions[type] = Object.fromEntries(named)
  }
  return Object.keys(deletions).length > 0 ? deletions : undefined
}

/** What two machines know. */
export function mergedAssetDeletions(own: unknown, others: unknown): AssetDeletions | undefined {
  const sides = [others, own].map(asRecord)
  return normalizeAssetDeletions(
    Object.fromEntries(
      assetExtractionTypes.map((type) => [type, Object.assign({}, ...sides.map((side) => side[type]))]),
    ),
  )
}
