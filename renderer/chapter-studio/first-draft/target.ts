import { unitWordsOf } from '@shared/text/unit-words'

/** Fixed when a run starts: the author may open another chapter or project while it goes on. */
export interface DraftTarget {
  projectId: string
  chapterId: string
  isShortDrama: boolean
}

export function unitLabel({ isShortDrama }: DraftTarget): string {
  return unitWordsOf(isShortDrama ? 'short-drama' : 'novel').unit
}

export function missingTargetError(target: DraftTarget): Error {
  return new Error(`目标${unitLabel(target)}已不存在，生成结果未写入。`)
}
