import type { AssetExtractionPayload } from '../../extraction/candidates'
import type { AssetExtractionType } from '../../extraction/types'
import type { ReadingScope } from '../reading/card'
import type { MentionKind } from '../registry/types'

export const KIND_OF_TOPIC = { characters: 'character', scenes: 'scene', props: 'prop' } as const

export type PayloadGroup = keyof AssetExtractionPayload

export interface CandidateIdentity {
  /** The group and the row's place in it: "scenes.0". */
  path: string
  entityId: string
  evidenceIds: string[]
  /** A scene's family, or an appearance's character. */
  parentEntityId?: string
  /** The card of the author's that it is, as the model says. */
  knownName?: string
}

/** Entities that share a name, and that nobody has told apart. They wait for the review. */
export interface UnresolvedCluster {
  id: string
  kind: MentionKind
  reason: string
  entityIds: string[]
}

interface AssetReviewSidecar {
  candidateIdentities: CandidateIdentity[]
  unresolvedClusters: UnresolvedCluster[]
  /** Observations that the model left out, and that stand as candidates of their own. */
  ungroupedCount: number
}

/** What the import and the reviews read of a topic's final result. */
export interface AssetReviewData {
  assetPayload: Partial<AssetExtractionPayload>
  assetReviewSidecar: AssetReviewSidecar
  reviewNotes: string[]
  assetReviewWriteEligible: true
}

export interface AssetIntegrationResult extends ReadingScope, AssetReviewData {
  type: 'integration'
  schemaVersion: 1
  topic: AssetExtractionType
  complete: true
  output: Partial<AssetExtractionPayload>
  chunkIds: string[]
}

export const ungroupedNote = (count: number) =>
  count ? [`${count}条未归并观察已保留为独立候选，请在审核时确认身份。`] : []

export const unresolvedNote = (count: number) =>
  count ? [`${count}组身份仍待核对，相关独立候选与原文依据已保留，请审核后决定。`] : []
