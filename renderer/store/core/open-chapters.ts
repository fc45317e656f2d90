// Which chapter of each work was open last: what one window shows is no part of the work.
import { asRecord, parseJson, scalarText } from '@shared/values'
import { keepRecord } from '../kept-list'

const STORAGE_KEY = 'vane-open-chapters'

const readAll = () => asRecord(parseJson(localStorage.getItem(STORAGE_KEY)))

export const lastOpenChapter = (projectId: string): string => scalarText(readAll()[projectId])

export function rememberOpenChapter(projectId: string, chapterId: string): void {
  if (lastOpenChapter(projectId) !== chapterId) keepRecord(STORAGE_KEY, { ...readAll(), [projectId]: chapterId })
}
