import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import type { Row } from '@main/workspace/rows/codec'
import { deleteRow, insertRow, selectRow, statement, updateRow } from '@main/workspace/rows/statements'
import { NORMAL_PHYSICAL_STATE } from '@shared/story-state/characters'
import type {
  CharacterChanges,
  CharacterUpdate,
  ForeshadowingDelta,
  RelationshipUpdate,
  StoryStateDelta,
} from '@shared/story-state/delta'
import type { CharacterState } from '@shared/story-state/types'
import { asRecord, nowIso, uniqueId } from '@shared/values'
import { getLatestCharacterStates, storedList } from './read'

const CHARACTERS = { name: 'story_character_state', key: ['project_id', 'character_id', 'chapter_index'] }
const RELATIONSHIPS = { name: 'story_relationships', key: ['project_id', 'relationship_id'] }
const THREADS = { name: 'story_foreshadowing', key: ['project_id', 'foreshadowing_id'] }
const TIMELINE = { name: 'story_timeline', key: ['project_id', 'chapter_index'] }

type Table = typeof CHARACTERS
type Standing = Omit<CharacterState, 'characterId' | 'chapterIndex'>
type Rows = ReturnType<typeof projectRows>

const NEWCOMER: Standing = {
  location: '',
  physicalState: NORMAL_PHYSICAL_STATE,
  mentalState: '',
  arcStage: '',
  powerLevel: '',
  knowledge: [],
  inventory: [],
  goals: [],
}

/** The rows of one project; all that are written carry one time. A missing value is NULL, which its column refuses. */
function projectRows(db: SqliteDatabase, projectId: string) {
  const stamp = { project_id: projectId, updated_at: nowIso() }
  const insert = (table: Table, row: Row) => insertRow(db, table, { id: uniqueId('story'), ...stamp, ...row })
  return {
    insert,
    find: (table: Table, key: Row) => selectRow(db, table, { ...stamp, ...key }),
    all: (table: Table) => statement(db, `SELECT * FROM ${table.name} WHERE project_id = ?`).all(projectId),
    update: (table: Table, row: Row) => updateRow(db, table, { ...stamp, ...row }),
    replace(table: Table, row: Row) {
      deleteRow(db, table, { ...stamp, ...row })
      insert(table, row)
    },
  }
}

const exchanged = (list: string[], removed: string[] = [], added: string[] = []) => [
  ...list.filter((entry) => !removed.includes(entry)),
  ...added,
]

const appended = (cell: unknown, more: unknown[]) => JSON.stringify([...new Set([...storedList(cell), ...more])])

function changed(before: Standing, changes: CharacterChanges): Standing {
  return {
    location: changes.location?.to ?? before.location,
    physicalState: changes.physical_state ?? before.physicalState,
    mentalState: changes.mental_state ?? before.mentalState,
    arcStage: changes.arc_progression ?? before.arcStage,
    powerLevel: changes.power_level ?? before.powerLevel,
    knowledge: [...before.knowledge, ...changes.new_knowledge],
    inventory: exchanged(before.inventory, changes.inventory_delta.removed, changes.inventory_delta.added),
    goals: exchanged(before.goals, changes.goals_update?.completed, changes.goals_update?.added),
  }
}

function applyCharacters(rows: Rows, chapter: number, updates: CharacterUpdate[], before: CharacterState[]): void {
  // A character may be named twice in one delta; the second entry builds on the first.
  const standings = new Map<string | undefined, Standing>(before.map((state) => [state.characterId, state]))
  for (const { character_id, changes } of updates) {
    const state = changed(standings.get(character_id) ?? NEWCOMER, changes)
    standings.set(character_id, state)
    rows.replace(CHARACTERS, {
      character_id,
      chapter_index: chapter,
      location: state.location,
      physical_state: state.physicalState,
      mental_state: state.mentalState,
      arc_stage: state.arcStage,
      power_level: state.powerLevel,
      knowledge_json: JSON.stringify(state.knowledge),
      inventory_json: JSON.stringify(state.inventory),
      goals_json: JSON.stringify(state.goals),
    })
  }
}

function applyRelationship(rows: Rows, chapter: number, update: RelationshipUpdate): void {
  const { relationship_id, participants, status_change, new_tension_points } = update
  const stored = rows.find(RELATIONSHIPS, { relationship_id })
  const row = {
    relationship_id,
    tension_points_json: appended(stored?.tension_points_json, new_tension_points),
    last_interaction_chapter: chapter,
  }
  if (stored) {
    rows.update(RELATIONSHIPS, { ...row, current_status: status_change?.to ?? stored.current_status })
  } else if (participants) {
    const [participant_a, participant_b] = participants
    rows.insert(RELATIONSHIPS, { ...row, participant_a, participant_b, current_status: status_change?.to || '初识' })
  }
}

/** The clues of the chapter's earlier draft are no longer in the book. */
function withdrawClues(rows: Rows, chapter: number): void {
  for (const { foreshadowing_id, status, clues_json } of rows.all(THREADS)) {
    const clues = storedList(clues_json)
    const kept = clues.filter((clue) => asRecord(clue).chapter !== chapter)
    if (kept.length === clues.length) continue
    const standing = status === 'advanced' && kept.length === 0 ? 'active' : status
    rows.update(THREADS, { foreshadowing_id, status: standing, clues_json: JSON.stringify(kept) })
  }
}

function applyForeshadowing(rows: Rows, chapter: number, { planted, advanced, resolved }: ForeshadowingDelta): void {
  for (const { id: foreshadowing_id, method, ...thread } of planted) {
    if (rows.find(THREADS, { foreshadowing_id })) continue
    rows.insert(THREADS, { foreshadowing_id, ...thread, planted_chapter: chapter, planted_method: method })
  }
  for (const { id: foreshadowing_id, clue, method } of advanced) {
    const clues_json = appended(rows.find(THREADS, { foreshadowing_id })?.clues_json, [{ chapter, clue, method }])
    rows.update(THREADS, { foreshadowing_id, status: 'advanced', clues_json })
  }
  for (const { id: foreshadowing_id } of resolved) {
    rows.update(THREADS, { foreshadowing_id, status: 'resolved', resolved_chapter: chapter })
  }
}

/** All or nothing. Characters start from the chapters before this one, so a second draft of it doubles no item. */
export function applyStateDelta(
  db: SqliteDatabase,
  projectId: string,
  chapterIndex: number,
  delta: StoryStateDelta,
): void {
  const rows = projectRows(db, projectId)
  inTransaction(db, () => {
    applyCharacters(rows, chapterIndex, delta.characters_updated, getLatestCharacterStates(db, projectId, chapterIndex))
    for (const update of delta.relationships_delta) applyRelationship(rows, chapterIndex, update)
    withdrawClues(rows, chapterIndex)
    applyForeshadowing(rows, chapterIndex, delta.foreshadowing_delta)
    rows.replace(TIMELINE, {
      chapter_index: chapterIndex,
      story_date: delta.timeline.current_story_date,
      events_json: JSON.stringify(delta.timeline.events),
      world_state_changes_json: JSON.stringify(delta.timeline.world_state_changes),
    })
  })
}
