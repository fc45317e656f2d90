import type { ChapterParallelDocument } from '@shared/chapters/types'
import type { ProjectRecord } from '@shared/projects/types'
import type { SkillDefinition } from '@shared/skills/types'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import type { StoryboardOptions } from '@shared/storyboard/types'

export type SplitSkill = Pick<SkillDefinition, 'id' | 'name' | 'version' | 'scope'>

/** What an author chooses for an automatic storyboard, by the names of the configuration dialog. */
export interface StoryboardRunChoices {
  storyboardStyle?: StoryboardOptions['style']
  storyboardDuration?: StoryboardOptions['duration']
  storyboardSegmentCount?: StoryboardOptions['segmentCount']
  storyboardSourceMode?: StoryboardOptions['sourceMode']
  screenplayDialogueMode?: StoryboardOptions['dialogueMode']
  storyboardContentReviewEnabled?: boolean
  storyboardWildCameraEnabled?: boolean
  storyboardWildCameraLevel?: StoryboardOptions['wildCameraLevel']
  storyboardEmotionImpactLevel?: StoryboardOptions['emotionImpactLevel']
  storyboardAspectRatio?: StoryboardOptions['aspectRatio']
  storyboardProductionMedium?: StoryboardOptions['productionMedium']
  storyboardAudioPolicy?: StoryboardOptions['audioPolicy']
  storyboardShotPacing?: StoryboardOptions['shotPacing']
  storyboardWuxiEnabled?: boolean
  storyboardFocusedRoutingEnabled?: boolean
  storyboardCreative?: StoryboardOptions['creative']
}

export interface ScriptSplitRunOptions extends StoryboardRunChoices {
  /** By default the open one. */
  project?: ProjectRecord
  batchId?: string
  /** Ends the run also while it is still being prepared and has no task that could be canceled. */
  signal?: AbortSignal
  /** No messages. Failures still reach `onError`. */
  quiet?: boolean
  onError?: (error: unknown) => void
  /** The preparation is over; from here on the run shows in the dock. */
  onStart?: () => void
  userPrompt?: string
  /** Wins over the single choices. */
  storyboardOptions?: StoryboardOptions
  storyboardAutoSoftCheckEnabled?: boolean
  /** Checks this storyboard again instead of making one. */
  softCheckDocument?: ChapterParallelDocument
  /** With `softCheckDocument`: makes this video segment anew. */
  repairSegmentVideo?: number
  /** Its duration holds when no other is given. */
  automaticStoryboardDocument?: ChapterParallelDocument
  resumeFineStoryboardDocument?: ChapterParallelDocument
  /** The words with which the author asked the assistant for the continuation. */
  userContinuationPrompt?: string
  /** Split instead of the episode's own text. */
  sourceTextOverride?: string
}

/** Throws a message for the user at the first choice that is not allowed. */
export function storyboardOptionsOfChoices(choices: StoryboardRunChoices): StoryboardOptions {
  // A choice and its context key differ only in the prefix.
  const contextKey = (name: string) => `scriptSplit${name.charAt(0).toUpperCase()}${name.slice(1)}`
  return normalizeStoryboardOptions(
    Object.fromEntries(Object.entries(choices).map(([name, value]) => [contextKey(name), value])),
  )
}
