import { useAppStore } from '@renderer/store'
import { isBecomingDirectorScript } from '@renderer/store/director-script-runs'
import { findActiveScriptSplitRun } from '@renderer/store/split-runs'
import { useUnitWords } from '@renderer/store/use-unit-words'
import { computed, shallowReactive } from 'vue'
import { useFirstDraftLock } from './first-draft'

/** The chapters whose text is being changed at their author's word. It is read-only meanwhile, so an undo leads back. */
export const chaptersInChange = shallowReactive(new Set<string>())

/** Why the open text is read-only just now; empty while it is not. What is typed would be written over. */
export function useTextLock() {
  const store = useAppStore()
  const words = useUnitWords()
  const isDrafting = useFirstDraftLock()

  return computed(() => {
    if (isDrafting.value) return `AI 正在生成${words.value.unit}，正文暂为只读`
    const beside = store.selectedChapterParallelDocument
    if (beside) {
      const isRewritten = !!findActiveScriptSplitRun(({ documentId }) => documentId === beside.id)
      return isRewritten ? '正在生成拆分稿，暂为只读' : ''
    }
    if (chaptersInChange.has(store.selectedChapterId)) return '正在写入修改，正文暂为只读'
    const isConverted = isBecomingDirectorScript(store.selectedProjectId, store.selectedChapterId)
    return isConverted ? '正在转化为导演剧本，正文暂为只读' : ''
  })
}
