import type { SqliteDatabase } from '@main/support/sqlite'
import { asRecord, groupBy, isRecord } from '@shared/values'
import { changesBetween } from './characters'
import { threadsAt } from './closed-threads'
import { relationshipSteps } from './relationships'
import { projectRows, RELATIONSHIPS, type Rows, storedList, storedTexts, THREADS, TIMELINE } from './rows'

/** Without what tells nothing. */
function filled(value: unknown): unknown {
  if (Array.isArray(value)) return value.length > 0 ? value.map(filled) : undefined
  if (!isRecord(value)) return value || undefined
  const entries = Object.entries(value).flatMap(([key, part]) => {
    const rest = filled(part)
    return rest === undefined ? [] : [[key, rest]]
  })
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}

function charactersIn(rows: Rows, chapter: number) {
  const chains = groupBy(
    rows.charactersFrom(chapter).toSorted((one, other) => Number(one.chapter_index) - Number(other.chapter_index)),
    (row) => row.character_id,
  )
  return [...chains].flatMap(([character_id, chain]) => {
    const at = chain.findIndex((row) => row.chapter_index === chapter)
    return at < 0 ? [] : [{ character_id, changes: changesBetween(chain[at - 1], chain[at]!) }]
  })
}

/**
 * What stands recorded of a chapter, in the form of a reading; empty where nothing does. Later chapters go on from these
 * words: in others, what they have closed would stand open.
 */
export function recordedChanges(db: SqliteDatabase, projectId: string, chapter = 0): string {
  const rows = projectRows(db, projectId)
  const told = rows.find(TIMELINE, { chapter_index: chapter })
  if (!told) return ''
  const own = threadsAt(db, projectId).told
  const threads = rows.all(THREADS).map((row): typeof row => {
    const words = own.get(row.foreshadowing_id)
    return { ...row, id: words?.title || row.foreshadowing_id, description: words ? '' : row.description }
  })
  const changes = filled({
    characters_updated: charactersIn(rows, chapter),
    relationships_delta: rows.all(RELATIONSHIPS).flatMap((row) =>
      relationshipSteps(row)
        .filter((step) => step.chapter === chapter)
        .map(({ status, tensions, resolved }) => ({
          participants: [row.participant_a, row.participant_b],
          status_change: { to: status },
          new_tension_points: tensions,
          resolved_tension_points: resolved,
        })),
    ),
    foreshadowing_delta: {
      planted: threads
        .filter(({ planted_chapter }) => planted_chapter === chapter)
        .map(({ id, type, description }) => ({ id, type, description })),
      advanced: threads.flatMap(({ id, clues_json }) =>
        storedList(clues_json)
          .map(asRecord)
          .filter((clue) => clue.chapter === chapter)
          .map(({ clue }) => ({ id, clue })),
      ),
      resolved: threads.filter(({ resolved_chapter }) => resolved_chapter === chapter).map(({ id }) => ({ id })),
    },
    timeline: {
      current_story_date: told.story_date,
      events: storedTexts(told.events_json),
      world_state_changes: storedTexts(told.world_state_changes_json),
    },
  })
  return changes ? JSON.stringify(changes) : ''
}
