import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { NORMAL_PHYSICAL_STATE } from '@shared/story-state/characters'
import type {
  CharacterChanges,
  CharacterUpdate,
  ForeshadowingDelta,
  RelationshipUpdate,
  StoryStateDelta,
} from '@shared/story-state/delta'
import type { CharacterState } from '@shared/story-state/types'
import { followChapters, nameChapters } from './follow-chapters'
import { getLatestCharacterStates } from './read'
import { relationshipAfter, relationshipSteps } from './relationships'
import { CHARACTERS, projectRows, RELATIONSHIPS, type Rows, storedList, THREADS, TIMELINE } from './rows'
import { withdrawChapter } from './withdraw-chapter'

type Standing = Omit<CharacterState, 'characterId' | 'chapterIndex'>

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
  const step = { chapter, status: status_change?.to ?? '', tensions: new_tension_points }
  const row = { relationship_id, ...relationshipAfter([...(stored ? relationshipSteps(stored) : []), step]) }
  if (stored) {
    rows.update(RELATIONSHIPS, row)
  } else if (participants) {
    const [participant_a, participant_b] = participants
    rows.insert(RELATIONSHIPS, { ...row, participant_a, participant_b })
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

/** All or nothing. The state goes on from the chapters before this one, so nothing is left of an earlier draft of it. */
export function applyStateDelta(
  db: SqliteDatabase,
  projectId: string,
  /** None for a chapter that is gone by now. */
  chapterIndex: number | undefined,
  delta: StoryStateDelta,
  /** Of the chapter's text from which the delta was read. */
  textLength = 0,
): void {
  if (chapterIndex === undefined) return
  inTransaction(db, () => {
    followChapters(db, projectId)
    const rows = projectRows(db, projectId)
    withdrawChapter(rows, chapterIndex)
    applyCharacters(rows, chapterIndex, delta.characters_updated, getLatestCharacterStates(db, projectId, chapterIndex))
    for (const update of delta.relationships_delta) applyRelationship(rows, chapterIndex, update)
    applyForeshadowing(rows, chapterIndex, delta.foreshadowing_delta)
    rows.replace(TIMELINE, {
      chapter_index: chapterIndex,
      story_date: delta.timeline.current_story_date,
      events_json: JSON.stringify(delta.timeline.events),
      world_state_changes_json: JSON.stringify(delta.timeline.world_state_changes),
      text_length: textLength,
    })
    nameChapters(db, projectId)
  })
}
