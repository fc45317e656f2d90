import type { z } from 'zod'
import type { archiveMigrationSpaceSchema, archiveMigrationTaskSchema } from './archive-migration-protocol'

/** Whose works the archives become, and the migrations that are known there. */
export type ArchiveMigrationSpace = z.infer<typeof archiveMigrationSpaceSchema>
export type ArchiveMigrationTask = z.infer<typeof archiveMigrationTaskSchema>
export type ArchiveMigrationPreview = NonNullable<ArchiveMigrationTask['preview']>

/** A small archive goes in one request. */
const LEGACY_WEB_ARCHIVE_MAX_BYTES = 24 * 2 ** 20

export const fitsLegacyWebArchive = ({ size }: { size: number }) => size > 0 && size <= LEGACY_WEB_ARCHIVE_MAX_BYTES

/** What a browser remembers of the import of a small archive until the author has seen how it ended. */
export type LegacyImportState =
  | { status: 'none' }
  | {
      status: 'pending'
      /** The account that has started it. */
      actorScope?: string
      clientRequestId?: string
      fileName?: string
      fileSize?: number
      fileLastModified?: number
      fileSha256?: string
    }
  | { status: 'succeeded'; projectId: string; actorScope?: string }
