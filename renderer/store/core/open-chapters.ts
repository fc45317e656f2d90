// Which chapter of each work was open last. It lies in page storage: what one window shows is no part of the work.
import { asRecord, errorMessage, parseJson, scalarText } from '@shared/values'

const STORAGE_KEY = 'vane-open-chapters'

const readAll = () => asRecord(parseJson(localStorage.getItem(STORAGE_KEY)))

export const lastOpenChapter = (projectId: string): string => scalarText(readAll()[projectId])

export function rememberOpenChapter(projectId: string, chapterId: string): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify({ ...readAll(), [projectId]: chapterId }))
  } catch (error) {
    console.warn(`[${STORAGE_KEY}] not kept:`, errorMessage(error))
  }
}
