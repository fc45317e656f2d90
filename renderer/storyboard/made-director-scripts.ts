// Which episodes this machine has turned into director scripts: a batch that was stopped need not pay for them again.
import { type AppStore, useAppStore } from '@renderer/store'
import { createKeptList } from '@renderer/store/kept-list'
import type { ChapterAddress } from '@renderer/store/write-body'
import { chapterKey } from '@shared/chapters/chapter-key'
import { isOfText, sourceMarkOf, storedMark } from '@shared/chapters/source-mark'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asText } from '@shared/values'

const made = createKeptList('plotvane:director-scripts', ({ id, projectId, chapterId, source }) =>
  useAppStore().projects.some((project) => project.id === projectId)
    ? { id: asText(id), projectId: asText(projectId), chapterId: asText(chapterId), source: asText(source) }
    : undefined,
)

/** `converted` is the text that the script has replaced. */
export function rememberDirectorScript({ projectId, chapterId }: ChapterAddress, converted: string): void {
  made.keep({ id: chapterKey(projectId, chapterId), projectId, chapterId, source: sourceMarkOf(converted) })
}

export const forgetDirectorScript = ({ projectId, chapterId }: ChapterAddress): void =>
  made.forget(chapterKey(projectId, chapterId))

/** Without those whose old text has been restored. */
export async function findDirectorScripts(store: AppStore, projectId: string): Promise<Set<string>> {
  const entries = made.list().filter((entry) => entry.projectId === projectId)
  const standing = await Promise.all(
    entries.map(async ({ chapterId, source }) => {
      const chapter = await store.readChapterWithBody(chapterId, projectId).catch(() => undefined)
      return chapter && !isOfText(storedMark(source), getPlainTextFromEditorContent(chapter.content)) ? chapterId : ''
    }),
  )
  return new Set(standing.filter(Boolean))
}
