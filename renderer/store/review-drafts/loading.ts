import {
  type AssetExtractionReview,
  allocateExtractionReviewIds,
  assetExtractionReviewEngine,
  isEmptyReview,
  noReviews,
  normalizeAssetExtractionReview,
} from '@shared/extraction/review/draft'
import { asRecord, parseJson } from '@shared/values'
import { keptStorage } from '../kept-list'
import type { ReviewAnswer, ReviewRequest } from './messages'

/** Where an earlier version kept the drafts of characters. */
export const CHARACTER_EXTRACTION_REVIEW_STORAGE_KEY = 'vane-character-extraction-reviews'

function readCharacterExtractionReviews(storage: Storage) {
  const stored = asRecord(parseJson(storage.getItem(CHARACTER_EXTRACTION_REVIEW_STORAGE_KEY)))
  return Object.entries(stored).flatMap(([id, value]) => normalizeAssetExtractionReview('characters', id, value) ?? [])
}

export async function readStoredReviews(request: (request: ReviewRequest) => Promise<ReviewAnswer>) {
  const [{ reviews: legacy = noReviews() }, { reviews: shared = noReviews() }] = await Promise.all([
    request({ operation: 'list', engine: 'legacy' }),
    request({ operation: 'list', engine: 'shared' }),
  ])
  for (const review of readCharacterExtractionReviews(localStorage)) {
    const { projectId } = review
    const engine = assetExtractionReviewEngine(review)
    const listed = { legacy, shared }[engine].characters
    if (listed[projectId]) continue
    await request({ operation: 'put', assetType: 'characters', projectId, engine, review })
    listed[projectId] = allocateExtractionReviewIds('characters', review)
  }
  keptStorage.removeItem(CHARACTER_EXTRACTION_REVIEW_STORAGE_KEY)
  return { legacy, shared }
}

/** What is in memory goes before a run's draft, and that before a job's, which then waits behind it. */
export function arrangeReviews<Draft extends AssetExtractionReview>(
  inMemory: Record<string, Draft>,
  legacy: Record<string, Draft>,
  shared: Record<string, Draft>,
) {
  const filled = Object.fromEntries(Object.entries(legacy).filter(([, draft]) => !isEmptyReview(draft)))
  const visible = { ...shared, ...filled, ...inMemory }
  const deferred = Object.entries(shared).filter(([id]) => assetExtractionReviewEngine(visible[id]) === 'legacy')
  return { visible, deferred: new Map(deferred) }
}
