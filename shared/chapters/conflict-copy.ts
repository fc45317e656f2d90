import { uniqueId } from '@shared/values'
import type { ChapterParallelDocument } from './types'

const MARK = '冲突副本'
const HUMANIZED = '去 AI 版'

/** For a text that lives on beside the one that took its place. */
export const conflictCopyTitle = (title: string) => `${title}（${MARK}）`

/** For a de-AI text among the versions of its chapter. */
export const humanizedTitle = (title: string) => `${title}（${HUMANIZED}）`

/** The title without what it says of its text. */
export const titleBeforeMark = (title: string) => title.replace(new RegExp(`(?:（(?:${MARK}|${HUMANIZED})）)+$`), '')

export const conflictCopyOf = (document: ChapterParallelDocument): ChapterParallelDocument => ({
  ...document,
  id: uniqueId('parallel'),
  title: conflictCopyTitle(document.title),
})

export const isConflictCopy = ({ title }: { title: string }) => title.includes(`（${MARK}）`)

/** A chapter that the team has deleted can stay in the list as a copy. The book is told, counted and printed without it. */
export const chaptersOfBook = <Chapter extends { title: string }>(chapters: readonly Chapter[]): Chapter[] =>
  chapters.filter((chapter) => !isConflictCopy(chapter))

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
