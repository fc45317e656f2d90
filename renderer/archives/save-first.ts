import type { AppStore } from '@renderer/store'

/** The host works on what is stored. Rejects with a sentence that begins with `failure`. */
export async function saveFirst(store: AppStore, failure: string): Promise<void> {
  store.flushEditorContent()
  await store.flushChapterMutations()
  const { success, error } = await store.persistWorkspace()
  if (!success) throw new Error(`${failure}：${error || '请检查本地存储后重试'}`)
}
