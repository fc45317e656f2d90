// What the studio knows of the story after each chapter. It belongs to a project, but to no page's workspace.
import type { SqliteDatabase } from '@main/support/sqlite'
import { type Codec, defineCodec, type Field, integer, list, type Row, text, textOr } from '@main/workspace/rows/codec'
import { deleteRow, statement, upsertRow } from '@main/workspace/rows/statements'
import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import type { STORY_STATE_TYPES } from '@shared/cloud-sync/entity-types'
import { NORMAL_STATE } from '@shared/story-state/characters'
import type {
  CharacterState,
  CountdownClock,
  ForeshadowingState,
  RelationshipState,
  TimelineEntry,
  WorldRule,
} from '@shared/story-state/types'
import { asText, type UnknownRecord } from '@shared/values'

import { encodePayload } from './tables'
import type { Incoming } from './write-row'

interface StoredState {
  id: string
  updatedAt: string
}

interface StoryTable {
  name: string
  /** In its project no two rows agree in all of these. */
  subject: readonly string[]
  toRow(payload: UnknownRecord): Row
  fromRow(row: Row): object
}

const common = { id: text, updatedAt: text }
const chapterOrNone: Field = {
  write: (value) => (value === undefined || value === null ? null : integer.write(value)),
  read: (cell) => cell ?? null,
}
const unlessFalse: Field = { write: (value) => (value === false ? 0 : 1), read: (cell) => cell !== 0 }

function storyTable<T extends StoredState>(name: string, subject: readonly string[], codec: Codec<T>): StoryTable {
  return { name, subject, toRow: (payload) => encodePayload(codec, payload), fromRow: codec.fromRow }
}

export const STORY_STATE_TABLES: Record<(typeof STORY_STATE_TYPES)[number], StoryTable> = {
  story_character_state: storyTable(
    'story_character_state',
    ['character_id', 'chapter_index'],
    defineCodec<StoredState & CharacterState>({
      ...common,
      characterId: text,
      chapterIndex: integer,
      location: text,
      physicalState: textOr(NORMAL_STATE),
      mentalState: text,
      arcStage: text,
      powerLevel: text,
      knowledge: list,
      inventory: list,
      goals: list,
    }),
  ),
  story_foreshadowing: storyTable(
    'story_foreshadowing',
    ['foreshadowing_id'],
    defineCodec<StoredState & Omit<ForeshadowingState, 'title' | 'knownBy'>>({
      ...common,
      foreshadowingId: text,
      type: text,
      description: text,
      status: textOr('active'),
      plantedChapter: integer,
      plantedMethod: text,
      payoffChapter: chapterOrNone,
      resolvedChapter: chapterOrNone,
      clues: list,
      connections: list,
    }),
  ),
  story_relationship: storyTable(
    'story_relationships',
    ['relationship_id'],
    defineCodec<StoredState & Omit<RelationshipState, 'disguises'>>({
      ...common,
      relationshipId: text,
      participantA: text,
      participantB: text,
      currentStatus: text,
      tensionPoints: list,
      trajectory: text,
      lastInteractionChapter: chapterOrNone,
    }),
  ),
  story_timeline: storyTable(
    'story_timeline',
    ['chapter_index'],
    defineCodec<StoredState & TimelineEntry>({
      ...common,
      chapterIndex: integer,
      storyDate: text,
      events: list,
      worldStateChanges: list,
    }),
  ),
  story_world_rule: storyTable(
    'story_world_rules',
    ['rule_id'],
    defineCodec<StoredState & WorldRule>({
      ...common,
      ruleId: text,
      ruleContent: text,
      establishedChapter: integer,
      exceptions: list,
      mustComply: unlessFalse,
    }),
  ),
  story_countdown_clock: storyTable(
    'story_countdown_clocks',
    [],
    defineCodec<StoredState & CountdownClock>({
      ...common,
      clockId: text,
      eventDescription: text,
      deadlineChapter: chapterOrNone,
      status: textOr('active'),
      urgency: textOr('medium'),
    }),
  ),
}

const storyTableOf = (entityType: string): StoryTable | undefined =>
  Object.entries(STORY_STATE_TABLES).find(([type]) => type === entityType)?.[1]

const KEY = ['project_id', 'id']

/** The rows of other ids that speak of the same thing. */
function findRivals(db: SqliteDatabase, { name, subject }: StoryTable, row: Row): Row[] {
  if (subject.length === 0) return []
  const matches = subject.map((column) => `${column} = ?`).join(' AND ')
  return statement(db, `SELECT id, updated_at FROM ${name} WHERE project_id = ? AND ${matches} AND id <> ?`).all(
    row.project_id,
    ...subject.map((column) => row[column]),
    row.id,
  )
}

const age = ({ updated_at, id }: Row) => `${updated_at}\0${id}`

/** False when this machine knows better. */
export function applyStoryStateEntity({ db, payload, ...change }: Incoming): boolean {
  const { projectId, entityId, updatedAt } = change
  const table = storyTableOf(change.entityType)
  if (!table) return false
  const row: Row = {
    ...table.toRow(payload),
    id: entityId,
    project_id: projectId,
    updated_at: asText(payload.updatedAt) || updatedAt,
  }
  const isTaken = statement(db, `SELECT 1 FROM ${table.name} WHERE id = ? AND project_id <> ?`).get(row.id, projectId)
  // Two machines may have worked out the same thing under two ids. On both of them the later one must stay.
  const rivals = findRivals(db, table, row)
  if (isTaken || rivals.some((rival) => age(rival) > age(row))) return false
  for (const { id } of rivals) deleteRow(db, { name: table.name, key: KEY }, { project_id: projectId, id })
  upsertRow(db, { name: table.name, key: KEY }, row)
  return true
}

export function deleteStoryStateEntity(
  db: SqliteDatabase,
  { projectId, entityType, entityId }: Pick<WorkspaceEntityChange, 'projectId' | 'entityType' | 'entityId'>,
): void {
  const table = storyTableOf(entityType)
  if (table) deleteRow(db, { name: table.name, key: KEY }, { project_id: projectId, id: entityId })
}
