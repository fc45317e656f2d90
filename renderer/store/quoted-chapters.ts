import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { groupBy } from '@shared/values'
import type { AppStore } from '.'

interface Titled {
  id: string
  title: string
}

/** Many books begin every volume with a 第一章. The text of such a chapter comes along when the title is quoted. */
export async function withQuotedTexts(
  store: AppStore,
  projectId: string,
  chapters: readonly Titled[],
  quotes: readonly { chapterTitle: string }[],
) {
  const quoted = new Set(quotes.map(({ chapterTitle }) => chapterTitle.trim()))
  const held = new Map(store.getProjectWorkspace(projectId).chapters.map((chapter) => [chapter.id, chapter]))
  const texts = new Map<string, string>()
  for (const [title, namesakes] of groupBy(chapters, (chapter) => chapter.title.trim())) {
    if (namesakes.length === 1 || !quoted.has(title)) continue
    for (const { id } of namesakes) {
      const chapter = held.get(id)
      const body = chapter && (await store.peekChapterBody(chapter, projectId))
      texts.set(id, getPlainTextFromEditorContent(body))
    }
  }
  return chapters.map(({ id, title }) => ({ id, title, text: texts.get(id) }))
}
