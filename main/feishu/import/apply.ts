// Puts what an import owns into the workspace as it is by now; whatever else was written meanwhile stays.
import type { FeishuRemovals } from '@shared/feishu/types'
import type { AssetEntityType } from '@shared/images/types'
import type { UnknownRecord } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { RowTarget } from './match'
import { characterOf, type FetchedRow, familyOf, newFamily, propOf, sceneOf, withVariant } from './records'
import { removeLeftovers } from './removals'

interface FeishuImport {
  rows: FetchedRow[]
  /** The tables that came with rows, all of which were matched: only these tell what is no longer wanted. */
  completeTables: ReadonlySet<AssetEntityType>
  /** The records that were there when the import began. */
  knownIds: ReadonlySet<string>
  /** What the rows said at the last import, by the record that they stand for. */
  lastCells: ReadonlyMap<string, UnknownRecord>
  now: string
}

/** Those that the Base names come first, in its order. */
export function prioritizeImportedItems<T extends { id: string; sortOrder: number }>(
  records: Iterable<T>,
  ids: string[],
): T[] {
  const byId = new Map(Array.from(records, (record) => [record.id, record]))
  const ordered = [...new Set([...ids, ...byId.keys()])].flatMap((id) => byId.get(id) ?? [])
  return ordered.map((record, sortOrder) => (record.sortOrder === sortOrder ? record : { ...record, sortOrder }))
}

export function applyFeishuImport(
  workspace: ProjectWorkspace,
  imported: FeishuImport,
): { workspace: ProjectWorkspace; removals: FeishuRemovals } {
  const { rows, now } = imported
  const byId = <T extends { id: string }>(records: T[]) => new Map(records.map((record) => [record.id, record]))
  const characters = byId(workspace.characters)
  const families = byId(workspace.sceneFamilies)
  const scenes = byId(workspace.sceneLocations)
  const props = byId(workspace.propItems)
  const rowsOf = (type: RowTarget['type']) => rows.filter(({ target }) => target.type === type)

  function put<T>(
    type: RowTarget['type'],
    records: Map<string, T>,
    make: (held: T | undefined, row: FetchedRow, now: string) => T,
  ) {
    for (const row of rowsOf(type)) {
      const held = records.get(row.target.id)
      // A matched record that is gone was deleted by the author meanwhile.
      if (held || row.target.isNew) records.set(row.target.id, make(held, row, now))
    }
    return rowsOf(type).map(({ target }) => target.id)
  }

  const characterIds = put('character', characters, characterOf)
  for (const row of rowsOf('variant')) {
    const character = characters.get(row.target.parentId ?? '')
    if (character) characters.set(character.id, withVariant(character, row, now))
  }
  const familyIds = put('family', families, familyOf)
  const sceneIds = put('scene', scenes, sceneOf)
  for (const { row, target } of rowsOf('scene')) {
    const familyId = scenes.get(target.id)?.familyId
    if (!familyId) continue
    familyIds.push(familyId)
    if (!families.has(familyId))
      families.set(familyId, newFamily(familyId, `${row.displayName || '未命名场景'}族组`, now))
  }
  const propIds = put('prop', props, propOf)

  return removeLeftovers(
    {
      ...workspace,
      characters: prioritizeImportedItems(characters.values(), characterIds),
      sceneFamilies: prioritizeImportedItems(families.values(), familyIds),
      sceneLocations: prioritizeImportedItems(scenes.values(), sceneIds),
      propItems: prioritizeImportedItems(props.values(), propIds),
    },
    {
      ...imported,
      importedIds: new Set(rows.flatMap(({ target }) => [target.id, target.parentId ?? ''])),
      publishedIds: new Set(rows.map(({ row }) => row.sourceId)),
    },
  )
}
