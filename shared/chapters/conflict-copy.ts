import { conflictCopyTitle, isConflictCopy } from '@shared/text/title-marks'
import { uniqueId } from '@shared/values'
import type { ChapterParallelDocument } from './types'

export const conflictCopyOf = (document: ChapterParallelDocument): ChapterParallelDocument => ({
  ...document,
  id: uniqueId('parallel'),
  title: conflictCopyTitle(document.title),
})

/**
 * A chapter that the team has deleted can stay in the list as a copy. The book is told, counted, printed and worked on
 * without it, unless it is the one that its author has opened.
 */
export const chaptersOfBook = <Chapter extends { id?: string; title: string }>(
  chapters: readonly Chapter[],
  openId?: string,
): Chapter[] => chapters.filter((chapter) => !isConflictCopy(chapter) || (openId && chapter.id === openId))

/** The chapters of the book before and behind one. */
export function neighboursOf<Chapter extends { id: string; title: string }>(
  chapters: readonly Chapter[],
  chapterId: string,
): { previous?: Chapter; next?: Chapter } {
  const book = chaptersOfBook(chapters, chapterId)
  const place = book.findIndex(({ id }) => id === chapterId)
  return place < 0 ? {} : { previous: book[place - 1], next: book[place + 1] }
}

/** Documents have no versions: one whose text another record has taken the place of lives on beside that. */
export function copiesOfReplaced(
  held: readonly ChapterParallelDocument[],
  now: readonly ChapterParallelDocument[],
): ChapterParallelDocument[] {
  const contents = new Map(now.map(({ id, content }) => [id, content]))
  const isReplaced = ({ id, content }: ChapterParallelDocument) =>
    content !== '' && contents.has(id) && contents.get(id) !== content
  return held.filter(isReplaced).map(conflictCopyOf)
}
