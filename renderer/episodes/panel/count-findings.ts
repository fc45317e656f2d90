import { normalizeSearchValue } from '@shared/text/search'
import type { EpisodeAssetAuditResult } from '../audit-types'

/** Somebody who is missing counts once, however many lines, segments and names speak of them. */
export function countFindings({ issues, segments }: EpisodeAssetAuditResult): number {
  const mentions = segments.flatMap(({ unresolvedAssetMentions }) => unresolvedAssetMentions)
  const named = [...issues, ...mentions.map((mention) => ({ ...mention, name: mention.mentionName }))]
  const missing = new Set(
    named.map(({ name, candidateAssetIds: [id, ...others] }) =>
      id && !others.length ? id : normalizeSearchValue(name),
    ),
  )
  return segments.reduce((sum, { changes }) => sum + changes.length, missing.size)
}
