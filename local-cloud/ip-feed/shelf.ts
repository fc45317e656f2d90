import { chinaDay } from '@shared/ip-monitor/calendar'
import type { IpCloudFeed } from '@shared/ip-monitor/feed'
import type { IpRecord } from '@shared/ip-monitor/record'
import { catalogueOf, type IpEdition, itemsOfList, type PackedEdition, packEdition } from './pack'
import { sampleEditions } from './sample-editions'

export type IpFeedShelf = ReturnType<typeof createIpFeedShelf>

/** The published feed of IP reports: sample works, and what a test adds to them. */
export function createIpFeedShelf() {
  let samplesOf = ''
  let editions: IpEdition[] = []
  let packed: PackedEdition[] = []

  /** Made at the first question of a day. */
  function refresh(): void {
    const today = chinaDay()
    if (samplesOf === today) return
    samplesOf = today
    editions = sampleEditions(today)
    packed = editions.slice(1).map((edition, index) => packEdition(edition, editions[index]))
  }

  function fileAt(path: string): Buffer | undefined {
    refresh()
    for (const { files } of packed) if (files.has(path)) return files.get(path)
    return undefined
  }

  return {
    catalogue(origin: string): IpCloudFeed {
      refresh()
      return catalogueOf(packed, origin)
    },
    fileAt,
    /** The works of the newest release. */
    works(): IpRecord[] {
      refresh()
      return editions.at(-1)!.items.map(({ record }) => record)
    },
    /** Publishes another list of works for the newest release's day and range, an hour later. */
    publish(records: readonly IpRecord[], { withoutDelta = false } = {}): PackedEdition['release'] {
      refresh()
      const previous = editions.at(-1)!
      const completed = new Date(Date.parse(previous.completed) + 3_600_000).toISOString()
      const items = itemsOfList(records, previous.day, previous.items)
      const edition: IpEdition = { ...previous, id: `extra-${editions.length}-${previous.day}`, completed, items }
      editions.push(edition)
      packed.push(packEdition(edition, withoutDelta ? undefined : previous))
      return packed.at(-1)!.release
    },
    /** Changes one byte of a published file, as a damaged disk would; a second time changes it back. */
    alterByte(path: string): void {
      const bytes = fileAt(path)
      if (!bytes) throw new Error(`No published file at ${path}`)
      const middle = bytes.length >> 1
      bytes[middle] = bytes[middle]! ^ 1
    },
  }
}
