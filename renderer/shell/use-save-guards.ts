import { describeAwaited } from '@renderer/ai/awaited'
import { describeOpenBatches } from '@renderer/ai/open-batches'
import { describeUnsaved, EMPTIED_CHAPTER_NOTE } from '@renderer/design/unsaved'
import { longTextJobs } from '@renderer/long-text-decomposition/client'
import { describeActiveJobs } from '@renderer/long-text-decomposition/jobs'
import { hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { onScopeDispose } from 'vue'

/** The moments at which the author expects everything to be saved: Ctrl+S, a reload, the window closing. */
export function useSaveGuards(): void {
  const store = useAppStore()
  const message = useMessage()

  async function handleGlobalKeydown(event: KeyboardEvent) {
    // Caps Lock is how many input methods switch to Latin letters.
    if (event.key.toLowerCase() !== 's' || event.shiftKey || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    if (event.repeat) return
    store.flushEditorContent()
    await store.persistWorkspace()
    if (store.persistenceError) message.error(store.persistenceError)
    // What is typed into a dialog is saved by its own button, and must not be called saved.
    else if (!document.querySelector('.n-modal-mask')) reportSaved()
  }

  function reportSaved() {
    if (store.currentView !== 'chapter-studio') message.success('已保存')
    else if (store.removedBody() !== undefined) message.warning(EMPTIED_CHAPTER_NOTE)
    else message.success('当前章节已保存')
  }

  const describeLoss = () =>
    [
      describeUnsaved(),
      describeAwaited(),
      describeOpenBatches(store),
      describeActiveJobs(longTextJobs.value.values()),
    ].join('') || undefined

  // Nothing can be awaited here. The desktop's window waits through `handleFlushRequest` instead, a browser asks.
  function handleBeforeUnload(event: BeforeUnloadEvent) {
    store.flushEditorContent()
    void store.flushChapterMutations()
    store.flushWorkspaceSync()
    void store.persistWorkspace()
    if (hasDesktopBridge()) return
    // The last save may not get out of a page that ends.
    if (store.hasUnsavedWork) store.putUnsavedAside()
    if (store.hasUnsavedWork || describeLoss()) event.preventDefault()
  }

  async function handleFlushRequest({ requestId }: { requestId: string }) {
    const { success, error } = await store
      .flushBeforeClose()
      .catch((cause: unknown) => ({ success: false, error: errorMessage(cause) }))
    await platformApi.confirmFlush({ requestId, error: success ? describeLoss() : error || '保存失败' })
  }

  const listening = new AbortController()
  window.addEventListener('keydown', handleGlobalKeydown, listening)
  window.addEventListener('beforeunload', handleBeforeUnload, listening)
  onScopeDispose(() => listening.abort())
  onScopeDispose(platformApi.onFlushRequest(handleFlushRequest))
  onScopeDispose(store.onNotice((text) => message.warning(text, { duration: 6000 })))
}
