// The files of the rank trend feed, as the page shows them. They come from outside, so any of their fields may be missing.
import { leavesTrendsRepository } from '@shared/market/trends-path'
import {
  asList,
  asRecord,
  asText,
  finiteNumber,
  isRecord,
  recordList,
  scalarText,
  scalarTextList,
  trimmedText,
  type UnknownRecord,
  uniqueBy,
} from '@shared/values'

const SHOWN_BOOKS = 15
/**
 * Also the order in which the periods are shown, whatever order the feed has.
 */
const PERIODS = ['7', '14', '30', 'all']
const CHANNEL_LABEL: Readonly<Record<string, string>> = { female: '女频', male: '男频', mixed: '综合' }

export interface TrendBoard {
  slug: string
  name: string
  channelLabel: string
  /** Whether the feed has its files. */
  isReady: boolean
}

const boardFrom = (stored: UnknownRecord, isReady = true): TrendBoard => {
  const slug = asText(stored.slug)
  const channel = trimmedText(stored.channel)
  // Looking only at own keys keeps a channel named like an inherited property, such as
  // "constructor", from finding a value. A channel without a label is shown as it came.
  const channelLabel = Object.hasOwn(CHANNEL_LABEL, channel) ? CHANNEL_LABEL[channel]! : channel
  return { slug, name: trimmedText(stored.name) || slug, channelLabel, isReady }
}

/** Shown first, and also when the feed lacks them. */
const BUILT_IN_BOARDS = [
  boardFrom({ slug: 'female-new', name: '女频新书榜', channel: 'female' }, false),
  boardFrom({ slug: 'male-new', name: '男频新书榜', channel: 'male' }, false),
]

export function readBoards(file: unknown): TrendBoard[] {
  // A file of the wrong shape yields no boards here, which leaves the built-in ones. Slugs become
  // part of the paths that are fetched, so a board goes if its slug is empty or would lead out of
  // the repository.
  const boards = recordList(asRecord(file).boards)
    .map((stored) => boardFrom(stored))
    .filter(({ slug }) => slug && !leavesTrendsRepository(slug))
  // The feed's board brings its own name and counts as ready; the built-in one stands in only
  // where the feed has none.
  const leading = BUILT_IN_BOARDS.map((builtIn) => boards.find(({ slug }) => slug === builtIn.slug) ?? builtIn)
  // Leading boards that the feed has occur twice in this list. The first of each slug stays, which
  // keeps them in front.
  return uniqueBy([...leading, ...boards], ({ slug }) => slug)
}

/** Counts from ten thousand up in 万. */
export function fmtScore(value: unknown): string {
  const score = finiteNumber(value) ?? 0
  // 12,345 reads 1.2万 and 123,456 reads 12万.
  return score < 10_000 ? String(score) : `${(score / 10_000).toFixed(score < 100_000 ? 1 : 0)}万`
}

/**
 * A read growth of 0 is a number and is shown; score steps in only when there is no finite growth.
 */
const growthOf = ({ read_growth_total, score }: UnknownRecord) => fmtScore(finiteNumber(read_growth_total) ?? score)

/** The largest of the numbers, and at least 1, so that shares of it can be taken. */
const largestOf = (numbers: number[]) => numbers.reduce((largest, number) => Math.max(largest, number), 1)

function readGenre(stored: UnknownRecord) {
  // Sign and unit are set around the value, so 3 dropped books read −3. A count of 0 has become
  // the text "0", which is truthy and stays; only an empty text removes its entry.
  const changes = [
    { label: '新书', sign: '+', value: scalarText(stored.new_count) },
    { label: '掉榜', sign: '\u2212', value: scalarText(stored.dropped_count) },
    { label: '活跃', unit: 'd', value: scalarText(stored.active_days) },
  ]
  return {
    name: scalarText(stored.name),
    leadCategory: scalarText(stored.lead_category),
    growth: growthOf(stored),
    changes: changes
      .filter(({ value }) => value)
      .map(({ label, sign = '', value, unit = '' }) => ({ label, value: sign + value + unit })),
    categories: scalarTextList(stored.categories),
  }
}

function readTypes(stored: UnknownRecord[]) {
  // Runs parallel to the stored types, so the same index finds the score of each.
  const scores = stored.map(({ score }) => finiteNumber(score) ?? 0)
  const largest = largestOf(scores)
  // The share is taken of score, also where the growth text shows read_growth_total. With a
  // largest score of 50, a score of 25 gives 50 percent, and a score of 2 would give 4 but is
  // raised to 8.
  return stored.map((type, at) => ({
    name: scalarText(type.name),
    growth: growthOf(type),
    percent: Math.max(8, (100 * scores[at]!) / largest),
  }))
}

function readThemes(stored: UnknownRecord[]) {
  const counts = stored.map(({ count }) => finiteNumber(count) ?? 0)
  const largest = largestOf(counts)
  // The size grows with the share of the largest count: with 4 as the largest, a count of 1 gives
  // (0.86 + 0.15) × 14 = 14.1px.
  return stored.map(({ name }, at) => ({
    name: scalarText(name),
    fontSize: `${((0.86 + (0.6 * counts[at]!) / largest) * 14).toFixed(1)}px`,
  }))
}

function readPeriod(key: string, stored: UnknownRecord) {
  // The summaries are trimmed before they are compared, so one of blanks alone gives way to the
  // next text.
  return {
    key,
    label: scalarText(stored.period) || key,
    review: trimmedText(stored.summary) || trimmedText(stored.fallback_summary) || '暂无速评',
    reviewSource: stored.source === 'ai' ? 'AI 生成' : '规则统计',
    genres: recordList(stored.hot_genres).map(readGenre),
    types: readTypes(recordList(stored.hot_types)),
    themes: readThemes(recordList(stored.hot_themes)),
  }
}

/**
 * Derived from the reader, so a field added or removed there changes the type with it.
 */
export type TrendPeriod = ReturnType<typeof readPeriod>

export function readMarketSummary(file: unknown) {
  const { date, prev_date, periods } = asRecord(file)
  const stored = asRecord(periods)
  // Walking PERIODS fixes the order and ignores other keys; an empty list drops a period that is
  // absent or no record.
  return {
    date: scalarText(date),
    prevDate: scalarText(prev_date),
    periods: PERIODS.flatMap((key) => (isRecord(stored[key]) ? [readPeriod(key, stored[key])] : [])),
  }
}

export type MarketSummary = ReturnType<typeof readMarketSummary>

function readBook(stored: UnknownRecord, newBooks: readonly unknown[]) {
  const reads = scalarText(stored.reads)
  // New books are matched by the title as stored, so a difference in spacing or type is no match.
  // The byline joins only the parts that exist, without a stray dot.
  return {
    title: scalarText(stored.title),
    isNew: newBooks.includes(stored.title),
    byline: [scalarText(stored.author), reads && `${reads} 在读`].filter(Boolean).join(' · '),
    intro: trimmedText(stored.intro),
    cover: trimmedText(stored.cover),
    url: trimmedText(stored.url),
  }
}

export type TrendBook = ReturnType<typeof readBook>

function readCategory(stored: UnknownRecord) {
  const { summary, new_books } = asRecord(stored.trend)
  // The list of new titles is not cut, so it can name books beyond the ones shown. readBook gets
  // the raw list because it compares raw titles.
  return {
    name: scalarText(stored.name),
    review: trimmedText(summary) || '暂无该分类速评',
    newBooks: scalarTextList(new_books),
    books: recordList(stored.books)
      .slice(0, SHOWN_BOOKS)
      .map((book) => readBook(book, asList(new_books))),
  }
}

export type TrendCategory = ReturnType<typeof readCategory>

export function readRankLists(file: unknown) {
  const { date, categories } = asRecord(file)
  return { date: scalarText(date), categories: recordList(categories).map(readCategory) }
}

export type RankLists = ReturnType<typeof readRankLists>

/** The pieces of a review in their order: every second one stood between double asterisks. */
export const emphasisOf = (review: string): string[] => review.split(/\*\*(.+?)\*\*/s)
