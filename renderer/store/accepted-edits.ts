// The chapters into which accepted edits are being written. Their text is read-only meanwhile.
import { chapterKey } from '@shared/chapters/chapter-key'
import { shallowReactive } from 'vue'

const chapters = shallowReactive(new Set<string>())

export const isTakingEdits = (projectId: string, chapterId: string) => chapters.has(chapterKey(projectId, chapterId))

export async function whileReadOnly(projectId: string, chapterId: string, work: () => Promise<void>): Promise<void> {
  const key = chapterKey(projectId, chapterId)
  chapters.add(key)
  try {
    await work()
  } finally {
    chapters.delete(key)
  }
}
