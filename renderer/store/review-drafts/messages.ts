import type { AssetExtractionReview, ReviewEngine, ReviewsByType } from '@shared/extraction/review/draft'
import type { AssetExtractionType } from '@shared/extraction/types'

export interface ReviewWrite {
  operation: 'put' | 'delete'
  /** `all` goes with `delete` only. */
  engine?: ReviewEngine | 'all'
  assetType: AssetExtractionType
  projectId: string
  review?: AssetExtractionReview
}

export type ReviewRequest = ReviewWrite | { operation: 'list'; engine?: ReviewEngine }

export interface ReviewAnswer {
  reviews?: ReviewsByType
  review?: AssetExtractionReview
}

export type ReviewReply = { id: number } & (({ success: true } & ReviewAnswer) | { success: false; error: string })
