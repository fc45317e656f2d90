import { platformApi } from '@renderer/platform/api'
import type { AppStore } from '@renderer/store'

export interface ChapterAddress {
  projectId: string
  chapterId: string
}

/** The body as it is on disk. */
export async function readStoredBody(address: ChapterAddress): Promise<string | undefined> {
  const stored = await platformApi.readChapterFromDb(address)
  return stored.success ? stored.result.content : undefined
}

/**
 * Puts a whole new text into a chapter, and answers what is on disk afterwards. Fails with the store's reason when
 * something could not be saved.
 */
export async function writeChapterBody(store: AppStore, { projectId, chapterId }: ChapterAddress, html: string) {
  store.updateChapter(chapterId, { content: html }, { projectId })
  await store.flushChapterMutations()
  if (store.persistenceError) throw new Error(store.persistenceError)
  await store.retireHumanizedText(chapterId, projectId)
  return readStoredBody({ projectId, chapterId })
}
