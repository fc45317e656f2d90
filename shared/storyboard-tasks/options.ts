import { normalizeStoryboardOptions } from '../storyboard/options'
import type { StoryboardOptions } from '../storyboard/types'

/** What the episode's text is, and what may become of its lines. */
const SOURCE_MODES = {
  'screenplay-adapted': { scriptSplitStoryboardSourceMode: 'screenplay', scriptSplitScreenplayDialogueMode: 'adapted' },
  'screenplay-verbatim': {
    scriptSplitStoryboardSourceMode: 'screenplay',
    scriptSplitScreenplayDialogueMode: 'verbatim',
  },
  novel: { scriptSplitStoryboardSourceMode: 'novel' },
}

export type StoryboardSource = keyof typeof SOURCE_MODES

export const STORYBOARD_SOURCES = Object.keys(SOURCE_MODES) as [StoryboardSource, ...StoryboardSource[]]

export interface StoryboardTaskOptions {
  /** In seconds, of one segment. */
  duration: number
  segments: number
  source: StoryboardSource
  performance: StoryboardOptions['style']
  aspect: NonNullable<StoryboardOptions['aspectRatio']>
}

/**
 * As a split takes them, with what the author has settled for the whole project. Throws a message for the user at a value
 * that is not allowed.
 */
export function splitOptionsOf(
  options: StoryboardTaskOptions,
  creative?: StoryboardOptions['creative'],
): StoryboardOptions {
  const { duration, segments, source, performance, aspect } = options
  return normalizeStoryboardOptions({
    ...SOURCE_MODES[source],
    scriptSplitStoryboardStyle: performance,
    scriptSplitStoryboardDuration: String(duration),
    scriptSplitStoryboardSegmentCount: segments,
    scriptSplitStoryboardAspectRatio: aspect,
    scriptSplitStoryboardCreative: creative,
  })
}
