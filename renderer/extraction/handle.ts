import { hasLongTextService } from '@renderer/long-text-decomposition/client'
import type { AssetExtractionType } from '@shared/extraction/types'
import { useJobExtraction } from './job-handle'
import { useRunExtraction } from './run-handle'
import type { AssetExtractionHandle, ExtractionReview } from './types'

/** Where the long-text service is, the panels start its jobs. Elsewhere they start runs. */
export const unifiedAssetExtractionEnabled = hasLongTextService

export function useResumableAssetExtraction(
  assetType: AssetExtractionType,
  publish: ExtractionReview['publish'],
): AssetExtractionHandle {
  return (unifiedAssetExtractionEnabled() ? useJobExtraction : useRunExtraction)(assetType, publish)
}
