// Makes a valid IP feed out of lists of works: for each day a full snapshot and the changes since the day before.
import { gzipSync } from 'node:zlib'
import { sha256Of } from '@main/support/file-digests'
import {
  type IpCloudChange,
  type IpCloudFeed,
  type IpCloudFile,
  type IpCloudItem,
  type IpCloudRelease,
  ipFeedObjectPath,
} from '@shared/ip-monitor/feed'
import type { IpRecord } from '@shared/ip-monitor/record'

/**
 * One day's complete list of works. It holds no changes: packEdition finds those by comparing two
 * editions, so both must carry every item.
 */
export interface IpEdition extends Pick<IpCloudRelease, 'id' | 'day' | 'month' | 'fromMonth' | 'completed'> {
  items: IpCloudItem[]
}

/** An edition as it is published. Its addresses still lack the origin. */
export interface PackedEdition {
  /**
   * Its file addresses are bare paths that equal the keys of `files`; catalogueOf puts the origin
   * before them later.
   */
  release: IpCloudRelease
  files: Map<string, Buffer>
}

/**
 * Writes one JSON object per line and compresses the lot. Size and hash are taken from the
 * compressed bytes, since those are what a reader downloads, and the path follows from the hash.
 */
function pack(changes: readonly IpCloudChange[], kind: 'snapshot' | 'delta'): { file: IpCloudFile; bytes: Buffer } {
  const bytes = gzipSync(changes.map((change) => JSON.stringify(change)).join('\n'))
  const sha256 = sha256Of(bytes)
  return { file: { url: ipFeedObjectPath(sha256, kind), bytes: bytes.length, sha256 }, bytes }
}

const upsert = (item: IpCloudItem): IpCloudChange => ({ op: 'upsert', item })

/**
 * Without a previous edition the release has a snapshot alone. With one, a day that turns A and B
 * into a changed A and a new C gives a total of 2, a delta of 2 upserts and 1 remove.
 */
export function packEdition({ items, ...identity }: IpEdition, previous?: IpEdition): PackedEdition {
  const snapshot = pack(items.map(upsert), 'snapshot')
  const release: IpCloudRelease = {
    ...identity,
    total: items.length,
    snapshot: { ...snapshot.file, format: 'items-v1' },
  }
  const files = new Map([[snapshot.file.url, snapshot.bytes]])
  if (!previous) return { release, files }

  // Items are compared as JSON text, so a different order of keys counts as a change too.
  const before = new Map(previous.items.map((item) => [item.record.id, JSON.stringify(item)]))
  const upserts = items.filter((item) => before.get(item.record.id) !== JSON.stringify(item)).map(upsert)
  const ids = new Set(items.map(({ record }) => record.id))
  const removes = [...before.keys()].filter((id) => !ids.has(id)).map((id): IpCloudChange => ({ op: 'remove', id }))
  const delta = pack([...upserts, ...removes], 'delta')
  files.set(delta.file.url, delta.bytes)
  const counts = { from: previous.id, upserts: upserts.length, removes: removes.length }
  return { release: { ...release, delta: { ...delta.file, ...counts } }, files }
}

/**
 * Editions must come oldest first, because `published` is taken from the last one. An empty list
 * gives an empty string there.
 */
export function catalogueOf(editions: readonly PackedEdition[], origin: string): IpCloudFeed {
  const at = <File extends IpCloudFile>(file: File): File => ({ ...file, url: origin + file.url })
  const releases = editions.map(({ release: { snapshot, delta, ...release } }) => ({
    ...release,
    snapshot: at(snapshot),
    ...(delta && { delta: at(delta) }),
  }))
  // The spread in releases leaves the packed editions untouched, so they can be listed again under
  // another origin.
  return { schema: 1, published: releases.at(-1)?.completed ?? '', releases }
}

/** The items of a list of works that was collected on `day`, after those that were known before. */
export function itemsOfList(records: readonly IpRecord[], day: string, before: readonly IpCloudItem[]): IpCloudItem[] {
  // Only the list just before counts: a work that drops out and returns later starts anew with a
  // new `firstDay`.
  const known = new Map(before.map((item) => [item.record.id, item]))
  return records.map((record) => {
    const item = known.get(record.id)
    if (!item) return { record, firstDay: day, changedDay: '', baseline: before.length === 0 }
    // An unchanged work keeps its very item, dates included, so that packEdition leaves it out of
    // the delta.
    return JSON.stringify(item.record) === JSON.stringify(record) ? item : { ...item, record, changedDay: day }
  })
}
