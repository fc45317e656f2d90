import { getChapterCharacterCount } from '@shared/text/plain-text'

/** The stored body of a chapter; nothing when there is no such chapter. Asked only for bodies that arrive empty. */
type StoredBodyReader = (projectId: string, chapterId: string) => string | undefined

export function assertChapterContentDoesNotBecomeEmpty(
  storedBody: StoredBodyReader,
  projectId: string,
  chapterId: string,
  incomingContent: unknown,
): void {
  if (getChapterCharacterCount(incomingContent) > 0) return
  if (getChapterCharacterCount(storedBody(projectId, chapterId)) > 0) {
    throw new Error(`拒绝清空已有剧本正文：${chapterId}`)
  }
}
