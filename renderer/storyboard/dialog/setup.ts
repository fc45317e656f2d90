// The choices of the dialog for an automatic storyboard, and with which of them it opens.
import type { ChapterParallelDocument } from '@shared/chapters/types'
import type { ProjectRecord } from '@shared/projects/types'
import { normalizeStoryboardCreativeConfig } from '@shared/storyboard/creative-config'
import { resolveEffectiveWildCameraLevel } from '@shared/storyboard/options'
import { resolveAutomaticStoryboardDuration } from '@shared/storyboard/source-context'
import type { StoryboardCreativeConfig, StoryboardOptions } from '@shared/storyboard/types'

type ChosenOptions = Omit<StoryboardOptions, 'sourceMode' | 'dialogueMode' | 'wildCameraEnabled' | 'creative'>

/** What has a control of its own, except for the creative configuration. */
export interface StoryboardSetup extends Required<ChosenOptions> {
  autoSoftCheckEnabled: boolean
  autoMatchGenreModules: boolean
}

export type StoryboardSwitch = {
  [Field in keyof StoryboardSetup]: StoryboardSetup[Field] extends boolean ? Field : never
}[keyof StoryboardSetup]

export const DEFAULT_SETUP: StoryboardSetup = {
  duration: '30',
  // An episode lasts one to two minutes.
  segmentCount: 4,
  style: 'native',
  wildCameraLevel: 'off',
  emotionImpactLevel: 'off',
  aspectRatio: 'auto',
  productionMedium: 'auto',
  audioPolicy: 'no-bgm',
  shotPacing: 'classic',
  wuxiEnabled: false,
  contentReviewEnabled: false,
  focusedRoutingEnabled: false,
  autoSoftCheckEnabled: true,
  autoMatchGenreModules: true,
}

type EarlierChoices = Partial<StoryboardSetup> & Pick<StoryboardOptions, 'wildCameraEnabled'>

/** A document opens with the options that it was made with; without one, the preferences hold. */
export function initialSetup(preferences: EarlierChoices, document?: ChapterParallelDocument): StoryboardSetup {
  const earlier: EarlierChoices = document
    ? { duration: resolveAutomaticStoryboardDuration(document), ...document.storyboardOptions }
    : preferences
  const known = Object.entries(earlier).filter(([field, value]) => field in DEFAULT_SETUP && value !== undefined)
  return {
    ...DEFAULT_SETUP,
    ...Object.fromEntries(known),
    wildCameraLevel: resolveEffectiveWildCameraLevel(earlier),
  }
}

export function initialCreativeConfiguration(
  project: Pick<ProjectRecord, 'storyboardCreative'> | undefined,
  draft: StoryboardCreativeConfig | undefined,
  document?: ChapterParallelDocument,
): StoryboardCreativeConfig {
  const saved = document ? undefined : draft
  const own = document?.storyboardOptions
  return normalizeStoryboardCreativeConfig(own ? own.creative : (saved ?? project?.storyboardCreative))
}
