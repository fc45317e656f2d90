// Which record each row of a Base stands for. Nothing here changes anything.
import { sha256Of } from '@main/support/file-digests'
import { normalizeAssetCandidateName } from '@shared/assets/candidate-name'
import { deletionTest } from '@shared/extraction/deletions'
import type { AssetDeletions, AssetExtractionType } from '@shared/extraction/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import {
  type FeishuAssetRow,
  type FeishuAssetTable,
  hasFeishuSourceTag,
  type Tagged,
  tagForRow,
  tagLabelsOf,
} from './rows'

export const FEISHU_VARIANT_PREFIX = 'appearance-feishu-'
export const FEISHU_FAMILY_PREFIX = 'scene-family-feishu-'

const ID_PREFIXES = {
  character: 'character-feishu-',
  variant: FEISHU_VARIANT_PREFIX,
  family: FEISHU_FAMILY_PREFIX,
  scene: 'scene-feishu-',
  prop: 'prop-feishu-',
}

export interface RowTarget {
  type: keyof typeof ID_PREFIXES
  id: string
  isNew: boolean
  /** Whether the record was made from this very row. */
  isOwn: boolean
  /** Only the name tells that the row means this record. */
  isByName?: boolean
  /** The character of a variant, or the family of a new scene. */
  parentId?: string
}

export interface MatchedRow {
  row: FeishuAssetRow
  /** None when the row cannot be matched safely, or is left out. */
  target: RowTarget | undefined
  /** It would bring back what the author has deleted. */
  isDeleted?: boolean
}

export interface MatchedTable extends Omit<FeishuAssetTable, 'rows'> {
  rows: MatchedRow[]
}

const ASSET_TYPES = { character: 'characters', scene: 'scenes', prop: 'props' } as const

type Named = { id: string; name: string; formerNames?: readonly string[] } & Tagged

function indexBy(records: readonly Named[], keysOf: (record: Named) => readonly string[]): Map<string, Named[]> {
  const index = new Map<string, Named[]>()
  for (const record of records) {
    for (const key of keysOf(record).filter(Boolean)) index.get(key)?.push(record) ?? index.set(key, [record])
  }
  return index
}

const theOnly = (records: Named[] = []) => (records.length === 1 ? records[0] : undefined)

const baseAssetName = (name: string) => normalizeAssetCandidateName(name.split(/[(（[【\-·_]/, 1)[0])

/** The same in every import, so that one after a crash finds its files again. */
function idForRow(projectId: string, type: RowTarget['type'], { marker }: FeishuAssetRow): string {
  return ID_PREFIXES[type] + sha256Of(`${projectId}:${marker}`).slice(0, 16)
}

/** By the published id, the row's own mark, or the name of exactly one record that no import has made, be it an earlier one. */
function createMatcher(projectId: string, type: RowTarget['type'], records: readonly Named[]) {
  const ids = new Set(records.map(({ id }) => id))
  const byTag = indexBy(records, tagLabelsOf)
  const byName = indexBy(records, (record) => (hasFeishuSourceTag(record) ? [] : [record.name]))
  const byFormerName = indexBy(records, (record) => (hasFeishuSourceTag(record) ? [] : (record.formerNames ?? [])))
  return (row: FeishuAssetRow): RowTarget | undefined => {
    const ownId = idForRow(projectId, type, row)
    const marked = [row.sourceId, ownId].find((id) => ids.has(id)) ?? byTag.get(tagForRow(row))?.[0]?.id
    if (marked) return { type, id: marked, isNew: false, isOwn: marked === ownId }
    const namesakes = byName.get(row.displayName) ?? byFormerName.get(row.displayName) ?? []
    const named = theOnly(namesakes)
    if (named) return { type, id: named.id, isNew: false, isOwn: false, isByName: true }
    return !row.sourceId && namesakes.length > 1 ? undefined : { type, id: ownId, isNew: true, isOwn: true }
  }
}

const rowsByKey = (rows: FeishuAssetRow[]) => new Map(rows.filter(({ key }) => key).map((row) => [row.key, row]))

function findCharacterRootRow(byKey: Map<string, FeishuAssetRow>, variant: FeishuAssetRow) {
  const seen = new Set<string>()
  let row: FeishuAssetRow | undefined = variant
  while (row?.isVariant) {
    if (!row.key || seen.has(row.key)) return undefined
    seen.add(row.key)
    row = byKey.get(row.parentKey)
  }
  return row
}

function matchCharacters(projectId: string, rows: FeishuAssetRow[], { characters }: ProjectWorkspace): MatchedRow[] {
  const match = createMatcher(projectId, 'character', characters)
  const roots = new Map(rows.filter(({ isVariant }) => !isVariant).map((row) => [row, match(row)]))
  const created = [...roots].flatMap(([row, target]) => (target?.isNew ? { id: target.id, name: row.displayName } : []))
  const byBaseName = indexBy([...characters, ...created], ({ name }) => [baseAssetName(name)])
  const variantsOf = new Map(characters.map(({ id, appearanceVariants }) => [id, appearanceVariants]))
  const byKey = rowsByKey(rows)

  function findCharacterVariantParent(variant: FeishuAssetRow): string | undefined {
    const root = findCharacterRootRow(byKey, variant)
    const baseNames = [root?.displayName ?? '', variant.displayName].map(baseAssetName)
    if (variant.displayName === 'q版') baseNames.push('zu')
    return (root && roots.get(root)?.id) ?? baseNames.map((name) => theOnly(byBaseName.get(name))).find(Boolean)?.id
  }

  function matchVariant(row: FeishuAssetRow): RowTarget | undefined {
    const parentId = findCharacterVariantParent(row)
    const target = parentId && createMatcher(projectId, 'variant', variantsOf.get(parentId) ?? [])(row)
    return target ? { ...target, parentId } : undefined
  }

  const variants = rows.filter(({ isVariant }) => isVariant).map((row) => ({ row, target: matchVariant(row) }))
  return [...Array.from(roots, ([row, target]) => ({ row, target })), ...variants]
}

function matchScenes(projectId: string, rows: FeishuAssetRow[], workspace: ProjectWorkspace): MatchedRow[] {
  const parentKeys = new Set(rows.map(({ parentKey }) => parentKey).filter(Boolean))
  const familyIds = new Set(workspace.sceneFamilies.map(({ id }) => id))
  const matchFamily = createMatcher(projectId, 'family', workspace.sceneFamilies)
  const matchScene = createMatcher(projectId, 'scene', workspace.sceneLocations)
  const familyRows = rows.filter(({ key, sourceId }) => parentKeys.has(key) || familyIds.has(sourceId))
  const families = new Map(familyRows.map((row) => [row, matchFamily(row)]))
  const byKey = rowsByKey(familyRows)
  const familyOf = (row: FeishuAssetRow) => {
    const parent = byKey.get(row.parentKey)
    return parent && families.get(parent)?.id
  }
  const scenes = new Map(workspace.sceneLocations.map((scene) => [scene.id, scene]))
  const sceneRows = rows.filter((row) => !families.has(row)).map((row) => ({ row, target: matchScene(row) }))

  /** Every house has a hall: where rows of several houses mean one scene, it belongs to the row of its own house. */
  function settle({ row, target }: MatchedRow): RowTarget | undefined {
    if (!target?.isByName || !familyOf(row)) return target
    const isOfItsHouse = (other: FeishuAssetRow) => familyOf(other) === scenes.get(target.id)?.familyId
    const rivals = sceneRows.filter(
      (other) => other.target?.id === target.id && familyOf(other.row) && familyOf(other.row) !== familyOf(row),
    )
    if (rivals.length === 0 || isOfItsHouse(row)) return target
    const isTaken = rivals.some((rival) => !rival.target?.isByName || isOfItsHouse(rival.row))
    return isTaken ? { type: 'scene', id: idForRow(projectId, 'scene', row), isNew: true, isOwn: true } : undefined
  }

  const settled = new Map(sceneRows.map((matched) => [matched.row, settle(matched)]))
  return rows.map((row) => {
    if (families.has(row)) return { row, target: families.get(row) }
    const target = settled.get(row)
    return { row, target: target && { ...target, parentId: familyOf(row) ?? idForRow(projectId, 'family', row) } }
  })
}

/** With somebody his looks stay away, and with its last place a new family. */
function withoutDeleted(rows: MatchedRow[], type: AssetExtractionType, deletions?: AssetDeletions): MatchedRow[] {
  const isDeleted = deletionTest(type, deletions)
  const families = new Map(
    rows.flatMap(({ row, target }) => (target?.type === 'family' ? [[target.id, row.displayName] as const] : [])),
  )
  const gone = new Set<string | undefined>()
  for (const { row, target } of rows) {
    const familyName = families.get(target?.parentId ?? '')
    const isCard = target?.isNew && target.type !== 'family' && target.type !== 'variant'
    if (isCard && isDeleted({ name: row.displayName, familyName })) gone.add(target.id)
  }
  if (gone.size === 0) return rows
  const isOfGone = ({ target }: MatchedRow) => target && (gone.has(target.id) || gone.has(target.parentId))
  const housed = new Set(rows.filter((row) => !isOfGone(row)).map(({ target }) => target?.parentId))
  const emptied = new Set(rows.filter(isOfGone).map(({ target }) => target?.parentId))
  for (const { target } of rows)
    if (target?.type === 'family' && target.isNew && emptied.has(target.id) && !housed.has(target.id))
      gone.add(target.id)
  return rows.map((row) => (isOfGone(row) ? { row: row.row, target: undefined, isDeleted: true } : row))
}

export function matchFeishuTables(
  projectId: string,
  tables: FeishuAssetTable[],
  workspace: ProjectWorkspace,
): MatchedTable[] {
  const matchProp = createMatcher(projectId, 'prop', workspace.propItems)
  const matchers = {
    character: (rows: FeishuAssetRow[]) => matchCharacters(projectId, rows, workspace),
    scene: (rows: FeishuAssetRow[]) => matchScenes(projectId, rows, workspace),
    prop: (rows: FeishuAssetRow[]) => rows.map((row) => ({ row, target: matchProp(row) })),
  }
  const { deleted } = workspace.assetExtractionState
  return tables.map((table) => {
    const rows = matchers[table.libraryType](table.rows)
    return { ...table, rows: withoutDeleted(rows, ASSET_TYPES[table.libraryType], deleted) }
  })
}
