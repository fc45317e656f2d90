import type { StoryboardEmotionBatch } from '@shared/storyboard/emotions/analysis'
import type { ScriptSplitContext } from '@shared/storyboard/split-context'
import type { TextResult } from '../writing-results'
import type { ProjectContext, Task } from './common'

export interface DirectorScriptContext extends ProjectContext {
  chapterTitle?: string
  chapterOutline?: string
  /** The episode's screenplay as plain text. */
  chapterContentSnapshot?: string
  /** Empty for the first episode. */
  previousEpisodeEnding?: string
  /** Whom the episode shows. */
  characters?: readonly object[]
}

export interface ScriptSplitTaskContext extends ProjectContext, ScriptSplitContext {
  chapterTitle?: string
  /** The episode as plain text: all dialogue and every quote is held against it. */
  chapterContentSnapshot?: string
}

interface StoryboardEmotionContext extends ProjectContext {
  /** The model reads them as they are. An analysis names its unit by `unitId`. */
  units?: readonly object[]
}

export interface StoryboardTasks {
  /** A continuation answers the new part alone, and a soft check its JSON. */
  'short-drama-script-split': Task<ScriptSplitTaskContext, TextResult>
  'short-drama-director-script': Task<DirectorScriptContext, TextResult>
  /** Ids of project, episode and document and both hashes are "pending": the page fills them in before it saves. */
  'short-drama-storyboard-emotion': Task<StoryboardEmotionContext, StoryboardEmotionBatch>
}
