import type { AppStore } from '@renderer/store'
import type { WorkTexts } from '@shared/ai/nearness'
import { bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import type { ChapterRecord } from '@shared/chapters/types'
import { countWhenPlanned } from '@shared/fusion/outline-volumes'
import type { PlaceInPlan } from '@shared/knowledge/lent-documents'
import { toldDocuments } from '@shared/opening/told-documents'
import type { OutlineVolume } from '@shared/outline/types'
import { normalizeVolumeWordTarget } from '@shared/outline/word-targets'
import { formLabelOf } from '@shared/projects/options'
import type { ProjectRecord } from '@shared/projects/types'
import { unitWordsOf } from '@shared/text/unit-words'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { buildReferenceContext } from './references'

const RECENT_CHAPTERS = 12

/** Where the author is in his book, for a task without a chapter of its own: at the open chapter, or else at the last. */
export function placeInBook(held: Pick<ProjectWorkspace, 'chapters' | 'outlineItems'>, openChapterId: string) {
  const { toldPlotOf, nearestItemOf } = bookOf(held)
  const chapters = chaptersOfBook(held.chapters, openChapterId)
  const open = chapters.findIndex(({ id }) => id === openChapterId)
  const recent = chapters.slice(0, open + 1 || undefined).slice(-RECENT_CHAPTERS)
  const work: WorkTexts = recent.toReversed().map((each) => `${each.title}\n${toldPlotOf(each).summary}`)
  const chapter = recent.at(-1)
  const lastBegun = held.outlineItems.findLast(({ status }) => status === 'done' || status === 'drafting')
  const currentOutlineItem = nearestItemOf(chapter) ?? lastBegun
  return { chapter, work, currentOutlineItem, volumeId: (chapter ?? currentOutlineItem)?.volumeId }
}

/**
 * How long the whole work is to be; 0 where nobody has said. The outline of a long novel never tells: it is written ten
 * chapters ahead, and the tenth of them is no ending.
 */
function plannedLength(
  { projectKind, novelLength }: ProjectRecord,
  { fusionWorkspace, outlineVolumes, outlineItems }: ProjectWorkspace,
): number {
  if (projectKind === 'novel')
    return fusionWorkspace?.targetEpisodeCount ?? (novelLength === 'short' ? outlineItems.length : 0)
  const episodesOf = (volume: OutlineVolume) =>
    countWhenPlanned(volume, outlineItems) ??
    Number.parseInt(normalizeVolumeWordTarget(volume.wordTarget, projectKind), 10)
  return outlineVolumes.reduce((sum, volume) => sum + episodesOf(volume), 0)
}

/** With the last one, if it is among the `count` at hand, as the author has ordered. The outline of a short novel may go on. */
export function formInPlan(project: ProjectRecord, workspace: ProjectWorkspace, chapterId: string, count = 1): string {
  const book = chaptersOfBook(workspace.chapters)
  const isSaid = project.projectKind === 'short-drama' || workspace.fusionWorkspace
  const length = isSaid ? plannedLength(project, workspace) : 0
  const isEnd = book.length <= length && length < book.length + count && book.at(-1)?.id === chapterId
  const { counter } = unitWordsOf(project.projectKind)
  const last = count > 1 ? `第${length}${counter}` : '这'
  return formLabelOf(project) + (isEnd ? `（共 ${length} ${counter}，${last}是最后一${counter}）` : '')
}

/** What a request for one chapter is told of its book, beside the chapters around it. */
export function bookAtChapter(
  store: AppStore,
  project: ProjectRecord,
  workspace: ProjectWorkspace,
  { chapter, chapterIndex }: { chapter: ChapterRecord; chapterIndex: number },
  workIds = project.selectedReferenceWorkIds,
) {
  const documents = store.getProjectKnowledgeDocuments(project.id, workIds)
  const place = placeInPlan(project, workspace, chapterIndex)
  return {
    ...workspace,
    ...buildReferenceContext(workIds, store.referenceWorks, documents, place, workspace.fusionWorkspace),
    project,
    workForm: formInPlan(project, workspace, chapter.id),
    knowledgeDocuments: store.getProjectConstraints(project.id),
    workflowDocuments: toldDocuments(workspace, project, chapter.volumeId, chapter.id),
  }
}

export const placeInPlan = (project: ProjectRecord, workspace: ProjectWorkspace, chapter: number): PlaceInPlan => ({
  chapter,
  planned: plannedLength(project, workspace),
})
