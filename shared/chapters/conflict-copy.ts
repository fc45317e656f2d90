import { uniqueId } from '@shared/values'
import type { ChapterParallelDocument } from './types'

const MARK = '冲突副本'

/** For a text that lives on beside the one that took its place. */
export const conflictCopyTitle = (title: string) => `${title}（${MARK}）`

export const conflictCopyOf = (document: ChapterParallelDocument): ChapterParallelDocument => ({
  ...document,
  id: uniqueId('parallel'),
  title: conflictCopyTitle(document.title),
})

export const isConflictCopy = ({ title }: { title: string }) => title.includes(`（${MARK}）`)
