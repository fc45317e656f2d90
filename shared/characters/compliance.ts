import { asRecord, choice, isRecord, trimmedText, type UnknownRecord } from '@shared/values'
import { type CharacterAssetCompliance, type CharacterAssetComplianceEntry, COMPLIANCE_STATUSES } from './types'

function readEntry(stored: UnknownRecord): CharacterAssetComplianceEntry {
  const entry: CharacterAssetComplianceEntry = {
    status: choice(trimmedText(stored.status).toLowerCase(), COMPLIANCE_STATUSES, 'pending'),
  }
  for (const field of ['assetId', 'checkedAt', 'errorMessage'] as const) {
    const text = trimmedText(stored[field])
    if (text) entry[field] = text
  }
  return entry
}

/** Each verdict is about an asset that the provider has taken. Where the request failed, nobody has judged the picture. */
export const isFailedRequest = ({ status, assetId }: CharacterAssetComplianceEntry) => status === 'failed' && !assetId

export function normalizeCharacterAssetCompliance(value: unknown): CharacterAssetCompliance {
  const entries = Object.entries(asRecord(value)).flatMap(([image, stored]) =>
    image.trim() && isRecord(stored) ? [[image, readEntry(stored)] as const] : [],
  )
  return Object.fromEntries(entries.filter(([, entry]) => !isFailedRequest(entry)))
}
