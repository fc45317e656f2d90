import type { AppStore } from '@renderer/store'
import type { WorkTexts } from '@shared/ai/nearness'
import { bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import type { ChapterRecord } from '@shared/chapters/types'
import type { PlaceInPlan } from '@shared/knowledge/lent-documents'
import { toldDocuments } from '@shared/opening/told-documents'
import { numberOf, numbersOf, unitNumbers } from '@shared/outline/next-number'
import { normalizeVolumeWordTarget } from '@shared/outline/word-targets'
import { formLabelOf } from '@shared/projects/options'
import type { ProjectRecord } from '@shared/projects/types'
import { saysEnd } from '@shared/text/unit-names'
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

/** How long the author has said that the work is to be, and what he has put into earlier groups; 0 where he has not. */
export function lengthOf({ projectKind }: ProjectRecord, workspace: ProjectWorkspace): number {
  const { chapters, fusionWorkspace, outlineItems, outlineVolumes } = workspace
  if (projectKind === 'novel') return fusionWorkspace?.targetEpisodeCount ?? 0
  const targets = outlineVolumes.map(({ wordTarget }) => normalizeVolumeWordTarget(wordTarget, projectKind))
  const length = targets.reduce((sum, target) => sum + Number.parseInt(target, 10), 0)
  // Where all of them are planned and there, one has only changed its group.
  if ([chapters, outlineItems].every((units) => Math.max(...unitNumbers(units)) === length)) return length
  const before = (at: number) => outlineVolumes.slice(0, at).flatMap((volume) => numbersOf(volume, chapters))
  return targets.reduce((sum, target, at) => Math.max(sum, ...before(at)) + Number.parseInt(target, 10), 0)
}

/** The number of the work's last chapter, if among the `count` at hand. In doubt 0: an ending closes all threads. */
export function endAmong(project: ProjectRecord, workspace: ProjectWorkspace, chapterId: string, count = 1): number {
  const book = chaptersOfBook(workspace.chapters)
  const chapter = book.at(-1)
  if (chapter?.id !== chapterId) return 0
  const number = numberOf(chapter) ?? book.length
  const texts = project.projectKind === 'short-drama' ? [chapter.title, bookOf(workspace).plotOf(chapter)] : []
  const planned = lengthOf(project, workspace)
  // Where others of the board were deleted, its last one has an earlier number than planned.
  const isLastOfBoard = workspace.fusionWorkspace?.episodes[planned - 1]?.chapterId === chapter.id
  const length = isLastOfBoard || texts.some(saysEnd) ? number : planned
  return number <= length && length < number + count ? length : 0
}

export function formInPlan(project: ProjectRecord, workspace: ProjectWorkspace, chapterId: string, count = 1): string {
  const end = endAmong(project, workspace, chapterId, count)
  const { counter } = unitWordsOf(project.projectKind)
  const last = count > 1 ? `第${end}${counter}` : '这'
  return formLabelOf(project) + (end ? `（共 ${end} ${counter}，${last}是最后一${counter}）` : '')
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

/** A short novel is planned as a whole, and no work is shorter than its plan. */
export function placeInPlan(project: ProjectRecord, workspace: ProjectWorkspace, chapter: number): PlaceInPlan {
  const length = lengthOf(project, workspace)
  const isKnown = length > 0 || project.novelLength === 'short'
  return { chapter, planned: isKnown ? Math.max(length, workspace.outlineItems.length) : 0 }
}
