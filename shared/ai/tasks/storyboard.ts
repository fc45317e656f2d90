import type { StoryboardEmotionBatch } from '@shared/storyboard/emotions/analysis'
import type { TextResult } from '../writing-results'
import type { ProjectContext, Task } from './common'

export interface DirectorScriptContext extends ProjectContext {
  chapterTitle?: string
  chapterOutline?: string
  /** The episode's screenplay as plain text. */
  chapterContentSnapshot?: string
  /** Empty for the first episode. */
  previousEpisodeEnding?: string
}

export interface StoryboardEmotionContext extends ProjectContext {
  /** The model reads them as they are. An analysis names its unit by `unitId`. */
  units?: readonly object[]
}

export interface StoryboardTasks {
  'short-drama-director-script': Task<DirectorScriptContext, TextResult>
  /** Ids of project, episode and document and both hashes are "pending": the page fills them in before it saves. */
  'short-drama-storyboard-emotion': Task<StoryboardEmotionContext, StoryboardEmotionBatch>
}
