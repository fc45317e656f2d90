import { trimmedText } from '@shared/values'

const DISREGARDED = /[\s"'“”‘’「」『』《》〈〉]/g

/** The form in which the name of an extracted asset is compared with others. The empty form matches nothing. */
export function normalizeAssetCandidateName(name: unknown): string {
  return trimmedText(name).normalize('NFKC').toLowerCase().replace(DISREGARDED, '')
}
