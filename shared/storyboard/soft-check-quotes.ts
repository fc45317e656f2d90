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

const listedWords = (text: string) => text.slice(0, SHOT_QUOTE_LENGTH)

const distinct = (texts: readonly string[], max: number) => [
  ...new Set(texts.filter(({ length }) => length >= MIN_QUOTE_LENGTH && length <= max)),
]

/** The opening words of each shot's picture and sound; nothing for a storyboard over capacity. */
export function storyboardShotQuotes(storyboard: string): StoryboardShotQuotes[] {
  if (storyboard.length > STORYBOARD_CHECK_LIMIT) return []
  return parseStoryboardCheckShots(storyboard).map(({ id, picture, sound }) => ({
    shotId: id,
    quotes: distinct([picture, sound].map(listedWords), SHOT_QUOTE_LENGTH),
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

/**
 * Finds the listed words for a quote that was taken freely. One that does not stand in the text stays as it is, and one
 * too short to prove anything is none.
 */
export function createQuoteFinder(source: string, storyboard: string) {
  const shots = storyboard.length > STORYBOARD_CHECK_LIMIT ? [] : parseStoryboardCheckShots(storyboard)
  const clauses = storyboardSourceQuotes(source)
  return {
    inShots(quote: string, shotIds: readonly unknown[]): string {
      const words = quote.trim()
      if (words.length < MIN_QUOTE_LENGTH) return ''
      const shot = shots.find(({ id, row }) => shotIds.includes(id) && row.includes(words))
      const texts = [shot?.picture ?? '', shot?.sound ?? ''].filter(({ length }) => length >= MIN_QUOTE_LENGTH)
      return listedWords(texts.find((text) => text.includes(words)) ?? texts[0] ?? '') || quote
    },
    inSource(quote: string): string {
      const words = quote.trim()
      if (words.length < MIN_QUOTE_LENGTH) return ''
      if (clauses.includes(words) || !source.includes(words)) return words
      return clauses.find((clause) => clause.includes(words) || words.includes(clause)) ?? words
    },
  }
}
