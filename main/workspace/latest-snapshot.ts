import { inReadTransaction, type SqliteDatabase } from '@main/support/sqlite'
import type { WorkspacePayload } from '@shared/workspace/types'
import type { PageState } from './page-state'
import { payloadFromRows } from './rows/from-rows'
import { statement } from './rows/statements'
import { normalizeReceivedPayload } from './snapshot/base'
import { withWrites } from './snapshot/plan'
import { type ReadOptions, readTableRows } from './snapshot/read'
import { planSnapshot, type SaveHooks } from './snapshot/write'

/**
 * The latest snapshot is what the database holds, with what the pages have published but not saved laid over it.
 * It is worked out when someone asks, so nobody has to keep it up to date and typing costs nothing.
 */
export function createLatestSnapshot(pages: ReadonlyMap<string, PageState>, hooks: SaveHooks) {
  let remembered: { sources: unknown[]; snapshot: WorkspacePayload } | undefined

  function read(db: SqliteDatabase, options: ReadOptions): WorkspacePayload {
    const rows = inReadTransaction(db, () => {
      const writes = [...pages.values()].flatMap(({ publication, base }) =>
        publication
          ? planSnapshot(db, { payload: normalizeReceivedPayload(publication.payload, base), base }, hooks)
          : [],
      )
      return withWrites(readTableRows(db, options), writes)
    })
    return payloadFromRows(rows, options.coldChapterBodies === true)
  }

  /** Without chapter bodies; the same object until a connection writes or a page publishes. */
  function get(db: SqliteDatabase): WorkspacePayload {
    const version = statement(db, 'SELECT total_changes() AS own, data_version FROM pragma_data_version').get()
    const sources = [db, version?.own, version?.data_version, ...[...pages.values()].map((page) => page.publication)]
    const known = remembered?.sources
    if (!remembered || known?.length !== sources.length || sources.some((source, index) => source !== known[index])) {
      remembered = { sources, snapshot: read(db, { coldChapterBodies: true }) }
    }
    return remembered.snapshot
  }

  return { read, get }
}
