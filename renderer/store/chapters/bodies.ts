import { chapterKey } from '@shared/chapters/chapter-key'
import type { ChapterRecord } from '@shared/chapters/types'
import { isDigest } from '@shared/text/digest'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import type { TextChapter } from '@shared/transfer/revision'
import { slicesOf, uniqueTrimmedList } from '@shared/values'
import type { StoreCore } from '../core'
import type { ChapterBodyLoadState } from '../core/body-ledger'

const READS_AT_ONCE = 16

export type ChapterBodies = ReturnType<typeof createChapterBodies>

/** Only a few bodies are in memory. Every other chapter has an empty `content`, whether it has text or not. */
export function createChapterBodies({ state, ledger, workspaces, bodies, persistence, editorFlushes }: StoreCore) {
  const { selectedProjectId } = state

  function getChapterBodyLoadState(chapterId: string, projectId = selectedProjectId.value): ChapterBodyLoadState {
    const key = chapterKey(projectId, chapterId)
    // Read for its own sake: the set of cold chapters is not observed, and changes with the workspaces.
    void state.projectWorkspaces.value
    return ledger.loadStates.get(key) ?? (ledger.cold.has(key) ? 'unloaded' : 'loaded')
  }

  /** The answer to "has it text" and "how long is it", whether the body is in memory or not. */
  function getChapterWordCount(chapterId: string, projectId = selectedProjectId.value): number {
    const chapter = workspaces.findChapter(projectId, chapterId)
    return chapter ? ledger.wordCount(projectId, chapter) : 0
  }

  /** By chapter id. */
  function getChapterWordCounts(projectId = selectedProjectId.value): Map<string, number> {
    const { chapters } = workspaces.getProjectWorkspace(projectId)
    return new Map(chapters.map((chapter) => [chapter.id, ledger.wordCount(projectId, chapter)]))
  }

  /** Never rejects; afterwards the load state is "loaded" or "error". */
  function ensureChapterBodyLoaded(chapterId: string, projectId = selectedProjectId.value): Promise<void> {
    return bodies.ensureLoaded(projectId, chapterId)
  }

  /** A copy of the chapter with its real body, or nothing when there is no such chapter. Rejects on a failed read. */
  async function readChapterWithBody(chapterId: string, projectId = selectedProjectId.value) {
    const key = chapterKey(projectId, chapterId)
    const release = bodies.hold(key)
    try {
      for (;;) {
        await bodies.ensureLoaded(projectId, chapterId)
        const chapter = workspaces.findChapter(projectId, chapterId)
        if (!chapter || !ledger.cold.has(key)) return chapter && { ...chapter }
        if (ledger.loadStates.get(key) === 'error') throw new Error(`“${chapter.title || chapterId}”正文读取失败`)
      }
    } finally {
      release()
    }
  }

  /** The body alone, for reading through a whole book: it stays out of the store. Nothing when the read fails. */
  async function peekChapterBody(chapter: ChapterRecord, projectId = selectedProjectId.value) {
    if (!ledger.cold.has(chapterKey(projectId, chapter.id))) return chapter.content
    return (await bodies.readStoredChapter(projectId, chapter.id))?.content
  }

  /** The plain texts of a book. A chapter that can't be read is known by its title alone. */
  async function readBookTexts(projectId = selectedProjectId.value): Promise<TextChapter[]> {
    async function readText(chapter: ChapterRecord): Promise<TextChapter> {
      const content = getPlainTextFromEditorContent(await peekChapterBody(chapter, projectId))
      return { id: chapter.id, title: chapter.title, content }
    }
    editorFlushes.call()
    const texts: TextChapter[] = []
    for (const slice of slicesOf(workspaces.getProjectWorkspace(projectId).chapters, READS_AT_ONCE))
      texts.push(...(await Promise.all(slice.map(readText))))
    return texts
  }

  /** The whole de-AI text, of which the chapter in memory may have the digest only. Rejects on a failed read. */
  async function readHumanizedText(chapterId: string, projectId = selectedProjectId.value): Promise<string> {
    const { title = '', humanizedContent = '' } = workspaces.findChapter(projectId, chapterId) ?? {}
    if (!isDigest(humanizedContent)) return humanizedContent
    const stored = await bodies.readStoredChapter(projectId, chapterId)
    if (stored?.humanizedContent === undefined) throw new Error(`“${title || chapterId}”的去 AI 版本读取失败`)
    return stored.humanizedContent
  }

  /** Reads one after the other. Use the copies: in the store, later reads push the earlier bodies out. */
  async function ensureChapterBodiesLoaded(chapterIds: readonly string[], projectId = selectedProjectId.value) {
    const copies: ChapterRecord[] = []
    for (const chapterId of uniqueTrimmedList(chapterIds)) {
      const copy = await readChapterWithBody(chapterId, projectId)
      if (copy) copies.push(copy)
    }
    return copies
  }

  /** Takes over what the host wrote into a chapter. Text that is unsaved or typed meanwhile is never replaced. */
  async function reloadChapterFromDb(chapterId: string, projectId = selectedProjectId.value): Promise<void> {
    editorFlushes.call()
    await persistence.flushChapterMutations()
    if (persistence.hasPendingChapterMutation(projectId, chapterId) || persistence.isSnapshotOutstanding()) return
    const held = workspaces.findChapter(projectId, chapterId)
    // Were the window to end now, the host would take the old text for the author's and write it back.
    if (held) bodies.outdate(projectId, held)
    await bodies.ensureLoaded(projectId, chapterId)
  }

  return {
    getChapterBodyLoadState,
    getChapterWordCount,
    getChapterWordCounts,
    ensureChapterBodyLoaded,
    readChapterWithBody,
    peekChapterBody,
    readBookTexts,
    readHumanizedText,
    ensureChapterBodiesLoaded,
    reloadChapterFromDb,
  }
}
