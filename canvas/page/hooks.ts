import type { CanvasPageHooks } from '@shared/canvas/page-hooks'
import { importStoryboard } from '../board/storyboard-import'
import type { BoardStore } from './store/board'

/** What the host calls: to have everything saved, and to hand over a storyboard. */
export function createPageHooks({ board, isEditable, saver, edit, load }: BoardStore) {
  return {
    __VQ_CANVAS_SAVE__: {
      flush: async () => ((await saver.flush()) ? { saved: true } : { saved: false, unsaved: saver.unsaved() }),
    },
    __VQ_STORYBOARD_VIDEO_IMPORT__: {
      ready: () => isEditable.value,
      async inject(payload) {
        // The host may have opened this chapter just now.
        await load()
        if (board.value?.scope.chapterId !== payload.source.chapterId) throw new Error('画布已切换到另一集，未注入分镜')
        const { content, result } = importStoryboard(board.value.content, board.value.outputs, payload)
        edit(() => content, { keep: true })
        if (!(await saver.flush())) throw new Error('分镜已放上画布，但还没有保存成功，请重试')
        return result
      },
    },
  } satisfies CanvasPageHooks
}
