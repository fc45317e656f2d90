import { sha256Hex } from '@shared/text/sha256'
import { asText, type UnknownRecord } from '@shared/values'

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

/** Out of page storage. */
export function readDraftText(stored: UnknownRecord): Omit<ChapterDraftRecord, 'draftHash' | 'updatedAt'> {
  const { basePublishedRevision, basePublishedHash } = stored
  return {
    tenantKey: asText(stored.tenantKey),
    projectId: asText(stored.projectId),
    chapterId: asText(stored.chapterId),
    userId: asText(stored.userId),
    content: asText(stored.content),
    basePublishedRevision: isRevision(basePublishedRevision) ? basePublishedRevision : 0,
    ...(typeof basePublishedHash === 'string' && { basePublishedHash }),
  }
}

/** Lower-case hexadecimal. The browser works it out beside the page, which would stand still over a long chapter. */
export async function draftDigest(text: string): Promise<string> {
  // It refuses to at an address that is not secure.
  if (!globalThis.isSecureContext) return sha256Hex(text)
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('')
}

export const draftKey = ({ tenantKey, projectId, chapterId, userId }: DraftScope) =>
  [tenantKey, projectId, chapterId, userId] as const
