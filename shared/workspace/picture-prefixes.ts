import { asText, type UnknownRecord } from '@shared/values'

export const PICTURE_PREFIXES = ['characterUnifiedPrefix', 'sceneUnifiedPrefix', 'propUnifiedPrefix'] as const

/** What its author has emptied. Unlike one that was never written it travels, or other machines would bring the old one back. */
export const EMPTIED_PREFIX = ' '

/** Those of a record that are written. An empty one travels nowhere: versions that know none leave them all out. */
export function filledPicturePrefixes(
  record: UnknownRecord,
): Partial<Record<(typeof PICTURE_PREFIXES)[number], string>> {
  const filled = PICTURE_PREFIXES.flatMap((field) => (asText(record[field]) ? [[field, asText(record[field])]] : []))
  return Object.fromEntries(filled)
}
