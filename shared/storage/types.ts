export const WHOLE_STORAGE_CLEANUPS = [
  'safe-cache',
  'old-backups',
  'database',
  'deleted-projects',
  'deleted-pictures',
  'removed-cards',
  'ended-jobs',
] as const

/** Removed cards and ended jobs are not offered for a clean-up any sooner. */
export const DAYS_BEFORE_CLEANUP = 30

export type WholeStorageCleanup = (typeof WHOLE_STORAGE_CLEANUPS)[number]

export type StorageCleanupRequest = { kind: WholeStorageCleanup } | { kind: 'project-cache'; projectId: string }

export const STORAGE_FOLDERS = ['data', 'backups'] as const

export type StorageFolder = (typeof STORAGE_FOLDERS)[number]

export interface StorageProjectUsage {
  id: string
  title: string
  fileBytes: number
  /** What removing its files frees. */
  reclaimableBytes: number
  /** The browser caches of its canvas sessions that no window uses. */
  cacheBytes: number
  partitions: string[]
  cacheProtected: boolean
  pendingSessionCleanup: boolean
}

/** Every figure is allocated disk space, a file with several links counted once. */
export interface StorageOverview {
  root: string
  scannedAt: string
  totalBytes: number
  /** Null when the volume cannot be asked. */
  freeBytes: number | null
  safeCacheBytes: number
  backupBytes: number
  oldBackupBytes: number
  browserCacheBytes: number
  protectedBytes: number
  databaseReclaimableBytes: number
  files: number
  /** Largest first. */
  projects: StorageProjectUsage[]
  deletedProjects: StorageProjectUsage[]
  deletedProjectBytes: number
  /** Of pictures that were deleted and that nothing shows any more. Backups may hold them too. */
  deletedPictureBytes: number
  /** Of what canvas cards have made that were removed long ago. Backups may hold it too. */
  removedCardBytes: number
  /** Of long-text jobs that ended long ago, roughly. */
  endedJobBytes: number
  partitions: string[]
  warnings: string[]
}

export interface StorageCleanupResult {
  removedFiles: number
  reclaimedBytes: number
  freeBytesBefore: number | null
  freeBytesAfter: number | null
  warnings: string[]
  deletedProjectIds?: string[]
  /** Some session folders are left for the next start. */
  pendingSessionCleanup?: boolean
}
