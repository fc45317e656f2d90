import { bookOf } from '@shared/chapters/book'
import { chaptersOfBook, neighboursOf } from '@shared/chapters/conflict-copy'
import { readChapter } from '@shared/chapters/normalize'
import { placedByPlan } from '@shared/chapters/outline-place'
import type { OutlineItem } from '@shared/outline/types'
import type { ProjectWorkspace } from '@shared/workspace/types'

/** Where a node of the plan stands among the chapters, also without one. `lastTold` is the last it may hear of. */
export function placeOfNode(
  held: Pick<ProjectWorkspace, 'chapters' | 'outlineItems' | 'outlineVolumes'>,
  { id, volumeId, title }: Pick<OutlineItem, 'id' | 'volumeId' | 'title'>,
) {
  const chapters = chaptersOfBook(held.chapters)
  const own = bookOf(held).tellersOf(id).at(-1)
  const chapter = own ?? readChapter({ title, volumeId, outlineItemId: id })
  // The first of its volume stands at the end at first.
  const book = own ? chapters : placedByPlan({ ...held, chapters }, chapter)
  return {
    own,
    lastTold: own ?? neighboursOf(book, chapter.id).previous,
    place: { chapters: book, chapterId: chapter.id, volumeId },
  }
}
