import { asRecord, isRecord, trimmedText } from '@shared/values'
import {
  type AssetAutoReceipt,
  type AssetAutoReceiptsByType,
  type AssetExtractionState,
  type AssetExtractionType,
  assetExtractionTypes,
} from './types'

/** A novel of 3,000 chapters has more than 10,000 props. */
const MAX_TARGETS = 100_000

/** Wide enough for the ids of old and imported assets, yet never a path: an id also names the asset's folder. */
export function isAssetId(value: unknown): value is string {
  return typeof value === 'string' && value === value.trim() && /^(?!\.)[^/\\\p{Cc}]{1,256}$/u.test(value)
}

function isFilledText(value: unknown): boolean {
  return trimmedText(value) !== ''
}

function isListOfFilledTexts(value: unknown): boolean {
  return Array.isArray(value) && value.every(isFilledText)
}

export function validAssetAutoReceipt(value: unknown): value is AssetAutoReceipt {
  return (
    isRecord(value) &&
    isFilledText(value.jobId) &&
    isFilledText(value.resultId) &&
    Array.isArray(value.targets) &&
    value.targets.length <= MAX_TARGETS &&
    value.targets.every((target) => isRecord(target) && isFilledText(target.entityId) && isAssetId(target.assetId)) &&
    isListOfFilledTexts(value.pendingPaths) &&
    isListOfFilledTexts(value.reasons) &&
    (value.knownIds === undefined || isListOfFilledTexts(value.knownIds))
  )
}

export function copyAssetAutoReceipt(receipt: AssetAutoReceipt): AssetAutoReceipt {
  return {
    jobId: receipt.jobId,
    resultId: receipt.resultId,
    targets: receipt.targets.map(({ entityId, assetId }) => ({ entityId, assetId })),
    pendingPaths: [...receipt.pendingPaths],
    reasons: [...receipt.reasons],
    ...(receipt.knownIds && { knownIds: [...receipt.knownIds] }),
  }
}

export function getScopedAssetAutoReceipt(
  state: AssetExtractionState | undefined,
  assetType: AssetExtractionType,
  scope: string,
): AssetAutoReceipt | undefined {
  return state?.autoReceipts?.[scope]?.[assetType]
}

/** Copies of the valid receipts by scope; nothing when there is none. */
export function normalizeAssetAutoReceipts(value: unknown): AssetExtractionState['autoReceipts'] {
  const scopes: Record<string, AssetAutoReceiptsByType> = {}
  for (const [scope, stored] of Object.entries(asRecord(value))) {
    if (!scope.startsWith('[')) continue
    for (const assetType of assetExtractionTypes) {
      const receipt = asRecord(stored)[assetType]
      if (validAssetAutoReceipt(receipt))
        scopes[scope] = { ...scopes[scope], [assetType]: copyAssetAutoReceipt(receipt) }
    }
  }
  return Object.keys(scopes).length ? scopes : undefined
}
