import type { SourceMark } from '@shared/chapters/source-mark'

export const assetExtractionTypes = ['characters', 'scenes', 'props'] as const
export type AssetExtractionType = (typeof assetExtractionTypes)[number]

/** The version of a chapter's text that an extraction read. */
export interface AssetExtractionRecord {
  chapterId: string
  chapterTitle: string
  /** `fingerprintBesideMark` of the text. */
  textHash: string
  sourceMark?: SourceMark
  textLength: number
  extractedAt: string
}

/** By chapter id. */
export type AssetExtractionLedger = Record<string, AssetExtractionRecord>

/** What one automatic import of one asset type did; it keeps a job result from being imported twice. */
export interface AssetAutoReceipt {
  jobId: string
  resultId: string
  targets: { entityId: string; assetId: string }[]
  /** Candidates held back for the user's review, such as `characters.3`. */
  pendingPaths: string[]
  reasons: string[]
  /** The cards that the text tells of without anything new. Older receipts don't say. */
  knownIds?: string[]
}

export type AssetAutoReceiptsByType = Partial<Record<AssetExtractionType, AssetAutoReceipt>>

/** The lists of what is no asset, and comes again with an opening or a detection. */
export const storyMaterialTypes = [
  'organizations',
  'worldviewEntries',
  'characterRelationships',
  'plotThreads',
] as const
export type StoryMaterialType = (typeof storyMaterialTypes)[number]

/** What the author has deleted, with all names that the text or a model may have for it. A tie is named by its type. */
export interface DeletedAsset {
  name: string
  aliases?: readonly string[]
  /** Of a scene: what its family was called. */
  families?: readonly string[]
  /** Of a prop or a setting. */
  type?: string
  /** Of a tie. */
  fromCharacterId?: string
  toCharacterId?: string
  deletedAt: string
}

export type AssetDeletions = Partial<Record<AssetExtractionType | StoryMaterialType, Record<string, DeletedAsset>>>

export interface AssetExtractionState extends Record<AssetExtractionType, AssetExtractionLedger> {
  /** By scope key; present only when there is a receipt. */
  autoReceipts?: Record<string, AssetAutoReceiptsByType>
  /** Whatever the text tells of them, they come back only when the author says so. */
  deleted?: AssetDeletions
}
