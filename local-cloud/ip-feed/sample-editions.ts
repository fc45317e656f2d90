// What the studio's own cloud publishes: six invented works come out every day, find readers, are picked or withdrawn.
// An edition hangs on its day and range alone, so a machine that synchronized yesterday finds the same works today.
import { createHash } from 'node:crypto'
import { ipDayGap, shiftMonth } from '@shared/ip-monitor/calendar'
import type { IpCloudItem } from '@shared/ip-monitor/feed'
import type { IpTierLevel } from '@shared/ip-monitor/record'
import type { IpRange } from '@shared/ip-monitor/settings'
import type { IpEdition } from './pack'
import { SAMPLE_SHELVES, type SampleShelf } from './sample-works'

const PUBLISHED_DAYS = 7
const TIER_LEVELS: (IpTierLevel | null)[] = [0, 0, 0, 0, 3, 3, 3, 2, 2, 1, null]

const addDays = (day: string, count: number) =>
  new Date(Date.parse(day) + count * 86_400_000).toISOString().slice(0, 10)

/** Even numbers from 0 to 1, always the same for the same work. */
function chanceOf(id: string): () => number {
  const digest = createHash('sha256').update(id).digest()
  let position = 0
  return () => digest.readUInt16BE(2 * position++) / 65_536
}

const between = (chance: number, low: number, high: number) => Math.round(low + chance * (high - low))

/** The work that a shelf brought out on a day, as it stands `age` days later; nothing when it was withdrawn. */
function workOf(shelf: SampleShelf, place: number, firstDay: string, age: number): IpCloudItem | undefined {
  const { kind, tags, rareTags, leads, fates } = shelf
  const id = `${firstDay.replaceAll('-', '')}${place + 1}`
  const chance = chanceOf(id)
  if (chance() < 0.08 && age > 12) return undefined
  // Every lead meets every fate before a title returns.
  const number = ipDayGap('2020-01-01', firstDay) % (leads.length * fates.length)
  const lead = number % leads.length
  const [fate, blurb] = fates[(lead + Math.floor(number / leads.length)) % fates.length]!
  const rareTag = chance() < 0.3 ? rareTags[between(chance(), 0, rareTags.length - 1)] : undefined
  const isStory = kind === 'story'

  const restDays = between(chance(), 4, 9)
  const changes = Math.floor(age / restDays)
  const firstReaders = 10 ** (isStory ? 2.9 + chance() * 1.2 : 2.4 + chance() * 2)
  const growth = 1 + (chance() - 0.35) * 0.5
  const picked = chance() < 0.25 ? Math.min(changes, 4) : 0
  return {
    record: {
      id,
      bookId: `sample-${id}`,
      title: `【示例】${leads[lead]}${fate}`,
      author: `示例作者 ${between(chance(), 1, 60)}`,
      kind,
      words: isStory ? between(chance(), 8000, 32_000) : between(chance(), 60_000, 1_600_000),
      readers: Math.round(firstReaders * growth ** Math.min(changes, 8)),
      score: between(chance(), 78, 98) / 10,
      selected: picked,
      tags: [...tags, ...(rareTag ? [rareTag] : [])],
      month: firstDay.slice(0, 7),
      description: blurb,
      tierLevel: TIER_LEVELS[between(chance(), 0, TIER_LEVELS.length - 1)] ?? null,
      ratingCount: between(chance(), 20, 900) + changes * 12,
    },
    firstDay,
    changedDay: changes ? addDays(firstDay, changes * restDays) : '',
    baseline: false,
  }
}

function editionOf(day: string, { month, fromMonth }: IpRange): IpEdition {
  const start = `${fromMonth}-01`
  const days = Array.from({ length: ipDayGap(start, day) + 1 }, (_, age) => addDays(start, age))
  const items = days.flatMap((firstDay) =>
    SAMPLE_SHELVES.flatMap((shelf, place) => workOf(shelf, place, firstDay, ipDayGap(firstDay, day)) ?? []),
  )
  // Midnight in China.
  const completed = `${addDays(day, -1)}T16:00:00.000Z`
  return { id: `sample-${month}-${fromMonth}-${day}`, day, month, fromMonth, completed, items }
}

/** The last days up to the given one, for the range that a new studio watches. The first is only there to start from. */
export function sampleEditions(today: string): IpEdition[] {
  const month = today.slice(0, 7)
  const range = { month, fromMonth: shiftMonth(month, -1) }
  return Array.from({ length: PUBLISHED_DAYS + 1 }, (_, index) =>
    editionOf(addDays(today, index - PUBLISHED_DAYS), range),
  )
}
