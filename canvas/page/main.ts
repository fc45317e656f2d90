import '@shared/design/tokens.css'
import '@shared/design/base.css'
import './canvas.css'
import type { CanvasPageHooks } from '@shared/canvas/page-hooks'
import { createApp } from 'vue'
import { importStoryboard } from '../board/storyboard-import'
import CanvasApp from './CanvasApp.vue'
import { CANVAS, type Canvas, createCanvas } from './store/canvas'

/** The host decides the scheme; the colours hang on a class of the root element. */
function followColorScheme(): void {
  const dark = matchMedia('(prefers-color-scheme: dark)')
  const apply = () => document.documentElement.classList.toggle('dark-mode', dark.matches)
  dark.addEventListener('change', apply)
  apply()
}

/** What the host calls: to have everything saved, and to hand over a storyboard. */
function createPageHooks({ board, isEditable, saver, edit, load, bringMovedClips }: Canvas) {
  return {
    __VQ_CANVAS_SAVE__: {
      flush: async () => ((await saver.flush()) ? { saved: true } : { saved: false, unsaved: saver.unsaved() }),
    },
    __VQ_STORYBOARD_VIDEO_IMPORT__: {
      ready: () => isEditable.value,
      async inject(payload) {
        // The host may have opened this chapter just now.
        await load()
        const { chapterId, documentId } = payload.source
        if (board.value?.scope.chapterId !== chapterId) throw new Error('画布已切换到另一集，未注入分镜')
        const moved = await bringMovedClips(chapterId, documentId, payload)
        const { content, result } = importStoryboard(board.value.content, board.value.outputs, payload)
        edit(() => content, { keep: true })
        if (!(await saver.flush())) throw new Error('分镜已放上画布，但还没有保存成功，请重试')
        const notes = moved > 0 ? [`${moved} 个镜头在别的分集拍过或正在拍，已经带过来，不用再生成`] : []
        return { ...result, warnings: [...notes, ...result.warnings] }
      },
    },
  } satisfies CanvasPageHooks
}

followColorScheme()
const canvas = createCanvas()
Object.assign(window, createPageHooks(canvas))
createApp(CanvasApp).provide(CANVAS, canvas).mount('#app')
canvas.connect()
