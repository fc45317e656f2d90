import { platformApi } from '@renderer/platform/api'
import type { AppStore } from '@renderer/store'
import { isSameStory } from '@shared/chapters/heading'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'

export interface ChapterAddress {
  projectId: string
  chapterId: string
}

export const titleOfChapter = (store: AppStore, { projectId, chapterId }: ChapterAddress): string =>
  store.projectWorkspaces[projectId]?.chapters.find(({ id }) => id === chapterId)?.title ?? ''

/** The body as it is on disk. */
export async function readStoredBody(address: ChapterAddress): Promise<string | undefined> {
  const stored = await platformApi.readChapterFromDb(address)
  return stored.success ? stored.result.content : undefined
}

/** The chapter no longer says what the AI was given. */
export class OvertakenTextError extends Error {
  /** `told` says during what, and what was not written. */
  constructor(told: string) {
    super(`${told}，正文保持现状。AI 写的在“AI 调用记录”里。`)
  }
}

/**
 * To be asked last before an AI's text takes the place of the plain text that it was `given`. What the author, another
 * window or the team has written since then stays. False when the chapter is gone.
 */
export async function isStillToReplace(
  store: AppStore,
  { projectId, chapterId }: ChapterAddress,
  { given, told }: { given: string; told: string },
): Promise<boolean> {
  store.flushEditorContent()
  const chapter = await store.readChapterWithBody(chapterId, projectId)
  if (!chapter) return false
  if (!isSameStory(getPlainTextFromEditorContent(chapter.content), given)) throw new OvertakenTextError(told)
  return true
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
