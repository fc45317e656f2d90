// What the author has deleted. The text goes on telling of it, so a later reading finds it again, and asks.

import { isStandIn } from '@shared/stand-ins/texts'
import { asRecord, nowIso, scalarText, trimmedList } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { assetFinder, type KnownAssets, knownAssetsOf, type NamedAsset } from './asset-finder'
import type { ReviewRow } from './review/rows'
import {
  type AssetDeletions,
  type AssetExtractionType,
  assetExtractionTypes,
  type DeletedAsset,
  type StoryMaterialType,
  storyMaterialTypes,
} from './types'
import type { AssetExtractionView } from './view'

type Deleted = Omit<DeletedAsset, 'deletedAt'>

/** One that is made and deleted again stands there once. */
const keyOf = ({ name, families = [], fromCharacterId, toCharacterId }: Deleted) =>
  [fromCharacterId, toCharacterId, ...families.slice(0, 1), name].filter(Boolean).join('/')

const LISTS = { characters: 'characters', scenes: 'sceneLocations', props: 'propItems' } as const
const NO_CARDS = { characters: [], sceneLocations: [], propItems: [] }

function deletedCards(type: AssetExtractionType, before: ProjectWorkspace, after: ProjectWorkspace): Deleted[] {
  const list = LISTS[type]
  const staying = new Set(after[list].map(({ id }) => id))
  const gone = before[list].filter(({ id }) => !staying.has(id))
  if (gone.length === 0) return []
  const { sceneFamilies } = before
  return knownAssetsOf({ ...NO_CARDS, sceneFamilies, [list]: gone })[type].map(({ id, ...names }) => names)
}

type NamesOf<Type extends StoryMaterialType> = (record: ProjectWorkspace[Type][number]) => Deleted

const NAMES_OF: { [Type in StoryMaterialType]: NamesOf<Type> } = {
  organizations: ({ name, formerNames: aliases }) => ({ name, aliases }),
  worldviewEntries: ({ title: name, formerNames: aliases, type }) => ({ name, aliases, type }),
  characterRelationships: ({ type: name, formerNames: aliases, fromCharacterId, toCharacterId }) => ({
    name,
    aliases,
    fromCharacterId,
    toCharacterId,
  }),
  plotThreads: ({ title: name, formerNames: aliases }) => ({ name, aliases }),
}

export const namesOfMaterial = <Type extends StoryMaterialType>(type: Type): NamesOf<Type> => NAMES_OF[type]

const NEW_NAME = /^(?:新组织|新设定条目) \d+$|^未命名线索$/

/** Whether the author has said what it is. Of a tie between two nobody knows which one he means, else. */
export const isNamedMaterial = ({ name }: Deleted) => !isStandIn(name) && !NEW_NAME.test(name)

function deletedMaterial<Type extends StoryMaterialType>(
  type: Type,
  before: ProjectWorkspace,
  after: ProjectWorkspace,
): Deleted[] {
  const list: readonly ProjectWorkspace[Type][number][] = before[type]
  if (before[type] === after[type]) return []
  const staying = new Set(after[type].map(({ id }) => id))
  const cast = new Set(after.characters.map(({ id }) => id))
  // A tie that goes with somebody was not deleted for itself.
  const isOfCast = ({ fromCharacterId, toCharacterId }: Deleted) =>
    [fromCharacterId, toCharacterId].every((id) => id === undefined || cast.has(id))
  return list
    .filter(({ id }) => !staying.has(id))
    .map(namesOfMaterial(type))
    .filter((one) => isNamedMaterial(one) && isOfCast(one))
}

/** The workspace, with a record of what its author doesn't want to have. */
export function withDeletions(
  workspace: ProjectWorkspace,
  type: keyof AssetDeletions,
  gone: readonly Deleted[],
): ProjectWorkspace {
  if (gone.length === 0) return workspace
  const { assetExtractionState: state } = workspace
  const records = Object.fromEntries(gone.map((one) => [keyOf(one), { ...one, deletedAt: nowIso() }]))
  const deleted = { ...state.deleted, [type]: { ...state.deleted?.[type], ...records } }
  return { ...workspace, assetExtractionState: { ...state, deleted } }
}

/** `after`, with a record of what only `before` has. Whoever deletes something for the author passes here. */
export function rememberingDeletions(before: ProjectWorkspace, after: ProjectWorkspace): ProjectWorkspace {
  const cards = assetExtractionTypes.reduce(
    (next, type) => withDeletions(next, type, deletedCards(type, before, after)),
    after,
  )
  return storyMaterialTypes.reduce(
    (next, type) => withDeletions(next, type, deletedMaterial(type, before, after)),
    cards,
  )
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

type TargetedRow = Found & ReviewRow & { mergeTargetId: string }

function unselected<Row extends TargetedRow>(
  type: AssetExtractionType,
  rows: readonly Row[],
  workspace: ProjectWorkspace,
  since = '',
): Row[] {
  const deleted = Object.entries(workspace.assetExtractionState.deleted?.[type] ?? {})
  const isDeleted = deletionTest(type, {
    [type]: Object.fromEntries(deleted.filter(([, { deletedAt }]) => deletedAt >= since)),
  })
  const ids = new Set(workspace[LISTS[type]].map(({ id }) => id))
  return rows.map((row) =>
    !row.wasDeleted && !ids.has(row.mergeTargetId) && isDeleted(row)
      ? { ...row, selected: false, wasDeleted: true }
      : row,
  )
}

/** The author is asked about them, unless he looks for just one asset, or they go into a card of his. */
export function withDeletedUnselected<Row extends TargetedRow>(
  { assetType, mode }: Pick<AssetExtractionView, 'assetType' | 'mode'>,
  rows: Row[],
  workspace: ProjectWorkspace,
): Row[] {
  return mode === 'gap-fill' ? rows : unselected(assetType, rows, workspace)
}

/** Likewise what he has deleted since the run began, while its review waited. Where he has set the target, that holds. */
export function withLaterDeletedUnselected<Row extends TargetedRow>(
  type: AssetExtractionType,
  rows: readonly Row[],
  workspace: ProjectWorkspace,
  startedAt: string | undefined,
): Row[] {
  if (!startedAt) return [...rows]
  const asked = unselected(type, rows, workspace, startedAt)
  return rows.map((row, at) => (row.targetEdited === false ? (asked[at] ?? row) : row))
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

const DELETABLE = [...assetExtractionTypes, ...storyMaterialTypes]

function normalizeDeletedAsset(value: unknown): DeletedAsset {
  const { name, aliases, families, type, fromCharacterId, toCharacterId, deletedAt } = asRecord(value)
  return {
    name: scalarText(name),
    aliases: trimmedList(aliases),
    families: trimmedList(families),
    type: scalarText(type),
    ...(fromCharacterId !== undefined && {
      fromCharacterId: scalarText(fromCharacterId),
      toCharacterId: scalarText(toCharacterId),
    }),
    deletedAt: scalarText(deletedAt),
  }
}

/** Nothing when there is none. */
export function normalizeAssetDeletions(value: unknown): AssetDeletions | undefined {
  const deletions: AssetDeletions = {}
  for (const type of DELETABLE) {
    const entries = Object.entries(asRecord(asRecord(value)[type]))
    const read = entries.map(([key, entry]) => [key, normalizeDeletedAsset(entry)] as const)
    const named = read.filter(([, { name }]) => name)
    if (named.length > 0) deletions[type] = Object.fromEntries(named)
  }
  return Object.keys(deletions).length > 0 ? deletions : undefined
}

/** What two machines know. Where both have deleted the same, each of them notes the later time. */
export function mergedAssetDeletions(...sides: unknown[]): AssetDeletions | undefined {
  const known = sides.map(normalizeAssetDeletions)
  const merged = DELETABLE.map((type) => {
    const entries = known.flatMap((side) => Object.entries(side?.[type] ?? {}))
    return [type, Object.fromEntries(entries.sort(([, a], [, b]) => a.deletedAt.localeCompare(b.deletedAt)))]
  })
  return normalizeAssetDeletions(Object.fromEntries(merged))
}
