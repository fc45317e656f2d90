// What a review may quote as evidence. Closed lists keep a model to words that really stand there.
import { parseStoryboardCheckShots } from './check-shots'
import { STORYBOARD_CHECK_LIMIT } from './soft-check-report'

export interface StoryboardShotQuotes {
  /** Segment and shot number, such as 03-07. */
  shotId: string
  quotes: string[]
}

const SHOT_QUOTE_LENGTH = 24
const MIN_QUOTE_LENGTH = 4
const MAX_SOURCE_QUOTE_LENGTH = 1500

const distinct = (texts: readonly string[], max: number) => [
  ...new Set(texts.filter(({ length }) => length >= MIN_QUOTE_LENGTH && length <= max)),
]

/** The opening words of each shot's picture and sound; nothing for a storyboard over capacity. */
export function storyboardShotQuotes(storyboard: string): StoryboardShotQuotes[] {
  if (storyboard.length > STORYBOARD_CHECK_LIMIT) return []
  return parseStoryboardCheckShots(storyboard).map(({ id, picture, sound }) => ({
    shotId: id,
    quotes: distinct(
      [picture, sound].map((text) => text.slice(0, SHOT_QUOTE_LENGTH)),
      SHOT_QUOTE_LENGTH,
    ),
  }))
}

/** The clauses of the source, each with the mark that ends it. */
export function storyboardSourceQuotes(source: string): string[] {
  const clauses = source.match(/[^\r\n，。；！？]+[，。；！？]?/g) ?? []
  return distinct(
    clauses.map((clause) => clause.trim()),
    MAX_SOURCE_QUOTE_LENGTH,
  )
}
