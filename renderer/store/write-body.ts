import { platformApi } from '@renderer/platform/api'
import type { AppStore } from '@renderer/store'
import { delay } from '@shared/async/waits'
import type { ChapterAddress } from '@shared/chapters/chapter-key'
import { carryHeading, isSameStory } from '@shared/chapters/heading'
import { getChapterCharacterCount, getPlainTextFromEditorContent } from '@shared/text/plain-text'

export const titleOfChapter = (store: AppStore, { projectId, chapterId }: ChapterAddress): string =>
  store.projectWorkspaces[projectId]?.chapters.find(({ id }) => id === chapterId)?.title ?? ''

/** The chapter no longer says what the AI was given. */
export class OvertakenTextError extends Error {
  /** `told` says during what, and what was not written. */
  constructor(told: string) {
    super(`${told}，正文保持现状。AI 写的在“AI 调用记录”里。`)
  }
}

interface Replacement {
  html: string
  /** The plain text that the AI was given. Without it, the text is replaced as it stands by now: the author wants it so. */
  given?: string
  /** The chapter's title at that time, with which the new text may begin. */
  titleAsked: string
  words: {
    overtaken: string
    gone: string
    /** Before the store's reason. */
    unsaved: string
    lost: string
  }
  /** When to look once more, where the editor may still report the old text. */
  looksAgainAfterMs?: readonly number[]
}

/**
 * Puts a text that was paid for in the place of a chapter's. What is replaced stays in the version history; what the author,
 * another window or the team has written since the order stays where it is. The text is written when the database gives it
 * back.
 */
export async function replaceBody(
  store: AppStore,
  address: ChapterAddress,
  { html, given, titleAsked, words, looksAgainAfterMs = [] }: Replacement,
): Promise<void> {
  const { projectId, chapterId } = address
  const plainText = getPlainTextFromEditorContent

  async function readPresent(): Promise<string> {
    store.flushEditorContent()
    await store.flushChapterMutations()
    const chapter = await store.readChapterWithBody(chapterId, projectId)
    if (!chapter) throw new Error(words.gone)
    return chapter.content
  }

  async function isStored(): Promise<boolean> {
    const stored = await platformApi.readChapterFromDb(address)
    return stored.success && plainText(stored.result.content) === plainText(body)
  }

  async function write(): Promise<boolean> {
    store.updateChapter(chapterId, { content: body }, { projectId })
    await store.flushChapterMutations()
    if (store.persistenceError) throw new Error(words.unsaved + store.persistenceError)
    await store.retireHumanizedText(chapterId, projectId)
    return isStored()
  }

  const held = await readPresent()
  const needsVersion = getChapterCharacterCount(held) > 0
  const saved = await (needsVersion ? store.saveChapterVersion(chapterId, projectId) : store.persistWorkspace())
  if (!isSameStory(plainText(await readPresent()), given ?? plainText(held)))
    throw new OvertakenTextError(words.overtaken)
  if (!saved.success) throw new Error(words.unsaved + saved.error)

  const body = carryHeading(html, titleAsked, titleOfChapter(store, address))
  let isWritten = (await write()) || (await write())
  for (const [at, ms] of looksAgainAfterMs.entries()) {
    if (at > 0) await write()
    await delay(ms)
    await store.flushChapterMutations()
    isWritten = await isStored()
    if (isWritten) break
  }
  if (isWritten) return
  await store.reloadChapterFromDb(chapterId, projectId)
  throw new Error(words.lost)
}
