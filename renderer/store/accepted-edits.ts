// The chapters into which a change is being written at their author's word: an accepted edit, or an earlier version. Their
// text is read-only meanwhile.
import { chapterKey } from '@shared/chapters/chapter-key'
import { shallowReactive } from 'vue'

const chapters = shallowReactive(new Set<string>())

export const isTakingEdits = (projectId: string, chapterId: string) => chapters.has(chapterKey(projectId, chapterId))

export async function whileReadOnly<T>(projectId: string, chapterId: string, work: () => Promise<T>): Promise<T> {
  const key = chapterKey(projectId, chapterId)
  chapters.add(key)
  try {
    return await work()
  } finally {
    chapters.delete(key)
  }
}
