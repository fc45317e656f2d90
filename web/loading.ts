import type { AnswerOf, RequestOf } from '@shared/channels'
import type { ChapterMutation } from '@shared/mutations/types'
import { asRecord, finiteNumber, isRecord } from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'
import type { WebContext } from './core/context'
import type { Fence } from './core/session-scope'
import type { createDraftRestoring } from './drafts/restoring'
import { withUnsavedRecords } from './drafts/unsaved-records'

export const WORKSPACE = '/api/vq-web/workspace'

type Loaded = AnswerOf<'loadWorkspace'>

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
  let loadingAnew: Promise<unknown> = Promise.resolve()
  let waiting: Promise<void> | undefined
  /** How many of the host's changes the page holds. */
  let heldChanges = 0

  const stale = () => ({ ...staleResult(), payload: null })

  function noteChanges(count: unknown): void {
    heldChanges = Math.max(heldChanges, finiteNumber(count) ?? 0)
  }

  async function read(query: Record<string, unknown>, fence: Fence): Promise<Loaded> {
    if (!isFenceValid(fence)) return stale()
    const answer = await request(`${WORKSPACE}?${queryString(query)}`, 'GET', undefined, undefined, fence)
    if (!isFenceValid(fence)) return stale()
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

  async function saveWorkspace(payload: object, loadId = currentLoad) {
    return request(WORKSPACE, 'POST', { action: 'saveWorkspace', payload, loadId }, null)
  }

  async function withDrafts(loaded: Loaded, loadId: string, fence: Fence): Promise<Loaded> {
    const identity = context.identity()
    if (!loaded.success || !identity || !isRecord(loaded.payload.workspaces)) return loaded
    const { cloudSyncGeneration, patchSerial } = loaded
    async function save({ projects, workspaces }: { projects: unknown; workspaces: unknown }): Promise<boolean> {
      const { __coldChapterIds } = loaded.payload ?? {}
      const envelope = { __cloudSyncGeneration: cloudSyncGeneration, __patchSerial: patchSerial, __coldChapterIds }
      const answer = await saveWorkspace({ ...envelope, projects, workspaces }, loadId)
      return answer.ok && asRecord(dataOf(answer.data)).skipped !== true
    }
    const current = await withUnsavedRecords(identity, loaded.payload, save)
    const { payload, batches } = await restoreDrafts(identity, current, fence, (workspaces) =>
      save({ projects: current.projects, workspaces }),
    )
    // Once the page has taken them over.
    if (isFenceValid(fence)) setTimeout(() => isFenceValid(fence) && batches.forEach(sendDrafts))
    return { ...loaded, payload }
  }

  async function loadWorkspace(part: RequestOf<'loadWorkspace'>): Promise<Loaded> {
    const fence = captureFence()
    if (part?.partial) return read({ partial: true, projectId: part.projectId }, fence)
    const loadId = crypto.randomUUID()
    try {
      const loaded = await withDrafts(await read({ loadId }, fence), loadId, fence)
      if (!isFenceValid(fence)) return stale()
      currentLoad = loadId
      return loaded
    } catch (error) {
      return isFenceValid(fence) ? { ...failed(error), payload: null } : stale()
    }
  }

  /** The page keeps what it has not saved, so drafts have no part in this. */
  async function loadOnceMore(): Promise<void> {
    const fence = captureFence()
    const loadId = crypto.randomUUID()
    const loaded = await read({ loadId }, fence)
    if (!loaded.success || !isFenceValid(fence) || !loaded.payload.projects) return
    const { payload, cloudSyncGeneration, patchSerial } = loaded
    currentLoad = loadId
    notify('onWorkspaceSync', { ...payload, __cloudSyncGeneration: cloudSyncGeneration, __patchSerial: patchSerial })
  }

  /** Resolves when the page has a workspace that was read after this call. */
  function loadAnew(): Promise<void> {
    waiting ??= loadingAnew.then(() => {
      waiting = undefined
      const load = loadOnceMore()
      loadingAnew = load.catch(() => {})
      return load
    })
    return waiting
  }

  context.onSessionReset(() => {
    currentLoad = ''
    heldChanges = 0
  })

  return {
    loadWorkspace,
    loadAnew,
    saveWorkspace,
    noteChanges,
    /** What the page was told of while it did not listen, it reads anew. */
    catchUp(count: unknown): void {
      if (currentLoad && (finiteNumber(count) ?? 0) > heldChanges) void loadAnew().catch(() => {})
    },
    /** '' before the first load. */
    currentLoad: () => currentLoad,
  }
}
