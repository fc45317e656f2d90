// Checks and repairs a saved storyboard in the background, while the author reads and writes on.
import type { ProjectContext } from '@shared/ai/tasks/common'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import type { SkillDefinition } from '@shared/skills/types'
import type { ScriptSplitSourceContext } from '@shared/storyboard/split-context'
import type { StoryboardSoftCheckIssue } from '@shared/storyboard/types'
import type { MessageApi } from 'naive-ui'

export interface StoryboardCheckStart {
  document: ChapterParallelDocument
  projectId: string
  /** The episode's text that the storyboard was made from. */
  source: string
  /** `hashNormalizedEditorContent` of the episode, taken when that text was read. */
  formalSourceHash: string
  /** As for a split with the document's options. The author's instruction for a repair is its `scriptSplitUserPrompt`. */
  context: ScriptSplitSourceContext & ProjectContext
  /** The model line to ask. */
  modelKey: string
  skill: Pick<SkillDefinition, 'id'>
  /** Repair this one issue of the report instead of a full check. */
  issue?: StoryboardSoftCheckIssue
  /** Make this video segment anew instead of a full check. */
  segmentVideo?: number
  /** Without it the run says nothing. */
  message?: Pick<MessageApi, 'success' | 'warning'>
}

export function startBackgroundStoryboardCheck({ message }: StoryboardCheckStart): void {
  message?.warning('后台软校验启动失败。')
}
