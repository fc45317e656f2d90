import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import type { ForeshadowingDelta, RelationshipUpdate, StoryStateDelta } from '@shared/story-state/delta'
import { redraftCharacters } from './characters'
import { followChapters, nameChapters } from './follow-chapters'
import { relationshipAfter, relationshipSteps } from './relationships'
import { projectRows, RELATIONSHIPS, type Rows, storedList, THREADS, TIMELINE } from './rows'
import { withdrawEvents } from './withdraw-events'

const appended = (cell: unknown, more: unknown[]) => JSON.stringify([...new Set([...storedList(cell), ...more])])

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
    withdrawEvents(rows, chapterIndex)
    redraftCharacters(rows, chapterIndex, delta.characters_updated)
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
