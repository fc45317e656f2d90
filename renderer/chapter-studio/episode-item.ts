import type { Confirm } from '@renderer/design/confirm'
import type { AppStore } from '@renderer/store'
import { describeMoved, type MoveQuestion } from '@renderer/workbench/outline/moved-episodes'
import { bookOf } from '@shared/chapters/book'
import { plotsWithout } from '@shared/chapters/deletion'
import { isPlaceholderSummary } from '@shared/chapters/outline-summary'
import type { OutlineItem } from '@shared/outline/types'
import { listed } from '@shared/text/listed'
import { isConflictCopy, isGivenBack } from '@shared/text/title-marks'
import { isSameValue } from '@shared/values'

/** In a short drama, the outline item that is copied onto this episode whenever the studio opens a text. */
function itemBehindEpisode(store: AppStore, chapterId: string): OutlineItem | undefined {
  if (store.currentProject?.projectKind !== 'short-drama') return undefined
  const item = bookOf(store).itemOf(store.chapters.find(({ id }) => id === chapterId))
  // A copy has its item, too.
  const first = store.chapters.find((each) => each.outlineItemId === item?.id && each.volumeId === item.volumeId)
  return first?.id === chapterId ? item : undefined
}

/**
 * Hands an edit on to the item, which would else undo it: the target, the group, and the plan of an episode without text. The
 * name of one that is given back goes with `giveBack`. With the `formerPlot` of a script goes its new one.
 */
export function carryEditToItem(
  store: AppStore,
  chapterId: string,
  item = itemBehindEpisode(store, chapterId),
  formerPlot?: string,
): void {
  const episode = store.chapters.find(({ id }) => id === chapterId)
  if (!item || !episode) return
  const { wordTarget, volumeId } = episode
  const isWritten = store.getChapterWordCount(chapterId) > 0
  const title = isWritten || isGivenBack(item, episode) ? item.title : episode.title
  const isKept = (isWritten && item.summary !== formerPlot) || isPlaceholderSummary(episode.summary)
  const summary = isKept ? item.summary : episode.summary
  const carried = { ...item, title, summary, wordTarget, volumeId }
  if (!isSameValue(carried, item)) store.updateOutlineItem(item.id, { title, summary, wordTarget, volumeId })
}

/** The number of a copy that is given back may have gone to another episode. Unless that may move, it stays what it was. */
export async function giveBack(store: AppStore, chapterId: string, mayMove: MoveQuestion): Promise<void> {
  const { title = '', volumeId, outlineItemId } = store.chapters.find(({ id }) => id === chapterId) ?? {}
  const item = store.outlineItems.find((each) => each.id === outlineItemId && isGivenBack(each, { title }))
  if (!item) return
  if (await mayMove([{ title, volumeId }])) store.updateOutlineItem(item.id, { title })
  else store.updateChapter(chapterId, { title: item.title })
}

/** What the question before a deletion adds: every item of a short drama gets its episode again, and no number stays free. */
export function afterDeletion(store: AppStore, chapterIds: readonly string[]): string {
  store.flushEditorContent()
  const items = chapterIds.flatMap((id) => itemBehindEpisode(store, id) ?? [])
  const { left, joined } = plotsWithout(chapterIds, store.currentWorkspace)
  const isLeft = store.currentProject?.projectKind === 'novel' && left.length > joined.length
  return [
    !items.every(isConflictCopy) &&
      '集纲中仍有对应节点的分集会以空白分集重新出现，批量生成时会再写一遍；要彻底移除，请先删除该节点。',
    isLeft &&
      '大纲中对应的节点会留下：后面有章节的，会当它发生过；没有的，新增章节时先写它。不要这段剧情，请把节点也删除。',
    describeMoved(store.episodesMovedWithoutEpisodes(chapterIds)),
  ]
    .map((note) => (note ? `\n${note}` : ''))
    .join('')
}

/** Answers how many there were. Whether a plot is told where its text was joined, only the author knows: half a chapter may be back. */
export function deleteChapters(store: AppStore, confirm: Confirm, chapterIds: readonly string[]): number {
  const { joined } = plotsWithout(chapterIds, store.currentWorkspace)
  const names = joined.map((item) => `“${bookOf(store).presentItem(item.id)?.title}”`)
  const deleted = store.deleteChapters(chapterIds)
  if (names.length > 0 && store.currentProject?.projectKind === 'novel')
    void confirm({
      title: `${listed(names, '章')}的剧情写完了吗？`,
      content: '正文已在别的章节里。写完了，大纲里记为已完成；还没写，就留着以后写。',
      positiveText: '写完了',
      negativeText: '还没写',
      acceptOther() {
        for (const { id } of joined) store.updateOutlineItem(id, { status: 'planned' })
        return true
      },
    })
  return deleted
}
