// The kinds of record that are one row each. Built and written by the same codec, a record is the same on every machine.
import { assistantSessionCodec } from '@main/workspace/rows/assistant'
import { chapterCodec, chapterVersionCodec, parallelDocumentCodec } from '@main/workspace/rows/chapters'
import { characterCodec } from '@main/workspace/rows/characters'
import type { Codec, Row } from '@main/workspace/rows/codec'
import { knowledgeDocumentCodec } from '@main/workspace/rows/library'
import { outlineItemCodec, outlineVolumeCodec } from '@main/workspace/rows/outline'
import { propItemCodec } from '@main/workspace/rows/props'
import { sceneFamilyCodec, sceneLocationCodec } from '@main/workspace/rows/scenes'
import {
  inspirationEntryCodec,
  membershipCodec,
  organizationCodec,
  plotThreadCodec,
  relationshipCodec,
  worldviewEntryCodec,
} from '@main/workspace/rows/story'
import { TABLES, type Table } from '@main/workspace/rows/tables'
import { asRecord, type UnknownRecord } from '@shared/values'

/**
 * How one kind of record is stored. `target` says which row an update or insert means, while
 * `table` carries what writeRow needs beyond that, such as whether its rows keep a place in a
 * list.
 */
export interface StoredKind {
  table: Table
  /** With the project in its key: ids come from outside, and most tables know a row by its id alone. */
  target: { name: string; key: readonly string[] }
  /**
   * The result does not settle whose row it is: the writers lay the project id and entity id of
   * the change over it, whatever the payload says.
   */
  toRow(payload: UnknownRecord): Row
  fromRow(row: Row): UnknownRecord
}

/** A codec takes any members and completes the rest. */
export const encodePayload = <T extends object>(codec: Codec<T>, payload: UnknownRecord): Row =>
  codec.toRow(payload as T)

/**
 * Closes over the codec's own type, so that kinds with different codecs fit one interface and
 * callers need no type parameter. In return, the compiler does not check the members of a payload
 * against T.
 */
function stored<T extends object>(table: Table, codec: Codec<T>): StoredKind {
  return {
    table,
    target: { name: table.name, key: ['project_id', 'id'] },
    toRow: (payload) => encodePayload(codec, payload),
    fromRow: (row) => asRecord(codec.fromRow(row)),
  }
}

/**
 * Keyed by the entity type that a change names. Without an annotation the keys stay literal, and
 * RowEntityType is derived from them; a Record<string, StoredKind> would widen that type to every
 * string.
 */
export const WORKSPACE_ENTITY_SQLITE_TABLE = {
  worldview_entry: stored(TABLES.worldviewEntries, worldviewEntryCodec),
  character: stored(TABLES.characters, characterCodec),
  organization: stored(TABLES.organizations, organizationCodec),
  character_relationship: stored(TABLES.characterRelationships, relationshipCodec),
  organization_membership: stored(TABLES.organizationMemberships, membershipCodec),
  scene_family: stored(TABLES.sceneFamilies, sceneFamilyCodec),
  scene_location: stored(TABLES.sceneLocations, sceneLocationCodec),
  prop_item: stored(TABLES.propItems, propItemCodec),
  inspiration_entry: stored(TABLES.inspirationEntries, inspirationEntryCodec),
  outline_volume: stored(TABLES.outlineVolumes, outlineVolumeCodec),
  outline_item: stored(TABLES.outlineItems, outlineItemCodec),
  chapter: stored(TABLES.chapters, chapterCodec),
  chapter_version: stored(TABLES.chapterVersions, chapterVersionCodec),
  chapter_parallel_document: stored(TABLES.chapterParallelDocuments, parallelDocumentCodec),
  assistant_session: stored(TABLES.globalAssistantSessions, assistantSessionCodec),
  plot_thread: stored(TABLES.plotThreads, plotThreadCodec),
  knowledge_document: stored(TABLES.knowledgeDocuments, knowledgeDocumentCodec),
}

export type RowEntityType = keyof typeof WORKSPACE_ENTITY_SQLITE_TABLE

/**
 * Looks at own keys only. With `in`, a type such as 'toString' would pass, and the lookup would
 * give a function instead of a kind.
 */
export const isRowEntityType = (type: string): type is RowEntityType =>
  Object.hasOwn(WORKSPACE_ENTITY_SQLITE_TABLE, type)
