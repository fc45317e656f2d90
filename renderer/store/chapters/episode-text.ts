// Episodes as the AI reads them: frozen, with the author's last words.
import type { AppStore } from '@renderer/store'
import type { ScopeChapter } from '@shared/ai/tasks/review'
import { bookOf } from '@shared/chapters/book'
import type { ChapterAddress } from '@shared/chapters/chapter-key'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import type { ChapterRecord } from '@shared/chapters/types'
import type { FrozenEpisode } from '@shared/review/resume'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'

export const EPISODE_GONE = '当前分集已经不存在'

export const chaptersOf = (store: AppStore, projectId: string) => store.projectWorkspaces[projectId]?.chapters ?? []

export const findEpisode = (store: AppStore, { projectId, chapterId }: ChapterAddress) =>
  chaptersOf(store, projectId).find(({ id }) => id === chapterId)

export const toScopeChapter = ({ chapterId, title, summary, sourceText }: FrozenEpisode): ScopeChapter => ({
  chapterId,
  title,
  summary,
  content: sourceText,
})

/** Fails when the author's last words cannot be saved: results would speak of a text that is not on disk. */
async function saveTypedText(store: AppStore): Promise<void> {
  store.flushEditorContent()
  await store.flushChapterMutations()
  if (store.persistenceError) throw new Error(`正文保存失败：${store.persistenceError}`)
}

/** Its outline tells it, where the episode has no summary of its own. */
export function plotOfEpisode(store: AppStore, projectId: string, chapter: ChapterRecord): string {
  const { outlineItems = [], chapters = [] } = store.projectWorkspaces[projectId] ?? {}
  return bookOf({ outlineItems, chapters }).plotOf(chapter)
}

/** Its text may be empty. The body stays out of the store, so that reading a book does not push the open one out. */
async function freezeEpisode(store: AppStore, projectId: string, chapter: ChapterRecord): Promise<FrozenEpisode> {
  const body = await store.peekChapterBody(chapter, projectId)
  if (body === undefined) throw new Error(`“${chapter.title}”正文读取失败`)
  return {
    chapterId: chapter.id,
    title: chapter.title,
    summary: plotOfEpisode(store, projectId, chapter),
    // Models write a hard space as a plain one, and every quotation must stand in the text to the letter.
    sourceText: getPlainTextFromEditorContent(body).replaceAll('\u00a0', ' '),
    sourceContentHash: sourceMarkOf(getPlainTextFromEditorContent(body)),
  }
}

/** With the author's last words. */
export async function readEpisode(store: AppStore, episode: ChapterAddress): Promise<FrozenEpisode> {
  await saveTypedText(store)
  const chapter = findEpisode(store, episode)
  if (!chapter) throw new Error(EPISODE_GONE)
  return freezeEpisode(store, episode.projectId, chapter)
}

/** Those of the episodes that exist and have text, in the order of the book. */
export async function freezeEpisodes(store: AppStore, projectId: string, chapterIds: readonly string[]) {
  await saveTypedText(store)
  const wanted = new Set(chapterIds)
  const frozen: FrozenEpisode[] = []
  for (const chapter of chaptersOf(store, projectId)) {
    if (wanted.has(chapter.id)) frozen.push(await freezeEpisode(store, projectId, chapter))
  }
  return frozen.filter(({ sourceText }) => sourceText)
}
