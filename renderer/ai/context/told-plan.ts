import type { AppStore } from '@renderer/store'
import { findOutdated } from '@renderer/store/outdated'
import { bookOf } from '@shared/chapters/book'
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
  const { withOutcomes, inOrderOfText, nameInText } = bookOf(store.getProjectWorkspace(projectId))
  if (!items) return withOutcomes(inOrderOfText(), toldOf)
  return withOutcomes(items, toldOf).map((item) => {
    const name = nameInText(item)
    return name ? { ...item, summary: `（${name}）${item.summary}` } : item
  })
}
