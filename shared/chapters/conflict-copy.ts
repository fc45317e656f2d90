import { uniqueId } from '@shared/values'
import type { ChapterParallelDocument } from './types'

const MARK = '冲突副本'

/** For a text that lives on beside the one that took its place. */
export const conflictCopyTitle = (title: string) => `${title}（${MARK}）`

/** The title that the text had before it became a copy. */
export const titleBeforeCopy = (title: string) => title.replace(new RegExp(`(?:（${MARK}）)+$`), '')

export const conflictCopyOf = (document: ChapterParallelDocument): ChapterParallelDocument => ({
  ...document,
  id: uniqueId('parallel'),
  title: conflictCopyTitle(document.title),
})

export const isConflictCopy = ({ title }: { title: string }) => title.includes(`（${MARK}）`)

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
