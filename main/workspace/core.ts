import type { Worker } from 'node:worker_threads'
import { createAssetFiles } from '@main/asset-files/files'
import { createReferenceTexts } from '@main/asset-files/reference-texts'
import type { HostChannels } from '@main/channels/types'
import { logError } from '@main/support/log-error'
import { type SqliteDatabase, sqliteErrorKind } from '@main/support/sqlite'
import { createGate } from '@shared/async/gate'
import { chapterKey } from '@shared/chapters/chapter-key'
import type { WorkspaceMutation, WorkspaceMutationReceipt } from '@shared/mutations/types'
import { nowIso } from '@shared/values'
import {
  readCrossedNumbers,
  readExplicitCloudDeletes,
  readOverwrittenTexts,
  readReceipt,
  readReplacedBodies,
} from '@shared/workspace/envelope'
import type { NewImages, PagePatch } from '@shared/workspace/patch'
import { readStoredChapterVersion } from './chapters'
import { createWorkspaceDatabase } from './database'
import { migrateLegacyWorkspaceFile } from './legacy-file'
import { startPersistenceWorker, WorkspaceMutationWorkerClient } from './mutations/client'
import { createForgetting } from './mutations/forgetting'
import { reportNewImages } from './new-images'
import {
  baseOfPayload,
  dropTakenPatches,
  noteBodyWritten,
  noteMutationsSaved,
  noteMutationsSent,
  type PageState,
  replacedBodies,
  savedMeanwhile,
  statesOf,
  unheardPatches,
  unheardTexts,
  withReplacedBody,
} from './page-state'
import { getWorkspaceDbPath } from './paths'
import { cellText } from './rows/codec'
import { statement } from './rows/statements'
import { TABLES } from './rows/tables'
import { baseOf, normalizeReceivedPayload } from './snapshot/base'
import { type SavedRow, savedRowsOf } from './snapshot/heard'
import type { RowWrite } from './snapshot/plan'
import { readAppSettingsRow, type SnapshotWrite, writeWorkspaceSnapshotAttempt } from './snapshot/write'
import { createWorkspaceSteps, type SavedSnapshot } from './steps'
import { projectsWithMarks, reportSyncMarks } from './sync-marks'
import { writeProjectByProject } from './unwritable'
import { withVersionDigests } from './versions'
import { patchesOfWrites, writeOfMutation } from './written-records'

export interface WorkspaceStoreOptions {
  dataDirectory: string
  channels: HostChannels
  /** Keeps the native parts of the windows in step with the stored setting. */
  setDarkMode(dark: boolean): void
  isWindowOpen?(windowId: string): boolean
  /** Told when the database proves damaged, and when it is sound again. */
  onDamage?(isDamaged: boolean): void
  /** Told of changes that had to be put into a file, in a sentence for the author. */
  onUnwritable?(text: string): void
  beforeUpgrade?(): Promise<unknown>
  env?: NodeJS.ProcessEnv
  /** Where the numbers of generations and patches begin. A page that outlives this process must never see them fall. */
  countFrom?: number
  startWorker?(dbPath: string): Worker
}

export type WorkspaceCore = ReturnType<typeof createWorkspaceCore>

/** The state that the channels and the service share, and the order in which they write. */
export function createWorkspaceCore(options: WorkspaceStoreOptions, onReplaced: () => void) {
  const { dataDirectory, channels, startWorker = startPersistenceWorker } = options
  const pages = new Map<string, PageState>()
  const steps = createWorkspaceSteps()
  const assets = createAssetFiles(dataDirectory, steps.beforeFileRead, steps.bringMedium)
  const referenceTexts = createReferenceTexts(dataDirectory, steps.beforeFileRead)
  const batches = new Set<Promise<unknown>>()
  const turns = createGate(1)
  let client: WorkspaceMutationWorkerClient | undefined
  let patchSerial = options.countFrom ?? 0

  const database = createWorkspaceDatabase({
    dataDirectory,
    onOpened(db) {
      reportSyncMarks(db, steps.afterSyncMarks)
      reportNewImages(db, announceNewImages)
      return migrateLegacyWorkspaceFile(db, dataDirectory, (payload) =>
        writeWorkspaceSnapshotAttempt(db, { payload }, { steps, assets }),
      )
    },
    onDamaged() {
      options.onDamage?.(true)
      return stopWorker()
    },
    onRecovered: () => options.onDamage?.(false),
    beforeReopening: stopWorker,
    onReplaced,
    beforeUpgrade: options.beforeUpgrade,
  })

  async function stopWorker(): Promise<void> {
    const running = client
    client = undefined
    await running?.abort()
  }

  /** Resolves when every batch that has had its turn is answered and noted. */
  async function settleBatches(): Promise<void> {
    await client?.flush()
    await Promise.allSettled(batches)
  }

  /** Loads and saves run one at a time in the order of their arrival, each after the batches that came before it. */
  function inTurn<T>(work: (db: SqliteDatabase) => T): Promise<T> {
    return turns.run(async () => {
      await settleBatches()
      return database.use(work)
    })
  }

  /** For work that can do without writing: on a damaged file or a full disk it gets a connection that cannot. */
  function readInTurn<T>(work: (db: SqliteDatabase) => T): Promise<T> {
    return turns.run(async () => {
      await settleBatches()
      return database.read(work)
    })
  }

  /** The one road of a chapter change. With `page` it comes from that window. */
  async function mutate(mutations: WorkspaceMutation[], page: PageState = {}): Promise<WorkspaceMutationReceipt> {
    noteMutationsSent(page, mutations)
    // The turn ends when the batch is queued, so that batches can still be joined.
    const { batch } = await turns.run(async () => {
      await database.ensure()
      database.assertInPlace()
      const worker = (client ??= new WorkspaceMutationWorkerClient(() =>
        startWorker(getWorkspaceDbPath(dataDirectory)),
      ))
      const batch = worker.mutate(mutations.map((mutation) => withReplacedBody(page, mutation))).then((receipt) => {
        noteMutationsSaved(page, mutations)
        return receipt
      })
      const forget = () => batches.delete(batch)
      batches.add(batch)
      batch.then(forget, forget)
      return { batch }
    })
    const receipt = await batch.catch(database.fail)
    const db = database.current()
    if (db) {
      steps.afterMutations(db, mutations)
      // The worker's marks are not reported by this connection.
      const marked = projectsWithMarks(
        db,
        mutations.map(({ projectId }) => projectId),
      )
      if (marked.length > 0) steps.afterSyncMarks(marked)
    }
    channels.broadcast('onWorkspaceMutation', { mutations, receipt })
    if (db) {
      announceVersions(db, mutations[0]?.projectId ?? '', receipt.keptVersionIds)
      announceToOthers(db, page, mutations.map(writeOfMutation))
    }
    return receipt
  }

  /** They keep texts that a page has replaced without having read them. */
  function announceVersions(db: SqliteDatabase, projectId: string, versionIds: readonly string[] = []): void {
    const versions = versionIds.flatMap((id) => readStoredChapterVersion(db, projectId, id) ?? [])
    const changes = versions.map((payload) => {
      return {
        op: 'upsert',
        entityType: 'chapter_version',
        entityId: payload.id,
        payload,
        updatedAt: nowIso(),
      } as const
    })
    const notice = versions[0] && `“${versions[0].title}”在别处也改过，现在是后保存的文字，先保存的在“历史版本”里`
    if (changes.length > 0) announcePatch({ projectId, changes, notice })
    for (const version of versions) steps.afterUnseenText(db, projectId, version)
  }

  function writeSnapshot(db: SqliteDatabase, write: SnapshotWrite): SavedSnapshot {
    database.assertInPlace()
    const { payload, base, explicitDeletes = [] } = write
    const writes = writeWorkspaceSnapshotAttempt(db, write, { steps, assets })
    return { db, writes, payload, previous: base?.payload, explicitDeletes }
  }

  function cleanupOrphanReferenceNovelFiles(db: SqliteDatabase): void {
    try {
      const works = statement(db, 'SELECT id FROM reference_works').all()
      referenceTexts.removeOrphans(new Set(works.map(({ id }) => cellText(id).trim())))
    } catch (error) {
      logError('[workspace] reference-novels cleanup failed:', error)
    }
  }

  /** What fails here must not make a committed save look failed. */
  function announceSaved(saved: SavedSnapshot): void {
    try {
      options.setDarkMode(readAppSettingsRow(saved.db).appSettings.darkMode)
    } catch (error) {
      logError('[workspace] after-save step failed:', error)
    }
    cleanupOrphanReferenceNovelFiles(saved.db)
    steps.afterSave(saved)
  }

  function writeOfPage(db: SqliteDatabase, page: PageState, received: unknown, write: SnapshotWrite): SavedSnapshot {
    const saved = writeSnapshot(db, {
      ...write,
      replacedBodies: replacedBodies(page, received),
      savedMeanwhile: savedMeanwhile(page, received),
    })
    const claimed = readReplacedBodies(received)
    for (const { table, row } of saved.writes) {
      if (table !== TABLES.chapters || row.content === undefined) continue
      const key = chapterKey(cellText(row.project_id), cellText(row.id))
      noteBodyWritten(page, key, cellText(row.content), claimed.get(key))
    }
    return saved
  }

  /** Writes what the page changed. Its publications up to `serial` are older than this payload. */
  function savePage(db: SqliteDatabase, page: PageState, received: unknown, serial: number): SavedSnapshot {
    const base = baseOfPayload(page, received)
    const payload = normalizeReceivedPayload(received, base)
    const saved = writeOfPage(db, page, received, {
      payload,
      base,
      explicitDeletes: readExplicitCloudDeletes(received),
      overwritten: [...readOverwrittenTexts(received), ...unheardTexts(page, received, payload)],
      isBehind: unheardPatches(page, received).length > 0,
    })
    page.base = baseOf(payload, base)
    page.receipt = readReceipt(received)
    dropTakenPatches(page, received)
    if (page.publication && page.publication.serial <= serial) page.publication = undefined
    announceSaved({ ...saved, crossedNumbers: readCrossedNumbers(received) })
    const versions = saved.writes.filter(({ kind, table }) => kind === 'insert' && table === TABLES.chapterVersions)
    for (const { row } of versions) {
      const projectId = cellText(row.project_id)
      const isOwn = payload.workspaces[projectId]?.chapterVersions.some(({ id }) => id === row.id)
      if (!isOwn) announceVersions(db, projectId, [cellText(row.id)])
    }
    announceToOthers(db, page, saved.writes)
    return saved
  }

  function writeWhatCanBeWritten(db: SqliteDatabase, page: PageState, received: unknown): void {
    const base = baseOfPayload(page, received)
    const overwritten = readOverwrittenTexts(received)
    const complaint = writeProjectByProject(
      normalizeReceivedPayload(received, base),
      new Set(base?.payload.projects.map(({ id }) => id)),
      (payload) => announceSaved(writeOfPage(db, page, received, { payload, base, overwritten })),
      dataDirectory,
    )
    if (complaint) options.onUnwritable?.(complaint)
  }

  /** Comes before every new base, in which unsaved changes would pass for saved and never be written. */
  function writePublications(db: SqliteDatabase): void {
    for (const page of [...pages.values()].flatMap(statesOf)) {
      if (!page.publication) continue
      try {
        savePage(db, page, page.publication.payload, page.publication.serial)
      } catch (error) {
        // No later try could write it, and keeping it would fail every load.
        if (sqliteErrorKind(error) !== 'constraint') throw error
        logError('[workspace] unsaved changes of a window cannot be written as a whole:', error)
        writeWhatCanBeWritten(db, page, page.publication.payload)
        page.publication = undefined
      }
    }
    // A base is as large as the library.
    for (const windowId of pages.keys()) if (options.isWindowOpen?.(windowId) === false) pages.delete(windowId)
  }

  /** Whether a page may have changes of this book that are not saved, or of any. */
  function isPublished(projectId?: string): boolean {
    const states = [...pages.values()].flatMap(statesOf)
    return states.some(({ publication }) => publication && (!projectId || publication.payload.workspaces[projectId]))
  }

  function pageOf(windowId: string): PageState {
    const page = pages.get(windowId) ?? {}
    pages.set(windowId, page)
    return page
  }

  /** Whether all pages know what a digest is. */
  const takeDigests = () => [...pages.values()].every(({ base, takesDigests }) => !base || takesDigests)

  /**
   * Tells the pages of records that have been written. Each takes them in, and keeps what it has not saved. The page that
   * has written them holds them already.
   */
  function announcePatch(patch: PagePatch, writer?: PageState, saved: readonly SavedRow[] = []): void {
    const receipts = [...pages.values()].flatMap(({ receipt }) => receipt || [])
    const numbered = { ...(takeDigests() ? withVersionDigests(patch) : patch), serial: ++patchSerial, receipts }
    let writerId: string | undefined
    for (const [windowId, page] of pages) {
      if (page === writer) writerId = windowId
      else if (page.base) (page.patches ??= []).push({ ...numbered, saved })
    }
    channels.broadcast('onWorkspacePatch', numbered, writerId === undefined ? {} : { exceptWindowId: writerId })
  }

  function announceNewImages(projectId: string, newImages: NewImages[]): void {
    const isOnShelf = ({ base }: PageState) => base !== undefined && !base.payload.workspaces[projectId]
    if ([...pages.values()].some(isOnShelf)) announcePatch({ projectId, changes: [], newImages })
  }

  /** Without a writer, it is one of the pages that has asked for the writes, and knows of them. */
  function announceToOthers(db: SqliteDatabase, writer: PageState | undefined, writes: readonly RowWrite[]): void {
    const others = [...pages.values()].filter((page) => page !== writer && page.base)
    if (others.length <= (writer ? 0 : 1)) return
    const saved = savedRowsOf(writes)
    for (const patch of patchesOfWrites(db, writes)) announcePatch(patch, writer, saved)
  }

  return {
    /** Raised whenever the host replaces the workspace under the pages. One that never loaded holds 0. */
    generation: options.countFrom ?? 1,
    assets,
    referenceTexts,
    database,
    pages,
    steps,
    pageOf,
    inTurn,
    readInTurn,
    mutate,
    stopWorker,
    writeSnapshot,
    announceSaved,
    savePage,
    writePublications,
    isPublished,
    announcePatch,
    takeDigests,
    announceToOthers,
    getPatchSerial: () => patchSerial,
    flushMutations: () => turns.run(settleBatches),
    forgetOldMutations: createForgetting(database),
  }
}
