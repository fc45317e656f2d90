import type { SqliteDatabase } from '@main/support/sqlite'
import { chapterKey } from '@shared/chapters/chapter-key'
import { frozenInTests } from '@shared/values'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import type { WorkspacePayload } from '@shared/workspace/types'
import { payloadFromRows } from '../rows/from-rows'
import { ALL_BUT_VERSIONS, TABLES } from '../rows/tables'
import { baseOf, normalizeReceivedPayload } from './base'
import { type RowWrite, withWrites } from './plan'
import { readTableRows } from './read'
import type { SnapshotWrite } from './write'

/** The whole library, with the chapter bodies and versions of the named projects alone. */
export function readLibrary(db: SqliteDatabase, bodiesOf: readonly string[]): WorkspacePayload {
  const tables = [TABLES.chapters, TABLES.chapterVersions]
  const warm = bodiesOf.flatMap((projectId) =>
    [...readTableRows(db, { projectId, tables })].flatMap(([table, rows]) =>
      rows.map((row): RowWrite => ({ kind: 'update', table, row })),
    ),
  )
  return payloadFromRows(
    withWrites(readTableRows(db, { coldChapterBodies: true, tables: ALL_BUT_VERSIONS }), warm),
    true,
  )
}

/** A chapter that was read without its body and has been given one is no longer cold. */
function withGivenBodies(payload: WorkspacePayload): WorkspacePayload {
  const given = new Set(
    Object.entries(payload.workspaces).flatMap(([projectId, { chapters }]) =>
      chapters.filter(({ content }) => content).map(({ id }) => chapterKey(projectId, id)),
    ),
  )
  return { ...payload, __coldChapterIds: payload.__coldChapterIds?.filter((key) => !given.has(key)) }
}

/** The write of what `change` makes of a snapshot that has just been read. */
export function rewriteOf(
  stored: WorkspacePayload,
  change: (snapshot: WorkspacePayload) => WorkspacePayload,
): SnapshotWrite {
  const before = normalizeWorkspacePayload(stored)
  const base = baseOf(before)
  return {
    payload: withGivenBodies(normalizeReceivedPayload(change(frozenInTests(before)), base)),
    base,
    isCurrent: true,
  }
}
