import type { ChapterRecord } from '@shared/chapters/types'
import type { ChapterAssetAssociationOverrides } from '@shared/images/types'
import type { UnknownRecord } from '@shared/values'

export const WORKSPACE_MUTATION_SCHEMA_VERSION = 1
export const MAX_WORKSPACE_MUTATION_BATCH_SIZE = 500

interface MutationEnvelope<EntityType, Payload> {
  schemaVersion: typeof WORKSPACE_MUTATION_SCHEMA_VERSION
  /** Takes effect at most once, so a batch may be sent again after a lost answer. */
  mutationId: string
  projectId: string
  entityType: EntityType
  entityId: string
  op: 'upsert'
  payload: Payload
  baseRevision?: number
  createdAt: string
}

/** The changed fields of one chapter; at least one. */
export type ChapterMutationPayload = Partial<
  Pick<
    ChapterRecord,
    | 'title'
    | 'summary'
    | 'status'
    | 'wordTarget'
    | 'content'
    | 'humanizedContent'
    | 'outlineItemId'
    | 'assetAssociationOverrides'
  >
>

export type ChapterMutation = MutationEnvelope<'chapter', ChapterMutationPayload> & {
  /** The fingerprint of the text that the sender believes to be stored. Any other one is kept as a version. */
  replaces?: string
  /** Likewise of the de-AI text. */
  replacesHumanized?: string
  /** The text with the fingerprint `replaces`, where the host knows it. What others have written beside it stays. */
  replacedText?: string
}

export type ChapterAssetAssociationMutation = MutationEnvelope<
  'chapter_asset_association',
  { chapterId: string; overrides: ChapterAssetAssociationOverrides; updatedAt: string }
> & {
  /** What the sender believes to be stored. What others have stored beside it stays. */
  base?: ChapterAssetAssociationOverrides
}

/** What a page sends. `entityId` is the chapter in both forms. */
export type WorkspaceMutation = ChapterMutation | ChapterAssetAssociationMutation

export type AssetEntityType = 'character' | 'scene_location' | 'prop_item'

export interface AssetMutationPayload {
  name: string
  description?: string
  role?: string
  appearanceDescription?: string
  tags?: string[]
  profile?: UnknownRecord
  assetKind?: string
  type?: string
  familyName?: string
  visualDescription?: string
  importance?: string
  aliases?: string[]
  storyFunction?: string
  currentState?: string
  evidence: { chapterId: string; chapterTitle: string; chapterOrder: number; quote: string }[]
  chapterTitles: string[]
}

/** One card of asset decomposition. It is built inside the host and never crosses a channel. */
export type AssetMutation = MutationEnvelope<AssetEntityType, AssetMutationPayload> & { jobId?: string }

export interface WorkspaceMutationReceipt {
  durableSequence: number
  /** Each of these is committed, by this batch or by an earlier one with the same id. */
  acknowledgedMutationIds: string[]
  /** Versions that keep texts which the senders of the batch had not seen. */
  keptVersionIds?: string[]
  /** Chapters in which such a text stands beside what the senders have changed. */
  joinedChapterIds?: string[]
}
