import { randomUUID } from 'node:crypto'
import type { AssetFiles } from '@main/asset-files/files'
import { logError } from '@main/support/log-error'
import type { SqliteDatabase } from '@main/support/sqlite'
import { withTimeLimit } from '@shared/async/waits'
import { parseWorkspaceMutationBatch } from '@shared/mutations/parse'
import {
  type ChapterMutationPayload,
  WORKSPACE_MUTATION_SCHEMA_VERSION,
  type WorkspaceMutationReceipt,
} from '@shared/mutations/types'
import { nowIso } from '@shared/values'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import type { WorkspacePayload } from '@shared/workspace/types'
import { registerWorkspaceChannels } from './channels'
import { createWorkspaceCore, type WorkspaceStoreOptions } from './core'
import { createWorkspaceImageMutationLock, type WorkspaceImageMutationLock } from './image-lock'
import { createLatestSnapshot } from './latest-snapshot'
import { statesOf } from './page-state'
import { baseOf, normalizeReceivedPayload } from './snapshot/base'
import type { RowWrite } from './snapshot/plan'
import { readWorkspaceSnapshot } from './snapshot/read'

const QUIT_FLUSH_TIMEOUT_MS = 3000

/** What the other subjects of the host see of the workspace. Snapshots are shared: never change one in place. */
export interface WorkspaceStore {
  readonly dataDirectory: string
  readonly assets: AssetFiles
  readonly withWorkspaceImageMutationLock: WorkspaceImageMutationLock
  /** What is written through it shows in the latest snapshot by itself, and no save of a page undoes it. */
  ensureWorkspaceDb(): Promise<SqliteDatabase>
  getWorkspaceDbIfInitialized(): SqliteDatabase | undefined
  /** With what pages have published but not saved; without chapter bodies. Nothing until the database is open. */
  getLatestWorkspaceSnapshot(): WorkspacePayload | undefined
  /** The same, normalized and with every chapter body. */
  readFreshWorkspaceSnapshot(): Promise<WorkspacePayload>
  getCloudSyncGeneration(): number
  /** Resolves when every chapter change sent so far is answered. */
  flushMutations(): Promise<void>
  /** Changes a chapter as a page would, guards and event included. */
  writeChapter(projectId: string, chapterId: string, fields: ChapterMutationPayload): Promise<WorkspaceMutationReceipt>
  /** For imports: writes what `change` makes of the stored workspace, then replaces that of the pages. */
  rewriteWorkspace(change: (snapshot: WorkspacePayload) => WorkspacePayload | Promise<WorkspacePayload>): Promise<void>
  /** After a deletion: the pages get what is stored now, and saves that they built before are skipped. */
  announceReplacedWorkspace(): Promise<void>
  /** After records were written directly: the pages get the latest snapshot, and their saves stay valid. */
  announceLatestSnapshot(): Promise<void>
  /** Tells of the rows that each whole save wrote; answers what ends the subscription. */
  onSnapshotSaved(listener: (writes: readonly RowWrite[]) => void): () => void
  /** Writes what pages have sent or published but not saved. For a step that must not go on without it. */
  flushWorkspace(): Promise<void>
  /** The same, but it never fails, and does not wait long for chapter changes. */
  flushWorkspaceOnQuit(): Promise<void>
  /** Writes what pages have published but not saved. With nothing to write it succeeds, whatever ails the database. */
  writeHeldChanges(): Promise<void>
  /** Ends the worker and the connection. Both come back on the next use. */
  close(): Promise<void>
}

/** Registers the workspace channels; the database opens on first use. */
export function createWorkspaceStore(options: WorkspaceStoreOptions): WorkspaceStore {
  const { dataDirectory, channels, hooks } = options
  const core = createWorkspaceCore(options)
  const { database, pages } = core
  const latest = createLatestSnapshot(pages, hooks)
  registerWorkspaceChannels(core, options)

  const tellPages = (snapshot: WorkspacePayload) =>
    channels.broadcast('onWorkspaceSync', { ...snapshot, __cloudSyncGeneration: core.generation })

  /** A deletion takes one project only, so what a page changed in the others still counts. */
  function keepStatesOfPages(): void {
    for (const page of pages.values()) {
      const { base, lastPassed } = page
      if (base) (page.earlier ??= new Map()).set(core.generation, { base, lastPassed })
    }
  }

  function replaceInPages(db: SqliteDatabase): void {
    const snapshot = readWorkspaceSnapshot(db, { coldChapterBodies: true })
    for (const page of pages.values()) {
      page.base &&= baseOf(snapshot, page.base)
      page.lastPassed &&= snapshot
    }
    core.generation++
    tellPages(snapshot)
  }

  async function rewriteWorkspace(change: Parameters<WorkspaceStore['rewriteWorkspace']>[0]): Promise<void> {
    const before = await core.inTurn((db) => {
      core.writePublications(db)
      return normalizeWorkspacePayload(readWorkspaceSnapshot(db))
    })
    const base = baseOf(before)
    const payload = normalizeReceivedPayload(await change(before), base)
    await core.inTurn((db) => {
      core.writePublications(db)
      core.announceSaved(db, core.writeSnapshot(db, { payload, base }))
      for (const page of pages.values()) page.earlier = undefined
      replaceInPages(db)
    })
  }

  async function writeHeldChanges(): Promise<void> {
    const holdsAny = [...pages.values()].flatMap(statesOf).some(({ publication }) => publication)
    if (holdsAny) await core.inTurn(core.writePublications)
  }

  async function flushWorkspaceOnQuit(): Promise<void> {
    const report = (error: unknown) => logError('[workspace] before-quit flush failed:', error)
    const timeout = () => new Error(`chapter saves still unanswered after ${QUIT_FLUSH_TIMEOUT_MS} ms`)
    await withTimeLimit(core.flushMutations(), QUIT_FLUSH_TIMEOUT_MS, timeout).catch((error) => {
      report(error)
      // Its batch is in the publication too, and must not land after newer text.
      return core.stopWorker()
    })
    await writeHeldChanges().catch(report)
  }

  return {
    dataDirectory,
    assets: core.assets,
    withWorkspaceImageMutationLock: createWorkspaceImageMutationLock(),
    ensureWorkspaceDb: database.ensure,
    getWorkspaceDbIfInitialized: database.current,
    getLatestWorkspaceSnapshot() {
      const db = database.current()
      return db && latest.get(db)
    },
    readFreshWorkspaceSnapshot: () => core.inTurn((db) => normalizeWorkspacePayload(latest.read(db, {}))),
    getCloudSyncGeneration: () => core.generation,
    flushMutations: core.flushMutations,
    async writeChapter(projectId, entityId, payload) {
      const envelope = { schemaVersion: WORKSPACE_MUTATION_SCHEMA_VERSION, entityType: 'chapter', op: 'upsert' }
      const mutation = { ...envelope, mutationId: randomUUID(), projectId, entityId, payload, createdAt: nowIso() }
      return core.mutate(parseWorkspaceMutationBatch([mutation]))
    },
    rewriteWorkspace,
    announceReplacedWorkspace: () =>
      core.inTurn((db) => {
        core.writePublications(db)
        keepStatesOfPages()
        replaceInPages(db)
      }),
    announceLatestSnapshot: () => core.inTurn((db) => tellPages(latest.get(db))),
    onSnapshotSaved(listener) {
      core.saveListeners.add(listener)
      return () => core.saveListeners.delete(listener)
    },
    flushWorkspace: () => core.inTurn(core.writePublications),
    writeHeldChanges,
    flushWorkspaceOnQuit,
    async close() {
      await core.stopWorker()
      database.close()
    },
  }
}
