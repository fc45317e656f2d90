// What a review may quote as evidence. Closed lists keep a model to words that really stand there.
import { findFlexibleTextRange } from '@shared/text/flexible-range'
import { scalarText } from '@shared/values'
import { parseStoryboardCheckShots, storyboardShotId } from './check-shots'
import { STORYBOARD_CHECK_LIMIT } from './soft-check-report'

interface StoryboardShotQuotes {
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

const OWN_MARKS = /^[“”"「『‘']+|[“”"」』’']+$/g
const LEFT_OUT = /…+|\.{3,}|。{3,}/

/** The words of `text` that a model means: it copies them with other marks, and puts dots for what it leaves out. */
function quotedIn(text: string, quote: string): string | undefined {
  const words = quote.trim()
  const parts = words.split(LEFT_OUT).filter((part) => part.trim())
  const found = [[words], [words.replace(OWN_MARKS, '')], parts]
    .map((pieces) => pieces.map((piece) => findFlexibleTextRange(text, piece)))
    .find((ranges) => ranges.length > 0 && !ranges.includes(undefined))
  const longest = found?.flatMap((range) => (range ? text.slice(range.start, range.end) : []))
  return longest?.sort((one, other) => other.length - one.length)[0]
}

/** 3-3, 视频03镜头03 and 03-03 are one shot. */
export function readShotId(written: unknown): string {
  const [, video, shot] = /^\D*(\d+)\D+(\d+)\D*$/.exec(scalarText(written)) ?? []
  return video && shot ? storyboardShotId(Number(video), Number(shot)) : scalarText(written)
}

/**
 * Finds the listed words for a quote that was taken freely. One that does not stand in the text stays as it is, and one
 * too short to prove anything is none.
 */
export function createQuoteFinder(source: string, storyboard: string) {
  const shots = storyboard.length > STORYBOARD_CHECK_LIMIT ? [] : parseStoryboardCheckShots(storyboard)
  const clauses = storyboardSourceQuotes(source)
  return {
    /** The only shot that says so. */
    shotsWith(quote: string): string[] {
      const found = quote.trim().length < MIN_QUOTE_LENGTH ? [] : shots.filter(({ row }) => quotedIn(row, quote))
      return found.length === 1 ? found.map(({ id }) => id) : []
    },
    /** What is found in a shot may be a single word: the finding itself tells more. */
    inShots(quote: string, shotIds: readonly unknown[], least = MIN_QUOTE_LENGTH): string {
      if (quote.trim().length < least) return ''
      for (const { picture, sound, row } of shots.filter(({ id }) => shotIds.includes(id))) {
        const words = quotedIn(row, quote)
        const texts = words ? [picture, sound].filter(({ length }) => length >= MIN_QUOTE_LENGTH) : []
        const listed = texts.find((text) => text.includes(words ?? '')) ?? texts[0]
        if (listed) return listedWords(listed)
      }
      return quote.trim().length < MIN_QUOTE_LENGTH ? '' : quote
    },
    inSource(quote: string): string {
      if (quote.trim().length < MIN_QUOTE_LENGTH) {
        const [only = '', ...others] = clauses.filter((clause) => quote.trim() && clause.includes(quote.trim()))
        return others.length > 0 ? '' : only
      }
      const words = quotedIn(source, quote)
      if (!words || clauses.includes(words)) return words ?? quote.trim()
      return clauses.find((clause) => clause.includes(words) || words.includes(clause)) ?? words
    },
  }
}
