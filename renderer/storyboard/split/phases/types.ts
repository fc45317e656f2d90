import type { ChapterParallelDocument } from '@shared/chapters/types'
import type { SplitSkill } from '@shared/storyboard/split-target'
import type { StoryboardOptions } from '@shared/storyboard/types'
import type { MessageApi } from 'naive-ui'
import type { SplitAnswer, SplitDocuments } from '../documents'
import type { SplitPhase } from '../requests'

export type SplitMessages = Pick<MessageApi, 'info' | 'success' | 'warning' | 'error'>

/** What the phases of a run work with. */
export interface SplitPhases {
  skill: SplitSkill
  /** The line that the author chose. Later phases go on with the model that answered. */
  modelKey: string
  /** The episode's plain text. */
  sourceText: string
  /** Of an automatic storyboard. */
  options?: StoryboardOptions
  autoSoftCheck: boolean
  isRemade: boolean
  /** Puts the segments back of which the script is as it was. `kept` are their numbers. */
  keepStanding(storyboard: string): Promise<{ storyboard: string; kept: number[] }>
  resumed?: ChapterParallelDocument
  documents: SplitDocuments
  /** Silent when absent. */
  message?: SplitMessages
  ask(phase: SplitPhase): Promise<SplitAnswer>
  /** In the dock. */
  describe(text: string): void
}

export const doneWord = ({ isRemade }: Pick<SplitPhases, 'isRemade'>) => (isRemade ? '已更新' : '已生成')
