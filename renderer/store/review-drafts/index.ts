// The review drafts of all projects. They are shown from memory, and each change is stored by a page worker.
import {
  type AssetExtractionReview,
  allocateExtractionReviewIds,
  assetExtractionReviewEngine,
  isEmptyReview,
  type ReviewOf,
} from '@shared/extraction/review/draft'
import { type AssetExtractionType, assetExtractionTypes } from '@shared/extraction/types'
import { errorMessage, frozenInTests } from '@shared/values'
import { computed, shallowRef } from 'vue'
import type { StoreCore } from '../core'
import { arrangeReviews, readStoredReviews } from './loading'
import type { ReviewAnswer, ReviewReply, ReviewRequest, ReviewWrite } from './messages'

interface Waiting {
  resolve(answer: ReviewAnswer): void
  reject(error: Error): void
}

/** The worker starts with the first request, and anew with the first after it has failed. */
function createReviewStorageClient() {
  const waiting = new Map<number, Waiting>()
  let worker: Worker | undefined
  let lastId = 0

  function fail(text: string): void {
    worker?.terminate()
    worker = undefined
    for (const { reject } of waiting.values()) reject(new Error(text))
    waiting.clear()
  }

  function start(): Worker {
    const started = new Worker(new URL('./assetExtractionReview.worker.ts', import.meta.url), { type: 'module' })
    started.onmessage = ({ data: reply }: MessageEvent<ReviewReply>) => {
      const request = waiting.get(reply.id)
      waiting.delete(reply.id)
      if (reply.success) request?.resolve(reply)
      else request?.reject(new Error(reply.error || '候选审核草稿保存失败'))
    }
    started.onerror = ({ message }) => fail(message || '候选审核存储 Worker 不可用')
    started.onmessageerror = () => fail('候选审核存储响应无法读取')
    return started
  }

  return (request: ReviewRequest): Promise<ReviewAnswer> =>
    new Promise((resolve, reject) => {
      const id = ++lastId
      worker ??= start()
      worker.postMessage({ ...snapshotAssetExtractionReviewValue(request), id })
      waiting.set(id, { resolve, reject })
    })
}

/** A reactive proxy anywhere inside would make the message fail. */
const snapshotAssetExtractionReviewValue = (value: object): object => JSON.parse(JSON.stringify(value))

export type ReviewDrafts = ReturnType<typeof createReviewDrafts>

function without<T>(map: Record<string, T>, key: string): Record<string, T> {
  const { [key]: _removed, ...others } = map
  return others
}

function createReviewStorage({ workspaces, persistence }: StoreCore) {
  const request = createReviewStorageClient()
  /** The last failure of `load`, or of a save by `<type>:<project>`. */
  const errors = shallowRef<Record<string, string>>({})
  const stored = new WeakSet<AssetExtractionReview>()

  async function recorded(key: string, work: () => Promise<void>): Promise<void> {
    try {
      await work()
      if (key in errors.value) errors.value = without(errors.value, key)
    } catch (error) {
      errors.value = { ...errors.value, [key]: errorMessage(error) }
      throw error
    }
  }

  async function persist(write: ReviewWrite): Promise<void> {
    const { operation, assetType, projectId, review } = write
    if (operation === 'put' && !workspaces.findProject(projectId)) throw new Error('项目已删除，停止保存审核草稿')
    await recorded(`${assetType}:${projectId}`, async () => {
      // A draft goes only when the assets that were made of it are on disk.
      if (operation === 'delete') {
        const saved = await persistence.persistWorkspace()
        if (!saved.success) throw new Error(saved.error || '图谱保存失败，审核草稿已保留')
      }
      await request({ ...write, engine: write.engine ?? assetExtractionReviewEngine(review) })
      if (review) stored.add(review)
    })
  }

  return { request, errors, stored, recorded, persist }
}

function createShelf<Type extends AssetExtractionType>(
  assetType: Type,
  { state: { selectedProjectId } }: StoreCore,
  storage: ReturnType<typeof createReviewStorage>,
) {
  type Draft = ReviewOf[Type]
  const drafts = shallowRef<Record<string, Draft>>({})
  let deferred = new Map<string, Draft>()

  return {
    current: computed((): Draft | undefined => drafts.value[selectedProjectId.value]),
    of: (projectId: string): Draft | undefined => drafts.value[projectId],

    take(legacy: Record<string, Draft>, shared: Record<string, Draft>): void {
      const arranged = arrangeReviews(drafts.value, legacy, shared)
      for (const draft of Object.values(shared)) storage.stored.add(draft)
      deferred = arranged.deferred
      drafts.value = frozenInTests(arranged.visible)
    },

    /** Shows the draft at once, its candidates with their ids, and resolves when it is stored. */
    update(draft: Draft): Promise<void> {
      const { projectId } = draft
      const requestId = drafts.value[projectId]?.requestId ?? Date.now()
      const review = allocateExtractionReviewIds(assetType, { ...draft, requestId })
      drafts.value = frozenInTests({ ...drafts.value, [projectId]: review })
      return storage.persist({ operation: 'put', assetType, projectId, review })
    },

    async clear(requestId: number, projectId = selectedProjectId.value): Promise<void> {
      const isShown = () => drafts.value[projectId]?.requestId === requestId
      if (!isShown()) return
      const engine = assetExtractionReviewEngine(drafts.value[projectId])
      await storage.persist({ operation: 'delete', assetType, projectId, engine })
      if (!isShown()) return
      const next = deferred.get(projectId)
      deferred.delete(projectId)
      drafts.value = next ? { ...drafts.value, [projectId]: next } : without(drafts.value, projectId)
    },

    forget(projectId: string): void {
      deferred.delete(projectId)
      drafts.value = without(drafts.value, projectId)
    },
  }
}

export function createReviewDrafts(core: StoreCore) {
  const storage = createReviewStorage(core)
  const characters = createShelf('characters', core, storage)
  const scenes = createShelf('scenes', core, storage)
  const props = createShelf('props', core, storage)
  const shelves = { characters, scenes, props }
  let load: Promise<void> | undefined

  function ensureAssetExtractionReviewsLoaded(): Promise<void> {
    load ??= storage
      .recorded('load', async () => {
        const { legacy, shared } = await readStoredReviews(storage.request)
        characters.take(legacy.characters, shared.characters)
        scenes.take(legacy.scenes, shared.scenes)
        props.take(legacy.props, shared.props)
      })
      .catch((error) => {
        load = undefined
        throw error
      })
    return load
  }

  /** The open project's draft of a type, unless it has nothing in it. */
  function waitingExtractionReview(assetType: AssetExtractionType): AssetExtractionReview | undefined {
    const draft = shelves[assetType].current.value
    return draft && !isEmptyReview(draft) ? draft : undefined
  }

  function hasPersistedAssetExtractionDraft(assetType: AssetExtractionType, projectId: string, jobId: string): boolean {
    const draft = shelves[assetType].of(projectId)
    return draft?.runId === jobId && storage.stored.has(draft)
  }

  async function retryAssetExtractionDraftSave(assetType: AssetExtractionType, projectId: string, jobId: string) {
    const review = shelves[assetType].current.value
    if (review?.projectId !== projectId || review.runId !== jobId) throw new Error('审核草稿已切换，请重新打开来源任务')
    await storage.persist({ operation: 'put', assetType, projectId, review })
  }

  async function cleanupDeletedProjectReviewDrafts(projectIds: readonly string[]): Promise<void> {
    await ensureAssetExtractionReviewsLoaded()
    if (projectIds.some((id) => !id || core.workspaces.findProject(id)))
      throw new Error('项目尚未删除，不能清理审核草稿')
    const slots = [...new Set(projectIds)].flatMap((projectId) =>
      assetExtractionTypes.map((assetType) => ({ assetType, projectId })),
    )
    for (const slot of slots) await storage.request({ operation: 'delete', engine: 'all', ...slot })
    for (const { assetType, projectId } of slots) shelves[assetType].forget(projectId)
  }

  return {
    fulltextCharacterExtractionReview: characters.current,
    updateFulltextCharacterExtractionReview: characters.update,
    clearFulltextCharacterExtractionReview: characters.clear,
    fulltextSceneExtractionReview: scenes.current,
    updateFulltextSceneExtractionReview: scenes.update,
    clearFulltextSceneExtractionReview: scenes.clear,
    fulltextPropExtractionReview: props.current,
    updateFulltextPropExtractionReview: props.update,
    clearFulltextPropExtractionReview: props.clear,
    assetExtractionReviewStorageErrors: storage.errors,
    ensureAssetExtractionReviewsLoaded,
    waitingExtractionReview,
    hasPersistedAssetExtractionDraft,
    retryAssetExtractionDraftSave,
    cleanupDeletedProjectReviewDrafts,
  }
}
