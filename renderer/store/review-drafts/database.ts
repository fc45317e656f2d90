// The drafts in IndexedDB. A project has two rows of each type: the live one, and one for a long-text job's draft.
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import {
  allocateExtractionReviewIds,
  assetExtractionReviewEngine,
  noReviews,
  normalizeAssetExtractionReview,
  type ReviewEngine,
} from '@shared/extraction/review/draft'
import { type AssetExtractionType, assetExtractionTypes } from '@shared/extraction/types'
import { errorMessage, isOneOf } from '@shared/values'
import type { ReviewAnswer, ReviewReply, ReviewRequest, ReviewWrite } from './messages'

export const REVIEW_DATABASE = 'plotvane-asset-extraction-reviews'
const REVIEWS = 'reviews'

interface Row {
  key: string
  assetType: AssetExtractionType
  projectId: string
  review: unknown
}

const liveKey = ({ assetType, projectId }: Row | ReviewWrite) => `${assetType}:${projectId}`
const sharedKey = (row: Row | ReviewWrite) => `shared:${liveKey(row)}`

function draftOf({ assetType, projectId, review }: Row | ReviewWrite) {
  const draft = normalizeAssetExtractionReview(assetType, projectId, review)
  return draft && allocateExtractionReviewIds(assetType, draft)
}

/** `work` sends its requests from their callbacks, so that all of them lie in the one transaction. */
function transact<T>(database: IDBDatabase, mode: IDBTransactionMode, work: (store: IDBObjectStore) => T): Promise<T> {
  return new Promise((resolve, reject) => {
    const transaction = database.transaction(REVIEWS, mode, { durability: 'strict' })
    const result = work(transaction.objectStore(REVIEWS))
    transaction.oncomplete = () => resolve(result)
    transaction.onabort = () => reject(transaction.error ?? new Error('候选审核保存事务失败'))
  })
}

function readRow(store: IDBObjectStore, key: string, then: (row: Row | undefined) => void): void {
  const request = store.get(key)
  request.onsuccess = () => then(request.result)
}

async function list(database: IDBDatabase, engine: ReviewEngine): Promise<ReviewAnswer> {
  const rows: Row[] = (await transact(database, 'readonly', (store) => store.getAll())).result
  const keys = new Set(rows.map(({ key }) => key))
  const reviews = noReviews()
  for (const row of rows) {
    if (!isOneOf(row.assetType, assetExtractionTypes) || assetExtractionReviewEngine(row.review) !== engine) continue
    if (engine === 'shared' && row.key === liveKey(row) && keys.has(sharedKey(row))) continue
    const draft = draftOf(row)
    if (draft) reviews[row.assetType][row.projectId] = draft
  }
  return { reviews }
}

async function put(database: IDBDatabase, request: ReviewWrite): Promise<ReviewAnswer> {
  const { assetType, projectId, engine } = request
  const review = draftOf(request)
  if (!review) throw new Error('候选审核草稿无效')
  if (assetExtractionReviewEngine(review) !== engine) throw new Error('候选审核版本与提取任务不匹配')
  await transact(database, 'readwrite', (store) => {
    if (engine === 'shared') return void store.put({ key: sharedKey(request), assetType, projectId, review })
    readRow(store, liveKey(request), (live) => {
      // An earlier version kept a job's draft in the live row. It moves aside instead of being overwritten.
      if (live && assetExtractionReviewEngine(live.review) === 'shared')
        readRow(store, sharedKey(request), (shared) => shared ?? store.put({ ...live, key: sharedKey(request) }))
      store.put({ key: liveKey(request), assetType, projectId, review })
    })
  })
  return { review }
}

async function remove(database: IDBDatabase, request: ReviewWrite): Promise<ReviewAnswer> {
  const { engine } = request
  await transact(database, 'readwrite', (store) => {
    if (engine !== 'legacy') store.delete(sharedKey(request))
    readRow(store, liveKey(request), (live) => {
      if (live && (engine === 'all' || assetExtractionReviewEngine(live.review) === engine)) store.delete(live.key)
    })
  })
  return {}
}

/** Answers requests one at a time, in the order of their arrival. */
export function createReviewDatabase(factory: IDBFactory) {
  const queue = createKeyedSerialQueue()
  let connection: IDBDatabase | undefined

  function openDatabase(): Promise<IDBDatabase> {
    return new Promise((resolve, reject) => {
      const opening = factory.open(REVIEW_DATABASE, 1)
      opening.onupgradeneeded = () => opening.result.createObjectStore(REVIEWS, { keyPath: 'key' })
      opening.onerror = () => reject(opening.error ?? new Error('无法打开候选审核存储'))
      opening.onsuccess = () => {
        const database = opening.result
        database.onclose = database.onversionchange = () => {
          database.close()
          connection = undefined
        }
        resolve(database)
      }
    })
  }

  async function serve(request: ReviewRequest): Promise<ReviewAnswer> {
    const { engine = 'legacy' } = request
    if (!isOneOf(engine, ['legacy', 'shared', ...(request.operation === 'delete' ? ['all'] : [])]))
      throw new Error('候选审核版本无效')
    connection ??= await openDatabase()
    if (request.operation === 'list') return list(connection, request.engine ?? 'legacy')
    if (!isOneOf(request.operation, ['put', 'delete'])) throw new Error('候选审核存储操作无效')
    if (!isOneOf(request.assetType, assetExtractionTypes) || !request.projectId)
      throw new Error('候选审核项目或类型无效')
    return (request.operation === 'put' ? put : remove)(connection, { ...request, engine })
  }

  return ({ id, ...request }: ReviewRequest & { id: number }): Promise<ReviewReply> =>
    queue
      .run(REVIEWS, () => serve(request))
      .then(
        (answer) => ({ id, success: true, ...answer }),
        (error) => ({ id, success: false, error: errorMessage(error) }),
      )
}
