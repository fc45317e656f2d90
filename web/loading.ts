import { createGate } from '@shared/async/gate'
import type { AnswerOf, RequestOf } from '@shared/channels'
import type { ChapterMutation } from '@shared/mutations/types'
import { asRecord, finiteNumber, isRecord } from '@shared/values'
import { type PagePatch, withPagePatches } from '@shared/workspace/patch'
import type { WorkspacePayload } from '@shared/workspace/types'
import type { WebContext } from './core/context'
import { askPatiently } from './core/first-reads'
import type { Fence } from './core/session-scope'
import type { createDraftRestoring } from './drafts/restoring'
import { booksWithUnsavedRecords, withUnsavedRecords } from './drafts/unsaved-records'

export const WORKSPACE = '/api/vq-web/workspace'

type Loaded = AnswerOf<'loadWorkspace'>

type LoadRequest = NonNullable<RequestOf<'loadWorkspace'>>

/** A whole workspace, or some records of some books. */
type Saved = Partial<Omit<WorkspacePayload, 'workspaces'>> & { workspaces?: object }

const MOST_NAMED_BOOKS = 200
const NOT_BACK_YET = '上次没能保存的修改还在这个浏览器里，请勿重做，能保存后刷新页面就会回来。这次的原因'

/** An address cannot name any number of books. Without names all are read. */
const inAddress = (projectIds: readonly string[] | undefined) =>
  projectIds && projectIds.length <= MOST_NAMED_BOOKS ? JSON.stringify(projectIds) : undefined

/** A signed-out answer can also come with a good status. */
function isSignedOut(status: number, ...records: unknown[]): boolean {
  const says = ({ authenticated, code }: Record<string, unknown>) =>
    authenticated === false || code === 'UNAUTHORIZED' || code === 'UNAUTHENTICATED'
  return status === 401 || records.some((record) => says(asRecord(record)))
}

interface LoadingOptions {
  restoreDrafts: ReturnType<typeof createDraftRestoring>
  sendDrafts(mutations: ChapterMutation[]): void
}

/** Brings the works into the page, and again whenever it may have missed something. */
export function createWorkspaceLoading(context: WebContext, { restoreDrafts, sendDrafts }: LoadingOptions) {
  const { request, dataOf, failure, failed, staleResult, queryString, captureFence, isFenceValid, notify } = context
  /** The load that the page's works come from. The backend measures a save against that one only. */
  let currentLoad = ''
  /**
   * One load at a time: a book that came between the request for all and its answer would be missing in that, and pass
   * for one that the page has made.
   */
  let turns = createGate(1)
  let waiting: Promise<void> | undefined
  /** The books that the page may hold. */
  const books = new Set<string>()
  /** How many of the host's changes the page holds. */
  let heldChanges = 0
  /** How many batches of chapter changes are saved. That is done whatever load the page goes on from. */
  let savedBatches = 0

  const stale = () => ({ ...staleResult(), payload: null })

  function noteChanges(count: unknown): void {
    heldChanges = Math.max(heldChanges, finiteNumber(count) ?? 0)
  }

  async function read(query: Record<string, unknown>, fence: Fence): Promise<Loaded> {
    if (!isFenceValid(fence)) return stale()
    const savedBefore = savedBatches
    const ask = () => request(`${WORKSPACE}?${queryString(query)}`, 'GET', undefined, undefined, fence)
    // A page without its works can save nothing.
    const answer = await (currentLoad ? ask() : askPatiently(ask))
    if (!isFenceValid(fence)) return stale()
    // The answer may be older than what was saved meanwhile, and the page would go back to that state.
    if (query.loadId && savedBatches > savedBefore) return read(query, fence)
    const body = asRecord(dataOf(answer.data))
    if (isSignedOut(answer.status, answer.data, body)) {
      // The store takes an empty record for a workspace without works.
      return { success: true, payload: {} as WorkspacePayload, bootstrapVersion: 2, cloudSyncGeneration: 0 }
    }
    if (!answer.ok) return { ...failure(answer), payload: null }
    // A page that takes over only a part may still lack others.
    if (query.loadId) noteChanges(body.workspaceChanges)
    return {
      success: true,
      payload: asRecord('payload' in body ? body.payload : body) as unknown as WorkspacePayload,
      bootstrapVersion: body.bootstrapVersion === 1 ? 1 : 2,
      cloudSyncGeneration: finiteNumber(body.cloudSyncGeneration) ?? 0,
      patchSerial: finiteNumber(body.patchSerial),
    }
  }

  function noteBooks({ workspaces }: Saved): void {
    for (const projectId of Object.keys(workspaces ?? {})) books.add(projectId)
  }

  async function saveWorkspace(payload: Saved, loadId = currentLoad) {
    noteBooks(payload)
    return request(WORKSPACE, 'POST', { action: 'saveWorkspace', payload, loadId }, null)
  }

  /** `isWhole`: the load brings all books that have something to be laid over them. */
  async function withDrafts(loaded: Loaded, loadId: string, fence: Fence, isWhole: boolean): Promise<Loaded> {
    const identity = context.identity()
    if (!loaded.success || !identity || !isRecord(loaded.payload.workspaces)) return loaded
    const { cloudSyncGeneration, patchSerial } = loaded
    let refusal = ''
    async function save(works: Saved): Promise<boolean> {
      const { __coldChapterIds } = loaded.payload ?? {}
      const envelope = { __cloudSyncGeneration: cloudSyncGeneration, __patchSerial: patchSerial, __coldChapterIds }
      const answer = await saveWorkspace({ ...envelope, ...works }, loadId)
      refusal = answer.ok ? '' : failure(answer).error
      return answer.ok && asRecord(dataOf(answer.data)).skipped !== true
    }
    const current = isWhole ? await withUnsavedRecords(identity, loaded.payload, save) : loaded.payload
    const notice = refusal && `${NOT_BACK_YET}：${refusal}`
    const { payload, batches } = await restoreDrafts(identity, current, fence, (workspaces) => save({ workspaces }))
    // Once the page has taken them over.
    if (isFenceValid(fence)) setTimeout(() => isFenceValid(fence) && batches.forEach(sendDrafts))
    return { ...loaded, payload, ...(notice && { notice }) }
  }

  async function loadShelf(wanted: readonly string[] | undefined, fence: Fence): Promise<Loaded> {
    const loadId = crypto.randomUUID()
    const identity = context.identity()
    const named = wanted && [...wanted, ...(identity ? await booksWithUnsavedRecords(identity) : [])]
    const loaded = await withDrafts(
      await read({ loadId, books: inAddress(named), takesDigests: true }, fence),
      loadId,
      fence,
      true,
    )
    if (!isFenceValid(fence)) return stale()
    currentLoad = loadId
    return loaded
  }

  const loadBook = async (projectId: string | undefined, fence: Fence): Promise<Loaded> =>
    withDrafts(
      await read({ partial: true, projectId, opens: true, takesDigests: true }, fence),
      currentLoad,
      fence,
      false,
    )

  async function loadWorkspace({
    partial,
    projectId,
    opens,
    books: wanted,
    takesDigests,
  }: LoadRequest = {}): Promise<Loaded> {
    const fence = captureFence()
    // Of a book that it holds, the page takes single records.
    if (partial && !opens) return read({ partial, projectId, takesDigests }, fence)
    try {
      const loaded = await turns.run(() => (partial ? loadBook(projectId, fence) : loadShelf(wanted, fence)))
      if (!isFenceValid(fence)) return stale()
      if (loaded.success) noteBooks(loaded.payload)
      return loaded
    } catch (error) {
      return isFenceValid(fence) ? { ...failed(error), payload: null } : stale()
    }
  }

  /** The page keeps what it has not saved, so drafts have no part in this. */
  async function loadOnceMore(fence: Fence): Promise<void> {
    const loadId = crypto.randomUUID()
    const told: PagePatch[] = []
    const stop = context.subscribe<PagePatch>('onWorkspacePatch', (patch) => told.push(patch))
    const loaded = await read({ loadId, books: inAddress([...books]), takesDigests: true }, fence).finally(stop)
    if (!loaded.success || !isFenceValid(fence) || !loaded.payload.projects) return
    const { cloudSyncGeneration, patchSerial = 0 } = loaded
    // The page has taken them in and says so, and its next save would undo them.
    const payload = withPagePatches(
      loaded.payload,
      told.filter(({ serial = 0 }) => serial > patchSerial),
    )
    currentLoad = loadId
    notify('onWorkspaceSync', { ...payload, __cloudSyncGeneration: cloudSyncGeneration, __patchSerial: patchSerial })
  }

  /** Resolves when the page has a workspace that was read after this call. */
  function loadAnew(): Promise<void> {
    const fence = captureFence()
    waiting ??= turns.run(() => {
      waiting = undefined
      return loadOnceMore(fence)
    })
    return waiting
  }

  context.onSessionReset(() => {
    currentLoad = ''
    heldChanges = 0
    books.clear()
    turns = createGate(1)
    waiting = undefined
  })

  return {
    loadWorkspace,
    loadAnew,
    saveWorkspace,
    noteChanges,
    noteSavedBatch: () => void savedBatches++,
    /** What the page was told of while it did not listen, it reads anew. */
    catchUp(others: unknown, all = others): void {
      const count = finiteNumber(others)
      if (!currentLoad || !count) return
      if (count > heldChanges) void loadAnew().catch(() => {})
      else noteChanges(all)
    },
    /** '' before the first load. */
    currentLoad: () => currentLoad,
  }
}
