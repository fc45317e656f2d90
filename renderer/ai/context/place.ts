import type { WorkTexts } from '@shared/ai/nearness'
import { chaptersOfBook, neighboursOf } from '@shared/chapters/conflict-copy'
import { readChapter } from '@shared/chapters/normalize'
import { findNearestItem, insertByOutline } from '@shared/chapters/outline-place'
import { resolveChapterPlot } from '@shared/chapters/outline-summary'
import type { PlaceInPlan } from '@shared/knowledge/lent-documents'
import type { OutlineItem } from '@shared/outline/types'
import { normalizeVolumeWordTarget } from '@shared/outline/word-targets'
import type { ProjectRecord } from '@shared/projects/types'
import type { ProjectWorkspace } from '@shared/workspace/types'

const RECENT_CHAPTERS = 12

/** Where the author is in his book, for a task without a chapter of its own: at the open chapter, or else at the last. */
export function placeInBook(
  { chapters: held, outlineItems }: Pick<ProjectWorkspace, 'chapters' | 'outlineItems'>,
  openChapterId: string,
) {
  const chapters = chaptersOfBook(held, openChapterId)
  const open = chapters.findIndex(({ id }) => id === openChapterId)
  const recent = chapters.slice(0, open + 1 || undefined).slice(-RECENT_CHAPTERS)
  const work: WorkTexts = recent
    .toReversed()
    .map((chapter) => `${chapter.title}\n${resolveChapterPlot(chapter, outlineItems, chapters)}`)
  const lastBegun = outlineItems.findLast(({ status }) => status === 'done' || status === 'drafting')
  const currentOutlineItem = findNearestItem(recent.at(-1), outlineItems, chapters) ?? lastBegun
  return { chapter: recent.at(-1), work, currentOutlineItem, volumeId: (recent.at(-1) ?? currentOutlineItem)?.volumeId }
}

/**
 * Where a node of the plan stands among the chapters, also before it has one: what lies behind it is told to neither.
 * `lastTold` is the last chapter that it may hear of.
 */
export function placeOfNode(
  { chapters: held, outlineItems }: Pick<ProjectWorkspace, 'chapters' | 'outlineItems'>,
  { id, volumeId, title }: Pick<OutlineItem, 'id' | 'volumeId' | 'title'>,
) {
  const chapters = chaptersOfBook(held)
  const own = id ? chapters.find(({ outlineItemId }) => outlineItemId === id) : undefined
  const chapter = own ?? readChapter({ title, volumeId, outlineItemId: id })
  const book = own ? chapters : insertByOutline(chapters, chapter, outlineItems)
  return {
    own,
    lastTold: own ?? neighboursOf(book, chapter.id).previous,
    place: { chapters: book, chapterId: chapter.id, volumeId },
  }
}

/**
 * How long the whole work is to be; 0 where nobody has said. The outline of a long novel never tells: it is written ten
 * chapters ahead, and the tenth of them is no ending.
 */
function plannedLength(
  { projectKind, novelLength }: ProjectRecord,
  { fusionWorkspace, outlineVolumes, outlineItems }: ProjectWorkspace,
): number {
  if (fusionWorkspace) return fusionWorkspace.targetEpisodeCount
  if (projectKind === 'novel') return novelLength === 'short' ? outlineItems.length : 0
  const episodes = outlineVolumes.map(({ wordTarget }) => normalizeVolumeWordTarget(wordTarget, projectKind))
  return episodes.reduce((sum, count) => sum + Number.parseInt(count, 10), 0)
}

export const placeInPlan = (project: ProjectRecord, workspace: ProjectWorkspace, chapter: number): PlaceInPlan => ({
  chapter,
  planned: plannedLength(project, workspace),
})
