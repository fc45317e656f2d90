// What the author has closed or deleted in 剧情线索 is not open, though the readings call it by words of their own.
import type { SqliteDatabase } from '@main/support/sqlite'
import { readDeletions } from '@main/workspace/known-assets'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { plotThreadCodec } from '@main/workspace/rows/story'
import { lines } from '@shared/ai/prompt-layout'
import { isOpenAt } from '@shared/opening/author-changes'
import type { StoryStateContext } from '@shared/story-state/types'
import type { UnknownRecord } from '@shared/values'
import type { PlotThread } from '@shared/workspace/types'
import { followChapters, readChapterTitles } from './follow-chapters'

const PAIR = /(?=([\p{L}\p{N}]{2}))/gu

const pairsIn = (text: string) => Array.from(text.matchAll(PAIR), ([, pair = '']) => pair)

/** Whether a text has more than half of what the other says, by pairs of characters. */
const tellsMost = (text: string, other: string, pairs = pairsIn(other)) =>
  pairs.filter((pair) => text.includes(pair)).length > pairs.length / 2

/**
 * Where an open thread is as like, it is told. So is each of several that a title would fit: a closed 玉佩 says nothing of all
 * that is known of the jade. `beforeChapter` is the place of the one that is written.
 */
export function withoutClosed(
  db: SqliteDatabase,
  projectId: string,
  state: StoryStateContext,
  beforeChapter = 0,
): StoryStateContext {
  const threads = state.activeForeshadowing
  const select = (sql: string) => statement(db, `${sql} WHERE project_id = ? ORDER BY sort_order, rowid`).all(projectId)
  const chapters = select('SELECT id FROM chapters').map(({ id }) => ({ id: cellText(id) }))
  const isOpen = isOpenAt({ chapters }, chapters[beforeChapter - 1]?.id)
  const known = select('SELECT * FROM plot_threads').map(plotThreadCodec.fromRow)
  const deleted = Object.values(readDeletions(db, projectId)?.plotThreads ?? {})
  const closed = known.filter((thread) => !isOpen(thread))
  const gone = [...closed, ...deleted.map(({ name }) => ({ title: name, description: '' }))]
  const sure = gone.filter(
    ({ title }) => threads.filter(({ description }) => tellsMost(description, title)).length === 1,
  )
  const activeForeshadowing = threads.filter(({ description: read }) => {
    const isTold = ({ title, description }: Pick<PlotThread, 'title' | 'description'>) =>
      tellsMost(lines(title, description), read)
    const isGone = sure.some(({ title }) => tellsMost(read, title)) || gone.some(isTold)
    return !isGone || known.filter(isOpen).some((thread) => tellsMost(read, thread.title) || isTold(thread))
  })
  return { ...state, activeForeshadowing }
}

/**
 * The threads of 剧情线索, with the chapter where a reading has found one closed: few authors say so themselves. It must say the
 * same as the thread: who has found the lost letter may not know yet who wrote it.
 */
export function withClosings(
  db: SqliteDatabase,
  projectId: string,
  threads: readonly UnknownRecord[],
  beforeChapter = Number.POSITIVE_INFINITY,
): UnknownRecord[] {
  followChapters(db, projectId)
  const titles = readChapterTitles(db, projectId)
  const sql = 'SELECT description, resolved_chapter FROM story_foreshadowing WHERE project_id = ?'
  const known = statement(db, sql)
    .all(projectId)
    .map(({ description, resolved_chapter }) => {
      const read = cellText(description)
      return { read, pairs: pairsIn(read), closed: Number(resolved_chapter ?? beforeChapter) }
    })
  return threads.map((thread) => {
    const text = lines(cellText(thread.title), cellText(thread.description))
    const own = pairsIn(text)
    const same = known.filter(({ read, pairs }) => tellsMost(text, read, pairs) && tellsMost(read, text, own))
    const closed = Math.max(0, ...same.map((one) => one.closed))
    if (closed === 0 || closed >= beforeChapter) return thread
    const closing = `（AI 从前文读出：已在《${titles[closed - 1]}》收尾）`
    return { ...thread, description: cellText(thread.description) + closing }
  })
}
