import type { AssetFiles } from '@main/asset-files/files'
import type { ReferenceTexts } from '@main/asset-files/reference-texts'
import { logError } from '@main/support/log-error'
import { inTransaction, type SqliteDatabase, sqliteErrorKind } from '@main/support/sqlite'
import { withTimeLimit } from '@shared/async/waits'
import type { KnowledgeLibrary } from '@shared/knowledge/types'
import type { ChapterMutationPayload, WorkspaceMutationReceipt } from '@shared/mutations/types'
import { withBooks } from '@shared/workspace/books'
import type { PagePatch } from '@shared/workspace/patch'
import type { WorkspacePayload } from '@shared/workspace/types'
import { registerWorkspaceChannels } from './channels'
import { createWorkspaceCore, type WorkspaceStoreOptions } from './core'
import { createWorkspaceImageMutationLock, type WorkspaceImageMutationLock } from './image-lock'
import { createLatestSnapshot } from './latest-snapshot'
import { type PageState, statesOf } from './page-state'
import { chapterMutations, replaceBodyKeepingVersion } from './replace-body'
import { ALL_BUT_VERSIONS, TABLES } from './rows/tables'
import { baseOf } from './snapshot/base'
import type { RowWrite } from './snapshot/plan'
import {
  type ProjectContent,
  type ProjectParts,
  type ProjectSnapshot,
  projectOf,
  projectReadOptions,
  withProject,
} from './snapshot/project'
import { readWorkspaceSnapshot } from './snapshot/read'
import { readLibrary, rewriteOf } from './snapshot/rewrite'
import type { WorkspaceStepList } from './steps'
import { patchesOfWrites, writeOfMutation } from './written-records'

const QUIT_FLUSH_TIMEOUT_MS = 3000

interface ProjectRewriteOptions extends ProjectParts {
  /** The pages keep their workspace and their saves stay valid: they take in what was written, record by record. */
  quiet?: boolean
}

/** What the other subjects of the host see of the workspace. Snapshots are shared: never change one in place. */
export interface WorkspaceStore {
  readonly dataDirectory: string
  readonly assets: AssetFiles
  readonly referenceTexts: ReferenceTexts
  /** A subject joins load, save and deletion with `steps.add(name, { … })`. */
  readonly steps: WorkspaceStepList
  readonly withWorkspaceImageMutationLock: WorkspaceImageMutationLock
  /** What is written through it shows in the latest snapshot by itself, and no save of a page undoes it. */
  ensureWorkspaceDb(): Promise<SqliteDatabase>
  getWorkspaceDbIfInitialized(): SqliteDatabase | undefined
  /** With what pages have published but not saved; without chapter bodies and versions. Nothing until the database is open. */
  getLatestWorkspaceSnapshot(): WorkspacePayload | undefined
  /** Its reference works and knowledge documents, without the cost of the rest. */
  getLatestKnowledge(): KnowledgeLibrary | undefined
  /** One project of it, normalized, after every change that has arrived. Nothing when there is no such project. */
  readProject(projectId: string, parts?: ProjectParts): Promise<ProjectSnapshot | undefined>
  /** Runs `work` once every change that has arrived is written, and lets nothing come in between. */
  inTurn<T>(work: (db: SqliteDatabase) => T): Promise<T>
  /** For exports: what can be read of a damaged database is read. */
  readEvenIfDamaged<T>(read: (db: SqliteDatabase) => T): Promise<T>
  /** Checks every page. Once damage is found, nothing is written any more. */
  isSound(): Promise<boolean>
  getCloudSyncGeneration(): number
  /** Resolves when every chapter change sent so far is answered. */
  flushMutations(): Promise<void>
  /** Changes a chapter as a page would, guards and event included. */
  writeChapter(projectId: string, chapterId: string, fields: ChapterMutationPayload): Promise<WorkspaceMutationReceipt>
  /**
   * Writes what `change` makes of the stored body, and answers the id of the version that keeps that body. Nothing
   * comes between the read and the write; when `change` throws, nothing is written.
   */
  replaceChapterBody(projectId: string, chapterId: string, change: (stored: string) => string): Promise<string>
  /**
   * Writes what `change` makes of one project, then replaces the workspace of the pages. Nothing comes between the read
   * and the write, so images are written as given. When `change` throws, nothing is written.
   */
  rewriteProject(
    projectId: string,
    change: (stored: ProjectSnapshot) => ProjectContent,
    options?: ProjectRewriteOptions,
  ): Promise<void>
  /** The same for a change that adds a project or touches the library. Only the projects in `bodiesOf` have bodies. */
  rewriteWorkspace(
    change: (snapshot: WorkspacePayload) => WorkspacePayload,
    options?: { bodiesOf?: readonly string[]; onWritten?(): void },
  ): Promise<void>
  /**
   * Writes records directly: in one transaction, after every change that the pages have sent. What `write` answers under
   * `patches` reaches the pages without disturbing the author, and their saves stay valid.
   */
  writeRecords<T extends { patches: readonly PagePatch[] }>(write: (db: SqliteDatabase) => T): Promise<T>
  /** After one page has had records written directly, and knows of it: the others take them in. */
  announceWritten(db: SqliteDatabase, writes: readonly RowWrite[]): void
  /** After a deletion: the pages get what is stored now, and saves that they built before are skipped. */
  announceReplacedWorkspace(): Promise<void>
  /** After records were written directly: the pages get the latest snapshot, and their saves stay valid. */
  announceLatestSnapshot(): Promise<void>
  /** Writes what pages have sent or published but not saved. For a step that must not go on without it. */
  flushWorkspace(): Promise<void>
  /** What `flushWorkspace` could not write, as the pages hold it. */
  unsavedWorkspaces(): WorkspacePayload[]
  /** The same, but it never fails, and does not wait long for chapter changes. */
  flushWorkspaceOnQuit(): Promise<void>
  /** Writes what pages have published but not saved. With nothing to write it succeeds, whatever ails the database. */
  writeHeldChanges(): Promise<void>
  /** Ends the worker and the connection. Both come back on the next use. */
  close(): Promise<void>
}

/** Registers the workspace channels; the database opens on first use. */
export function createWorkspaceStore(options: WorkspaceStoreOptions): WorkspaceStore {
  const { dataDirectory, channels } = options
  const core = createWorkspaceCore(options, () => {
    announceReplacedWorkspace().catch((error) => logError('[workspace] replaced file not announced:', error))
  })
  const { database, pages, steps } = core
  const latest = createLatestSnapshot(pages, steps)
  registerWorkspaceChannels(core, options)

  const tellPages = (snapshot: WorkspacePayload) =>
    channels.broadcast('onWorkspaceSync', { ...snapshot, __cloudSyncGeneration: core.generation })

  const booksOfPage = ({ base }: PageState) => Object.keys(base?.payload.workspaces ?? {})
  /** Whoever holds no other books needs to hear of none. */
  const inPages = () => ({
    coldChapterBodies: true,
    textDigests: core.takeDigests(),
    ...(core.takeDigests() && { tables: ALL_BUT_VERSIONS }),
    books: [...new Set([...pages.values()].flatMap(booksOfPage))],
  })

  /** A deletion takes one project only, so what a page changed in the others still counts. */
  function keepStatesOfPages(): void {
    for (const page of pages.values()) {
      const { base, lastPassed, patches, publication, written = new Map() } = page
      if (!base) continue
      page.written = written
      ;(page.earlier ??= new Map()).set(core.generation, { base, lastPassed, patches, publication, written })
      page.publication = undefined
    }
  }

  /** The records are replaced already. What finds no room now is written later. */
  function writePublicationsIfThereIsRoom(db: SqliteDatabase): void {
    try {
      core.writePublications(db)
    } catch (error) {
      if (sqliteErrorKind(error) !== 'full') throw error
      logError('[workspace] no room for unsaved changes:', error)
    }
  }

  function replaceInPages(db: SqliteDatabase): void {
    const snapshot = steps.filterLoaded(db, readWorkspaceSnapshot(db, inPages()))
    for (const page of pages.values()) {
      const held = new Set(booksOfPage(page))
      const given = withBooks(snapshot, (id) => held.has(id))
      page.base &&= baseOf(given, page.base)
      page.lastPassed &&= given
      page.patches = undefined
    }
    core.generation++
    tellPages(snapshot)
  }

  function announceReplacedWorkspace(): Promise<void> {
    return core.inTurn((db) => {
      writePublicationsIfThereIsRoom(db)
      keepStatesOfPages()
      replaceInPages(db)
    })
  }

  function rewrite(
    read: (db: SqliteDatabase) => WorkspacePayload,
    change: (snapshot: WorkspacePayload) => WorkspacePayload,
    { quiet, onWritten }: { quiet?: boolean; onWritten?(): void } = {},
  ): Promise<void> {
    return core.inTurn((db) => {
      core.writePublications(db)
      const saved = core.writeSnapshot(db, rewriteOf(read(db), change))
      onWritten?.()
      core.announceSaved(saved)
      if (quiet) {
        for (const patch of patchesOfWrites(db, saved.writes)) core.announcePatch(patch)
        return
      }
      for (const page of pages.values()) page.earlier = undefined
      replaceInPages(db)
    })
  }

  const rewriteProject: WorkspaceStore['rewriteProject'] = (projectId, change, options = {}) =>
    rewrite(
      (db) => readWorkspaceSnapshot(db, projectReadOptions(projectId, options)),
      (snapshot) => {
        const stored = projectOf(snapshot, projectId)
        if (!stored) throw new Error('当前项目不存在')
        return withProject(snapshot, change(stored))
      },
      { quiet: options.quiet },
    )

  async function writeHeldChanges(): Promise<void> {
    if (core.isPublished()) await core.inTurn(core.writePublications)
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
    referenceTexts: core.referenceTexts,
    steps,
    withWorkspaceImageMutationLock: createWorkspaceImageMutationLock(),
    ensureWorkspaceDb: database.ensure,
    getWorkspaceDbIfInitialized: database.current,
    getLatestWorkspaceSnapshot() {
      const db = database.current()
      return db && latest.get(db)
    },
    getLatestKnowledge() {
      const db = database.current()
      return db && latest.getKnowledge(db)
    },
    readProject: (projectId, parts) =>
      core.inTurn((db) => projectOf(latest.read(db, projectReadOptions(projectId, parts)), projectId)),
    inTurn: (work) =>
      core.inTurn((db) => {
        core.writePublications(db)
        return work(db)
      }),
    readEvenIfDamaged: core.readInTurn,
    isSound: database.isSound,
    getCloudSyncGeneration: () => core.generation,
    flushMutations: core.flushMutations,
    writeChapter: async (projectId, chapterId, fields) => core.mutate(chapterMutations(projectId, chapterId, fields)),
    replaceChapterBody: (projectId, chapterId, change) =>
      core.inTurn((db) => {
        core.writePublications(db)
        const { versionId, mutations, receipt } = replaceBodyKeepingVersion(db, projectId, chapterId, change)
        steps.afterMutations(db, mutations)
        channels.broadcast('onWorkspaceMutation', { mutations, receipt })
        const version: RowWrite = {
          kind: 'insert',
          table: TABLES.chapterVersions,
          row: { project_id: projectId, id: versionId },
        }
        core.announceToOthers(db, undefined, [...mutations.map(writeOfMutation), version])
        return versionId
      }),
    rewriteProject,
    rewriteWorkspace: (change, { bodiesOf = [], onWritten } = {}) =>
      rewrite((db) => readLibrary(db, bodiesOf), change, { onWritten }),
    writeRecords: (write) =>
      core.inTurn((db) => {
        core.writePublications(db)
        const written = inTransaction(db, () => write(db))
        for (const patch of written.patches) core.announcePatch(patch)
        steps.afterRecords(written.patches.map(({ projectId }) => projectId))
        return written
      }),
    announceWritten: (db, writes) => core.announceToOthers(db, undefined, writes),
    announceReplacedWorkspace,
    announceLatestSnapshot: () => core.inTurn((db) => tellPages(latest.read(db, inPages()))),
    flushWorkspace: () => core.inTurn(core.writePublications),
    unsavedWorkspaces: () =>
      [...pages.values()].flatMap(statesOf).flatMap(({ publication }) => publication?.payload ?? []),
    writeHeldChanges,
    flushWorkspaceOnQuit,
    async close() {
      await core.stopWorker()
      database.close()
    },
  }
}
