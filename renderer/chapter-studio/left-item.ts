import { choose, useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { findLeftItem, findNamedItem } from '@shared/chapters/plan-links'
import { useMessage } from 'naive-ui'

/** To be asked once the author is done with a title. Who closes the question leaves the chapter as it is. */
export function useLeftItem() {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()

  return async (chapterId: string, formerTitle: string): Promise<void> => {
    if (store.currentProject?.projectKind !== 'novel') return
    const chapter = store.chapters.find(({ id }) => id === chapterId)
    const named = chapter && findNamedItem(store, chapter, formerTitle)
    if (named) {
      store.updateChapter(chapterId, { outlineItemId: named.id })
      return void message.info(`这一章现在讲大纲里的“${named.title}”`)
    }
    const leftItem = () => findLeftItem(store, chapterId, formerTitle)
    const item = leftItem()
    if (!item || !chapter) return
    const answer = await choose(confirm, {
      title: `“${chapter.title}”写的还是大纲里的“${item.title}”吗？`,
      content: '如果不是，大纲里的这一段留给下一章。',
      positiveText: '还是这一章',
      negativeText: '不是',
      holds: () => leftItem() === item,
    })
    if (answer === 'negative') store.updateChapter(chapterId, { outlineItemId: '' })
  }
}
