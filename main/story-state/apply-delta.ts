import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import type { ForeshadowingDelta, StoryStateDelta } from '@shared/story-state/delta'
import { findPrintedName } from '@shared/story-state/wordings'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { groupBy, isOneOf } from '@shared/values'
import { redraftCharacters } from './characters'
import { threadsAt } from './closed-threads'
import { followChapters, nameChapters } from './follow-chapters'
import { createNameReader, followNames } from './follow-names'
import { tellRelationships } from './relationships'
import { PARTLY_READ, projectRows, type Rows, storedList, THREADS, TIMELINE } from './rows'
import { withdrawEvents } from './withdraw-events'

const appended = (cell: unknown, more: unknown[]) => JSON.stringify([...new Set([...storedList(cell), ...more])])

/** Whether an earlier chapter has closed the thread. */
const isOver = ({ status, resolved_chapter }: Row, chapter: number) =>
  !isOneOf(status, ['active', 'advanced']) && Number(resolved_chapter) < chapter

/** Whoever writes a chapter anew is told of the threads that a later one closes. They stay closed in the book. */
const isClosedLater = (thread: Row | undefined, chapter: number) => Number(thread?.resolved_chapter) > chapter

/** Which thread a reading means: it names one by its key or description, also as a prompt prints them. */
function threadFinder(rows: Rows, chapter: number, own: ReturnType<typeof threadsAt>['told']) {
  const known = rows.all(THREADS).filter(({ planted_chapter }) => Number(planted_chapter) <= chapter)
  const open = known.filter((thread) => !isOver(thread, chapter))
  const ids = open.map(({ foreshadowing_id }) => cellText(foreshadowing_id))
  const namesOf = (id: string) => [own.get(id)?.description ?? id, own.get(id)?.title || id, id]
  const keys = new Map(ids.flatMap((id) => namesOf(id).map((name) => [name, id] as const)))
  const told = groupBy(open, ({ description }) => cellText(description))

  function described(words: string): string | undefined {
    const [thread, rival] = told.get(findPrintedName(told.keys(), words) ?? '') ?? []
    return rival ? undefined : thread && cellText(thread.foreshadowing_id)
  }
  return {
    keys,
    find(words = ''): string | undefined {
      const shown = keys.get(findPrintedName(keys.keys(), words) ?? '') ?? described(words)
      return shown ?? (known.some(({ foreshadowing_id }) => foreshadowing_id === words) ? words : undefined)
    },
  }
}

function applyForeshadowing(
  rows: Rows,
  chapter: number,
  { planted, advanced, resolved }: ForeshadowingDelta,
  { told, untold }: ReturnType<typeof threadsAt>,
): void {
  const threads = threadFinder(rows, chapter, told)
  const ofAuthor = untold
    .filter(({ title }) => [...advanced, ...resolved].some(({ id = '' }) => findPrintedName([title], id)))
    .map(({ title, description }) => ({ id: title, type: '', description, method: '' }))
  for (const { id = '', method, ...thread } of [...planted, ...ofAuthor]) {
    if (threads.keys.has(id)) continue
    // The reading is not shown what is over or comes later, and may give its key to a new one.
    const held = rows.find(THREADS, { foreshadowing_id: id })
    const foreshadowing_id = held && held.description !== thread.description ? thread.description : id
    threads.keys.set(id, foreshadowing_id)
    if (rows.find(THREADS, { foreshadowing_id })) continue
    rows.insert(THREADS, { foreshadowing_id, ...thread, planted_chapter: chapter, planted_method: method })
  }
  for (const { id, clue, method } of advanced) {
    const held = rows.find(THREADS, { foreshadowing_id: threads.find(id) })
    if (!held) continue
    const clues_json = appended(held.clues_json, [{ chapter, clue, method }])
    const status = isClosedLater(held, chapter) ? held.status : 'advanced'
    rows.update(THREADS, { foreshadowing_id: held.foreshadowing_id, status, clues_json })
  }
  for (const { id } of resolved) {
    const held = rows.find(THREADS, { foreshadowing_id: threads.find(id) })
    if (!held || isClosedLater(held, chapter)) continue
    const { foreshadowing_id } = held
    rows.update(THREADS, { foreshadowing_id, status: 'resolved', resolved_chapter: chapter })
  }
}

/** What was read is kept only beside another text: the author has edited it meanwhile, or the draft is not saved yet. */
function dropStandingText(db: SqliteDatabase, projectId: string, chapterIndex: number): void {
  const sql = `UPDATE ${TIMELINE.name} AS told SET read_text = '' WHERE project_id = ? AND chapter_index = ?
    AND read_text = (SELECT content FROM chapters WHERE project_id = told.project_id AND id = told.chapter_id)`
  statement(db, sql).run(projectId, chapterIndex)
}

interface ReadText {
  /** The body. */
  text?: string
  /** The answer broke off. Its beginning never takes the place of a whole reading, and the chapter stays due. */
  isPartial?: boolean
  /** Whom a reading may still call 我. */
  narrator?: string
}

/** All or nothing. The state goes on from the chapters before this one, so nothing is left of an earlier draft of it. */
export function applyStateDelta(
  db: SqliteDatabase,
  projectId: string,
  /** None for a chapter that is gone by now. */
  chapterIndex: number | undefined,
  delta: StoryStateDelta,
  { text = '', isPartial = false, narrator = '我' }: ReadText = {},
): void {
  if (chapterIndex === undefined) return
  inTransaction(db, () => {
    followChapters(db, projectId)
    followNames(db, projectId)
    const rows = projectRows(db, projectId)
    const stands = rows.find(TIMELINE, { chapter_index: chapterIndex })
    if (isPartial && stands && stands.due !== PARTLY_READ) return
    withdrawEvents(rows, chapterIndex)
    const named = (told: string) => (told === '我' ? narrator : told)
    const listed = delta.characters_updated.flatMap(({ character_id }) => character_id || [])
    const { personOf } = createNameReader(db, projectId, listed)
    const updates = delta.characters_updated.map((update) => ({
      ...update,
      character_id: update.character_id && personOf(named(update.character_id)),
    }))
    redraftCharacters(rows, chapterIndex, updates)
    const ties = delta.relationships_delta.map((tie) => ({ ...tie, participants: tie.participants?.map(named) }))
    tellRelationships(rows, chapterIndex, ties, personOf)
    applyForeshadowing(rows, chapterIndex, delta.foreshadowing_delta, threadsAt(db, projectId, chapterIndex))
    rows.replace(TIMELINE, {
      chapter_index: chapterIndex,
      story_date: delta.timeline.current_story_date,
      events_json: JSON.stringify(delta.timeline.events),
      world_state_changes_json: JSON.stringify(delta.timeline.world_state_changes),
      text_length: getChapterCharacterCount(text),
      read_text: text,
      due: isPartial ? PARTLY_READ : '',
    })
    nameChapters(db, projectId)
    dropStandingText(db, projectId, chapterIndex)
  })
}
