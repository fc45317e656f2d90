import { sha256Hex } from '@shared/text/sha256'

/** Whose text of which chapter. */
export interface DraftScope {
  tenantKey: string
  projectId: string
  chapterId: string
  userId: string
}

export interface ChapterDraftRecord extends DraftScope {
  /** Never blank. */
  content: string
  /** Of `content`. */
  draftHash: string
  /** The published text that the draft was started from; 0 when there was none. */
  basePublishedRevision: number
  /** Absent when that text is not known. */
  basePublishedHash?: string
  updatedAt: string
}

export interface PublishedChapter {
  publishedContent: string
  publishedRevision: number
}

export const isRevision = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0

/** Lower-case hexadecimal. */
export const draftDigest = sha256Hex

export const draftKey = ({ tenantKey, projectId, chapterId, userId }: DraftScope) =>
  [tenantKey, projectId, chapterId, userId] as const
