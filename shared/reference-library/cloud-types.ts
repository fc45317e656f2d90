import type { AdaptationRun } from '@shared/adaptation/run-types'
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'

/** A book of the shared deconstruction library, as the cloud describes it: only its id is certain. */
export interface DeconstructionCatalogEntry {
  cloudBookId: string
  title?: string
  source?: string
  fileName?: string
  /** "deleted" for a book that was taken down. */
  status?: string
  /** Whether the account that asks has uploaded it, and so may take it down. */
  isOwn?: boolean
  summary?: string
  hasFingerprint?: boolean
  documentCount?: number
  chunkCount?: number
  characterCount?: number
  /** In bytes. */
  packageSize?: number
  originalAttachment?: { exists?: boolean }
  updatedAt?: string
}

/** A reference work with the documents made from it. */
export interface DeconstructedWork {
  referenceWork: ReferenceWork
  knowledgeDocuments: KnowledgeDocument[]
}

/** A work with its adaptation, which others can continue. */
export interface AdaptedWork {
  run: AdaptationRun
  referenceWork: ReferenceWork
  knowledgeDocuments?: KnowledgeDocument[]
}

export interface DeconstructionUploadResult {
  cloudBookId: string
  contentHash: string
  originalUploaded: boolean
  /** Empty, and the size 0, when no raw text is kept here. */
  originalHash: string
  originalSize: number
  hasFingerprint: boolean
  fingerprintCount: number
}

/** Says that a work was uploaded, with these documents. */
export interface DeconstructionCloudNotice {
  referenceWorkId: string
  remoteBookId: string
  remoteHash: string
  documentIds: string[]
  hasOriginalAttachment: boolean
  originalAttachmentHash: string
  originalAttachmentSize: number
  hasFingerprint: boolean
  fingerprintCount: number
  cloudSyncedAt: string
}

export interface DeconstructionOriginalRequest {
  cloudBookId: string
  referenceWorkId: string
  /** Empty when it is not known. */
  expectedHash: string
}
