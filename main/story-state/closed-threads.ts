// What the author has closed or deleted in 剧情线索 is not open, though earlier readings call it by words of their own. Now they
// are told of his threads, and record under their titles what they find.
import type { SqliteDatabase } from '@main/support/sqlite'
import { readDeletions } from '@main/workspace/known-assets'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { plotThreadCodec } from '@main/workspace/rows/story'
import { lines } from '@shared/ai/prompt-layout'
import { isOpenAt } from '@shared/opening/author-changes'
import type { ForeshadowingState, StoryStateContext } from '@shared/story-state/types'
import type { UnknownRecord } from '@shared/values'
import type { PlotThread } from '@shared/workspace/types'
import { followChapters, readChapterTitles } from './follow-chapters'

const PAIR = /(?=([\p{L}\p{N}]{2}))/gu

/** Whether a text has more than half of what the other says, by pairs of characters. */
function tellsMost(text: string, other: string): boolean {
  const pairs = Array.from(other.matchAll(PAIR), ([, pair = '']) => pair)
  return pairs.filter((pair) => text.includes(pair)).length > pairs.length / 2
}

/** Readings from before the author wrote it down call it by words of their own. */
export const isSameThread = ({ title, description }: UnknownRecord, read: ForeshadowingState) =>
  title === read.foreshadowingId || tellsMost(lines(cellText(title), cellText(description)), read.description)

/** The threads of 剧情线索, each with its record. */
function threadsOfAuthor(db: SqliteDatabase, projectId: string) {
  const records = statement(db, 'SELECT * FROM story_foreshadowing WHERE project_id = ?').all(projectId)
  const threads = statement(db, 'SELECT * FROM plot_threads WHERE project_id = ? ORDER BY sort_order, rowid')
  return threads.all(projectId).map((row) => {
    const thread = plotThreadCodec.fromRow(row)
    const names = [thread.title, ...(thread.formerNames ?? [])]
    return { ...thread, names, record: records.find((each) => names.includes(cellText(each.foreshadowing_id))) }
  })
}

/**
 * The author's threads where a chapter stands. `untold` are open there, and planted nowhere else. `told` is, by their keys, what is
 * told of the records under a name of his threads: what such a thread is about he says, may change, and reveals to no chapter
 * before it is planted; the chapters are told by its clues. Of one that he has deleted, `title` is blank.
 */
export function threadsAt(db: SqliteDatabase, projectId: string, beforeChapter?: number) {
  const isOpen = openBefore(db, projectId, beforeChapter, true)
  const isPlanted = (thread: PlotThread) => isOpen({ ...thread, status: 'open' })
  const known = threadsOfAuthor(db, projectId).map((one) => (isPlanted(one) ? one : { ...one, description: '' }))
  const deleted = Object.values(readDeletions(db, projectId)?.plotThreads ?? {}).map(({ name, aliases = [] }) => {
    const enteredAgain = known.find(({ title }) => title === name)
    return { title: '', description: '', ...enteredAgain, names: [name, ...aliases] }
  })
  const words = [...known, ...deleted].flatMap(({ names, title, description, record }) => {
    const knownBy = lines(...names, cellText(record?.description))
    return names.map((key) => [key, { title, description: description || title || key, knownBy }] as const)
  })
  // The first that bears a name has its record.
  const told = new Map<unknown, Pick<ForeshadowingState, 'title' | 'description' | 'knownBy'>>(words.reverse())
  const untold = known.filter((one) => (one.record?.planted_chapter ?? beforeChapter) === beforeChapter && isOpen(one))
  return { told, untold }
}

function openBefore(db: SqliteDatabase, projectId: string, chapter = 0, isKnown = false) {
  const select = statement(db, 'SELECT id FROM chapters WHERE project_id = ? ORDER BY sort_order, rowid')
  const chapters = select.all(projectId).map(({ id }) => ({ id: cellText(id) }))
  return isOpenAt({ chapters }, chapters[chapter - 1]?.id, isKnown)
}

/** The threads of a request, with the chapter in which a reading has found one closed: few authors say so themselves. */
export function withClosings(
  db: SqliteDatabase,
  projectId: string,
  threads: readonly UnknownRecord[],
  beforeChapter = Number.POSITIVE_INFINITY,
): UnknownRecord[] {
  followChapters(db, projectId)
  const titles = readChapterTitles(db, projectId)
  const known = threadsOfAuthor(db, projectId)
  return threads.map((thread) => {
    const place = Number(known.find(({ title }) => title === thread.title)?.record?.resolved_chapter ?? beforeChapter)
    if (place >= beforeChapter) return thread
    const closing = `（AI 从前文读出：已在《${titles[place - 1]}》收尾）`
    return { ...thread, description: cellText(thread.description) + closing }
  })
}

/**
 * Where an open thread is as like, it is told. So is each of several that a title would fit: a closed 玉佩 says nothing of all
 * that is known of the jade. `beforeChapter` is the place of the one that is written.
 */
export function withoutClosed(
  db: SqliteDatabase,
  projectId: string,
  state: StoryStateContext,
  beforeChapter?: number,
): StoryStateContext {
  const threads = state.activeForeshadowing
  const texts = threads.map(({ knownBy, description }) => knownBy || description)
  const isOpen = openBefore(db, projectId, beforeChapter)
  const known = threadsOfAuthor(db, projectId)
  const deleted = Object.values(readDeletions(db, projectId)?.plotThreads ?? {})
  const closed = known.filter((thread) => !isOpen(thread))
  const gone = [...closed, ...deleted.map(({ name }) => ({ title: name, description: '' }))]
  const sure = gone.filter(({ title }) => texts.filter((text) => tellsMost(text, title)).length === 1)
  const activeForeshadowing = threads.filter((read) => {
    if (read.title === '') return false
    const owner = known.find(({ title }) => title === read.title)
    if (owner) return isOpen(owner)
    const isTold = (thread: UnknownRecord) => isSameThread(thread, read)
    const isGone = sure.some(({ title }) => tellsMost(read.description, title)) || gone.some(isTold)
    return !isGone || known.filter(isOpen).some((thread) => tellsMost(read.description, thread.title) || isTold(thread))
  })
  return { ...state, activeForeshadowing }
}
