import type { AppStore } from '@renderer/store'
import { findOutdated } from '@renderer/store/outdated'
import { bookOf } from '@shared/chapters/book'
import type { ToldPlot } from '@shared/chapters/outline-summary'
import type { ChapterRecord } from '@shared/chapters/types'
import type { OutlineItem } from '@shared/outline/types'
import { endingBeside } from '@shared/text/author-note'

/**
 * What happens in a written chapter, as far as anybody knows who doesn't read its text. A novel's state tells more; of a script
 * that may have left its plot, the ending does.
 */
export async function readOutcomes(store: AppStore, projectId: string) {
  const old = new Set((await findOutdated(store, projectId)).summaries)
  const isDrama = store.projects.find(({ id }) => id === projectId)?.projectKind === 'short-drama'
  const scripts = isDrama ? await store.readBookTexts(projectId) : []
  const endings = new Map(scripts.map(({ id, content }) => [id, content && endingBeside(content)]))
  const { toldPlotOf } = bookOf(store.getProjectWorkspace(projectId))
  const counts = store.getChapterWordCounts(projectId)
  return (chapter: ChapterRecord): ToldPlot | undefined => {
    if (!counts.get(chapter.id)) return undefined
    const told = toldPlotOf(chapter, { hasOldSummary: old.has(chapter.id) })
    const ending = told.isPlan && endings.get(chapter.id)
    return ending ? { ...told, summary: told.summary + ending } : told
  }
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
