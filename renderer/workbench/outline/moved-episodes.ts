import { useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import type { OutlineItemFields } from '@renderer/store/story/outline'
import { bookOf } from '@shared/chapters/book'
import { numberOf, unitNumberOf } from '@shared/outline/next-number'

/** Says which scripts get another number. */
export function describeMoved(moved: readonly { title: string }[]): string {
  const titles = [...new Set([moved[0], moved.at(-1)])].flatMap((chapter) => (chapter ? `“${chapter.title}”` : []))
  return titles.length > 0 ? `${titles.join('到')}已有剧本，集号会改，剧本里的标题跟着改。` : ''
}

export type MoveQuestion = ReturnType<typeof useMoveQuestion>

/** Whether scripts may get other numbers for new items of the plan, or for a new episode. Where none would, nothing is asked. */
export function useMoveQuestion() {
  const store = useAppStore()
  const confirm = useConfirm()
  return async (items: readonly OutlineItemFields[], moved = store.episodesMovedBy(items)): Promise<boolean> => {
    if (moved.length === 0) return true
    const numbers = items.map(({ title = '' }) => unitNumberOf(title))
    const told = moved.find((chapter) => !bookOf(store).itemOf(chapter) && numbers.includes(numberOf(chapter)))
    return confirm({
      title: `把后面写好的 ${moved.length} 集往后移吗？`,
      content: describeMoved(moved) + (told ? `要是写的就是“${told.title}”的剧情，请取消，先改成同样的标题。` : ''),
      positiveText: '往后移',
    })
  }
}
