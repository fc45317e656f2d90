import { inReadTransaction, type SqliteDatabase } from '@main/support/sqlite'
import type { WorkspacePayload } from '@shared/workspace/types'
import { baseOfPayload, type PageState, savedMeanwhile } from './page-state'
import { statement } from './rows/statements'
import { ALL_BUT_VERSIONS, ownerColumn, TABLES, type TableRows } from './rows/tables'
import { normalizeReceivedPayload } from './snapshot/base'
import { withWrites } from './snapshot/plan'
import { type ReadOptions, readTableRows, snapshotOfRows } from './snapshot/read'
import { planSnapshot } from './snapshot/write'
import type { WorkspaceStepList } from './steps'

/** Comparing the other projects with their base would cost as much as the library is large. */
function narrowed(payload: WorkspacePayload, projectId: string | undefined): WorkspacePayload {
  if (projectId === undefined) return payload
  const workspace = payload.workspaces[projectId]
  return { ...payload, workspaces: workspace ? { [projectId]: workspace } : {} }
}

function ownedBy(rows: TableRows, projectId: string | undefined): TableRows {
  if (projectId === undefined) return rows
  return new Map([...rows].map(([table, list]) => [table, list.filter((row) => row[ownerColumn(table)] === projectId)]))
}

/**
 * The latest snapshot is what the database holds, with what the pages have published but not saved laid over it.
 * It is worked out when someone asks, so nobody has to keep it up to date and typing costs nothing.
 */
export function createLatestSnapshot(pages: ReadonlyMap<string, PageState>, steps: WorkspaceStepList) {
  function read(db: SqliteDatabase, options: ReadOptions): WorkspacePayload {
    const { projectId } = options
    const rows = inReadTransaction(db, () => {
      const stored = readTableRows(db, options)
      const writes = [...pages.values()]
        .flatMap((page) => {
          const { publication } = page
          if (!publication) return []
          const base = baseOfPayload(page, publication.payload)
          const payload = narrowed(normalizeReceivedPayload(publication.payload, base), projectId)
          return planSnapshot(db, { payload, base, savedMeanwhile: savedMeanwhile(page, publication.payload) }, steps)
        })
        .filter(({ table }) => stored.has(table))
      return writes.length > 0 ? ownedBy(withWrites(stored, writes), projectId) : stored
    })
    return steps.filterLoaded(db, snapshotOfRows(db, rows, options))
  }

  /** Answers the same object until a connection writes or a page publishes. */
  function remembering(options: ReadOptions) {
    let remembered: { sources: unknown[]; snapshot: WorkspacePayload } | undefined
    return (db: SqliteDatabase): WorkspacePayload => {
      const version = statement(db, 'SELECT total_changes() AS own, data_version FROM pragma_data_version').get()
      const sources = [db, version?.own, version?.data_version, ...[...pages.values()].map((page) => page.publication)]
      const known = remembered?.sources
      if (!remembered || known?.length !== sources.length || sources.some((source, index) => source !== known[index])) {
        remembered = { sources, snapshot: read(db, options) }
      }
      return remembered.snapshot
    }
  }

  return {
    read,
    /** Without chapter bodies and versions. */
    get: remembering({
      coldChapterBodies: true,
      tables: ALL_BUT_VERSIONS,
    }),
    /** With nothing in it but the reference works and the knowledge documents. */
    getKnowledge: remembering({ tables: [TABLES.referenceWorks, TABLES.knowledgeDocuments] }),
  }
}
