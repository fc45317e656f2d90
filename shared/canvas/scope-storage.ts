import { sha256Hex } from '@shared/text/sha256'

// The canvas host creates these names; the project clean-up and the storage overview find the data by computing them
// again. Earlier versions gave every chapter its own user and partition: the legacy forms still find that data.

export interface CanvasProjectScope {
  projectId: string
}

export interface CanvasChapterScope extends CanvasProjectScope {
  chapterId: string
}

const HASHED_SEGMENT_PREFIX = 'vq-sha256-'
const PLAIN_SEGMENT = /^[a-z0-9][a-z0-9_-]{0,119}$/
const WINDOWS_RESERVED = /^(?:con|prn|aux|nul|(?:com|lpt)[0-9¹²³])(?:\.|$)/i

function digestAsUuid(text: string): string {
  const hex = sha256Hex(text)
  const variant = ((Number.parseInt(hex.slice(16, 18), 16) & 0x3f) | 0x80).toString(16)
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-${variant}${hex.slice(18, 20)}-${hex.slice(20, 32)}`
}

function digestAsPartition(text: string): string {
  return `persist:vq-canvas-${sha256Hex(text).slice(0, 32)}`
}

/** The text of `dataRoot` is hashed as it stands: a resolved or re-cased path to the same folder names another user. */
export function stableVqCanvasUserId(dataRoot: string, { projectId }: CanvasProjectScope): string {
  return digestAsUuid(`vq-canvas-user:v3:${dataRoot}\0${projectId}`)
}

export function stableVqCanvasLegacyUserId(dataRoot: string, { projectId, chapterId }: CanvasChapterScope): string {
  return digestAsUuid(`vq-canvas-user:v2:${dataRoot}\0${projectId}\0${chapterId}`)
}

/** Begins the names of the folders that a migration into this user's library keeps beside it. */
export const canvasMigrationPrefix = (userId: string) => `.migration-${userId}-`

export function stableVqCanvasSessionPartition({ projectId }: CanvasProjectScope): string {
  return digestAsPartition(`vq-canvas-session:v2:${projectId}`)
}

export function stableVqCanvasLegacySessionPartition({ projectId, chapterId }: CanvasChapterScope): string {
  return digestAsPartition(`vq-canvas-session:v1\0${projectId}\0${chapterId}`)
}

export function windowsReservedPathSegment(segment: string): boolean {
  return WINDOWS_RESERVED.test(segment)
}

/** A file name that is safe everywhere and that no two values share, even where letter case is ignored. */
export function vqCanvasImportSegment(value: string, kind: 'project' | 'image'): string {
  const isPlain =
    PLAIN_SEGMENT.test(value) && !windowsReservedPathSegment(value) && !value.startsWith(HASHED_SEGMENT_PREFIX)
  return isPlain ? value : `${HASHED_SEGMENT_PREFIX}${kind}-${sha256Hex(JSON.stringify(value))}`
}

/** May give `.` or `..`: a path built from it must still pass the managed path boundary. */
export function legacyVqCanvasImportSegment(value: string, fallback: string): string {
  const segment = value.trim().replace(/[^\w.-]+/g, '-')
  return segment.replace(/^-+|-+$/g, '') || fallback
}
