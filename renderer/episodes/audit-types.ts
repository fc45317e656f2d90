// The two messages between the page and the worker that audits an episode's assets.
import type { EpisodeAssetInventoryItem } from '@shared/episodes/inventory'
import type { AssetKind, EpisodeTexts } from '@shared/episodes/types'
import type { ScriptSplitAssetBinding, ScriptSplitUnresolvedAssetMention } from '@shared/storyboard/units/bindings'
import type { ScriptSplitProductionDocumentInput, ScriptSplitProductionUnit } from '@shared/storyboard/units/types'

export type EpisodeAssetAuditEpisode = Omit<EpisodeTexts, 'overrides'>

export interface EpisodeAssetAuditRequest {
  assets: readonly EpisodeAssetInventoryItem[]
  document?: ScriptSplitProductionDocumentInput
  episode: EpisodeAssetAuditEpisode
}

export interface EpisodeAssetReferenceIssue {
  kind: AssetKind
  name: string
  /** The first line of the script with this reference. */
  evidence: string
  reason: 'not-found' | 'ambiguous'
  candidateAssetIds: string[]
}

export interface EpisodeAssetAuditSegment
  extends Pick<ScriptSplitProductionUnit, 'id' | 'number' | 'title' | 'rawBlock'> {
  excerpt: string
  suggestedAssetBindings: ScriptSplitAssetBinding[]
  unresolvedAssetMentions: (ScriptSplitUnresolvedAssetMention & { excerpt: string })[]
  /** What differs from the previous segment and should be checked by a person. */
  changes: string[]
}

export interface EpisodeAssetAuditResult {
  issues: EpisodeAssetReferenceIssue[]
  warnings: string[]
  segments: EpisodeAssetAuditSegment[]
}

/** Holds one of the two. */
export interface EpisodeAssetAuditReply {
  result?: EpisodeAssetAuditResult
  error?: string
}
