/*
 * Builds a trend feed in memory from the sample boards, as a map from file path to file content.
 * Each board yields a market summary with one entry per period, and a listing of its categories
 * and books. A period's position in PERIODS selects its growth figure, so the two orders must
 * agree. Titles, reviews and summaries carry an example mark.
 */
import { chinaDay } from '@shared/ip-monitor/calendar'
import { groupBy } from '@shared/values'
import { SAMPLE_BOARDS, type SampleBoard, type SampleCategory } from './sample-boards'

const PERIODS = [
  { key: '7', label: '近 7 天', days: 7, scale: 1 },
  { key: '14', label: '近 14 天', days: 14, scale: 1.8 },
  { key: '30', label: '近 30 天', days: 30, scale: 3.2 },
  { key: 'all', label: '上榜以来', days: 86, scale: 7.5 },
]

/**
 * China keeps no daylight saving time, so stepping back 24 hours lands on the previous calendar
 * day.
 */
const DAY_MS = 24 * 3600_000

const marked = (text: string) => `【示例】${text}`
const sumOf = <T>(entries: T[], numberOf: (entry: T) => number) =>
  entries.reduce((sum, entry) => sum + numberOf(entry), 0)

function periodOf(board: SampleBoard, at: number) {
  const { label, days, scale } = PERIODS[at]!
  const growthOf = ({ growth }: SampleCategory) => growth[at] ?? 0
  // Counts on the boards cover one week and are stretched by the period's factor: 9 new books
  // become 9 * 1.8 = 16.2, so 16 over 14 days. Category growth is not scaled, because the boards
  // hold it per period.
  const scaled = (count: number) => Math.round(count * scale)
  const genres = [...groupBy(board.categories, ({ genre }) => genre)]
    .map(([name, members]) => {
      // toSorted copies the group; its first entry is then the category that gained most, which
      // becomes the lead.
      const categories = members.toSorted((a, b) => growthOf(b) - growthOf(a))
      const growth = sumOf(categories, growthOf)
      return {
        name,
        lead_category: categories[0]?.name,
        read_growth_total: growth,
        score: growth,
        new_count: scaled(sumOf(categories, ({ newBooks }) => newBooks)),
        dropped_count: scaled(sumOf(categories, ({ droppedBooks }) => droppedBooks)),
        active_days: days,
        categories: categories.map(({ name }) => name),
      }
    })
    .toSorted((a, b) => b.score - a.score)
  // The summary adds up the rounded genre counts, so its totals agree with the listed genres. For
  // the female board, dropped books over 30 days come to 19 + 19 + 6 = 44, while rounding 14 * 3.2
  // = 44.8 at once would give 45.
  const [first, second] = genres
  return {
    period: label,
    summary: marked(
      `${label}，${first?.name}的在读增长最多，由**${first?.lead_category}**带动；${second?.name}紧随其后。新上榜 ${sumOf(genres, (genre) => genre.new_count)} 本，掉榜 ${sumOf(genres, (genre) => genre.dropped_count)} 本。`,
    ),
    source: 'rules',
    hot_genres: genres,
    hot_types: Object.entries(board.types).map(([name, growth]) => ({
      name,
      score: scaled(growth),
      read_growth_total: scaled(growth),
    })),
    hot_themes: Object.entries(board.themes).map(([name, count]) => ({ name, count: scaled(count) })),
  }
}

const categoryOf = ({ name, review, books }: SampleCategory) => ({
  name,
  trend: {
    summary: marked(review),
    new_books: books.filter(({ isNew }) => isNew).map(({ title }) => marked(title)),
  },
  books: books.map(({ title, author, reads, intro }) => ({ title: marked(title), author, reads, intro })),
})

/** The files of the feed by their paths, dated on the given time's day in China. */
export function sampleTrendsFiles(now = Date.now()): Map<string, unknown> {
  const date = chinaDay(new Date(now))
  const boards = SAMPLE_BOARDS.map(({ slug, name, channel }) => ({ slug, name, channel, has_genres: true }))
  const files = SAMPLE_BOARDS.flatMap((board): [string, unknown][] => {
    const periods = Object.fromEntries(PERIODS.map(({ key }, at) => [key, periodOf(board, at)]))
    return [
      [`data/${board.slug}/market_summary.json`, { date, prev_date: chinaDay(new Date(now - DAY_MS)), periods }],
      [`api/${board.slug}/lastest/all.json`, { date, categories: board.categories.map(categoryOf) }],
    ]
  })
  return new Map([['api/boards.json', { boards }], ...files])
}
