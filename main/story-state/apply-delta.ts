import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { readCast } from '@main/workspace/cast'
import type { Row } from '@main/workspace/rows/codec'
import { buildCharacterAppearanceLookup } from '@shared/characters/name-index'
import type { ForeshadowingDelta, RelationshipUpdate, StoryStateDelta } from '@shared/story-state/delta'
import { isOneOf, uniqueId } from '@shared/values'
import { redraftCharacters } from './characters'
import { followChapters, nameChapters } from './follow-chapters'
import { relationshipAfter, relationshipSteps } from './relationships'
import { projectRows, RELATIONSHIPS, type Rows, storedList, THREADS, TIMELINE } from './rows'
import { withdrawEvents } from './withdraw-events'

const appended = (cell: unknown, more: unknown[]) => JSON.stringify([...new Set([...storedList(cell), ...more])])

const isBetween = ({ participant_a, participant_b }: Row, people: readonly unknown[]) =>
  people.includes(participant_a) && people.includes(participant_b)

/**
 * `known` are those that earlier chapters have told of. The model is not shown their keys: it gives one key to several, or
 * another one each time.
 */
function applyRelationship(rows: Rows, chapter: number, update: RelationshipUpdate, known: readonly Row[]): void {
  const { relationship_id, participants, status_change, new_tension_points } = update
  const named = rows.find(RELATIONSHIPS, { relationship_id })
  const isMeant = participants?.length !== 2 || (named && isBetween(named, participants))
  const stored = isMeant ? named : known.find((row) => isBetween(row, participants))
  const step = { chapter, status: status_change?.to ?? '', tensions: new_tension_points }
  const row = relationshipAfter([...(stored ? relationshipSteps(stored) : []), step])
  if (stored) {
    rows.update(RELATIONSHIPS, { relationship_id: stored.relationship_id, ...row })
  } else if (participants) {
    const [participant_a, participant_b] = participants
    const key = named ? uniqueId('relationship') : relationship_id
    rows.insert(RELATIONSHIPS, { relationship_id: key, ...row, participant_a, participant_b })
  }
}

/** Whether an earlier chapter has closed the thread. */
const isOver = ({ status, resolved_chapter }: Row, chapter: number) =>
  !isOneOf(status, ['active', 'advanced']) && Number(resolved_chapter) < chapter

/** Whoever writes a chapter anew is told of the threads that a later one closes. They stay closed in the book. */
const isClosedLater = (thread: Row | undefined, chapter: number) => Number(thread?.resolved_chapter) > chapter

function applyForeshadowing(rows: Rows, chapter: number, { planted, advanced, resolved }: ForeshadowingDelta): void {
  /** The model is not shown the threads that are over, and may give the number of one to a new one. */
  const renamed = new Map<string | undefined, string>()
  const keyOf = (id: string | undefined) => renamed.get(id) ?? id
  for (const { id, method, ...thread } of planted) {
    const held = rows.find(THREADS, { foreshadowing_id: id })
    if (held && isOver(held, chapter) && held.description !== thread.description) renamed.set(id, thread.description)
    const foreshadowing_id = keyOf(id)
    if (rows.find(THREADS, { foreshadowing_id })) continue
    rows.insert(THREADS, { foreshadowing_id, ...thread, planted_chapter: chapter, planted_method: method })
  }
  for (const { id, clue, method } of advanced) {
    const foreshadowing_id = keyOf(id)
    const held = rows.find(THREADS, { foreshadowing_id })
    const clues_json = appended(held?.clues_json, [{ chapter, clue, method }])
    const status = isClosedLater(held, chapter) ? held?.status : 'advanced'
    rows.update(THREADS, { foreshadowing_id, status, clues_json })
  }
  for (const { id } of resolved) {
    const foreshadowing_id = keyOf(id)
    if (isClosedLater(rows.find(THREADS, { foreshadowing_id }), chapter)) continue
    rows.update(THREADS, { foreshadowing_id, status: 'resolved', resolved_chapter: chapter })
  }
}

/** The state knows a character by the name on its card. A chapter may call it otherwise. */
function cardNames(db: SqliteDatabase, projectId: string) {
  const cast = readCast(db, projectId)
  const find = buildCharacterAppearanceLookup(cast, [])
  const names = new Map(cast.map(({ id, name }) => [id, name]))
  return (told: string): string => names.get(find({ characterName: told })) ?? told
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
    const nameOf = cardNames(db, projectId)
    const updates = delta.characters_updated.map((update) => ({
      ...update,
      character_id: update.character_id && nameOf(update.character_id),
    }))
    redraftCharacters(rows, chapterIndex, updates)
    const known = rows.all(RELATIONSHIPS)
    for (const update of delta.relationships_delta) {
      const participants = update.participants?.map(nameOf)
      applyRelationship(rows, chapterIndex, { ...update, participants }, known)
    }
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
