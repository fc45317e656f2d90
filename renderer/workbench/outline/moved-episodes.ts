import { useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import type { OutlineItemFields } from '@renderer/store/story/outline'

/** Says which scripts get another number. */
export function describeMoved(moved: readonly { title: string }[]): string {
  const titles = [...new Set([moved[0], moved.at(-1)])].flatMap((chapter) => (chapter ? `“${chapter.title}”` : []))
  return titles.length > 0 ? `${titles.join('到')}已有剧本，集号会改，剧本里的标题跟着改。` : ''
}

export type MoveQuestion = ReturnType<typeof useMoveQuestion>

/** Whether scripts may get other numbers for new items of the plan. Where none would, nothing is asked. */
export function useMoveQuestion() {
  const store = useAppStore()
  const confirm = useConfirm()
  return async (items: readonly OutlineItemFields[]): Promise<boolean> => {
    const moved = store.episodesMovedBy(items)
    if (moved.length === 0) return true
    return confirm({
      title: `把后面写好的 ${moved.length} 集往后移吗？`,
      content: describeMoved(moved),
      positiveText: '往后移',
    })
  }
}
