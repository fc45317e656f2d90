import type { AppStore } from '@renderer/store'
import { findOutdated } from '@renderer/store/outdated'
import { bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { inOrderOfText } from '@shared/chapters/outline-place'
import { withOutcomes } from '@shared/chapters/outline-summary'
import { underPresentNumbers } from '@shared/chapters/plan-links'
import type { ChapterRecord } from '@shared/chapters/types'
import type { OutlineItem } from '@shared/outline/types'

/** What happens in a written chapter, as far as anybody knows who doesn't read its text. */
export async function readOutcomes(store: AppStore, projectId: string) {
  const old = new Set((await findOutdated(store, projectId)).summaries)
  const { toldPlotOf } = bookOf(store.getProjectWorkspace(projectId))
  const counts = store.getChapterWordCounts(projectId)
  return (chapter: ChapterRecord) =>
    counts.get(chapter.id) ? toldPlotOf(chapter, { hasOldSummary: old.has(chapter.id) }) : undefined
}

/**
 * The plan as whoever plans on must know it: an author leaves it as he writes. Who changes `items` of it names them as they are
 * stored, and hears which chapters the author means by them.
 */
export async function readToldPlan(store: AppStore, projectId = store.selectedProjectId, items?: OutlineItem[]) {
  const toldOf = await readOutcomes(store, projectId)
  const workspace = store.getProjectWorkspace(projectId)
  const book = chaptersOfBook(workspace.chapters)
  if (!items) return withOutcomes(inOrderOfText(underPresentNumbers(workspace.outlineItems, book), book), book, toldOf)
  const { nameInText } = bookOf(workspace)
  return withOutcomes(items, book, toldOf).map((item) => {
    const name = nameInText(item)
    return name ? { ...item, summary: `（${name}）${item.summary}` } : item
  })
}
