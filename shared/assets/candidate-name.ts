import { toSimplified } from '@shared/text/script'
import { trimmedText } from '@shared/values'

const DISREGARDED = /[\s"'“”‘’「」『』《》〈〉]/g

/** The form in which the name of an extracted asset is compared with others. The empty form matches nothing. */
export function normalizeAssetCandidateName(name: unknown): string {
  return toSimplified(trimmedText(name).normalize('NFKC').toLowerCase().replace(DISREGARDED, ''))
}

/** Models put a name in quotation marks because the text does. */
export function unquotedName(name: string): string {
  return /^[“"「『](.+)[”"」』]$/.exec(name)?.[1] ?? name
}
