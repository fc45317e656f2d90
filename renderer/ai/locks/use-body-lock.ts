import { useAppStore } from '@renderer/store'
import { isBecomingDirectorScript } from '@renderer/store/director-script-runs'
import { useMessage } from 'naive-ui'
import { computed } from 'vue'
import { useDraftLock } from './use-draft-lock'

/** The lock of the open chapter's own text, which a first draft or a director script is about to replace. */
export function useBodyLock() {
  const store = useAppStore()
  const message = useMessage()
  const draft = useDraftLock()
  const isConverted = computed(() => isBecomingDirectorScript(store.selectedProjectId, store.selectedChapterId))

  /** True, with a warning that names the action, while the lock holds. */
  function refuses(action: string): boolean {
    if (draft.refuses(action)) return true
    if (isConverted.value) message.warning(`正在转化为导演剧本，${action}已临时锁定`)
    return isConverted.value
  }

  return { locked: computed(() => draft.locked.value || isConverted.value), refuses }
}
