import type { CloudOwnerType } from '@shared/cloud/project-sync'
import type { CloudReportedConflict, ImportLocalProjectAnswer } from './wire'

/** What one run of the automatic sync has done, in all projects that it worked on. */
export interface WorkspaceCloudAutoSyncSummary {
  /** Changes written here. */
  pulled: number
  /** Changes that the cloud has taken. */
  pushed: number
  conflicts: number
  /** Projects that were left out. */
  skipped: number
  errors: { projectId: string; error: string }[]
  warnings: { projectId: string; warning: string }[]
}

export interface CloudPullOutcome {
  applied: number
  skipped: number
  hasMore: false
  nextCursor: string
  nextRevision: number
  conflicts: CloudReportedConflict[]
}

export interface CloudPushOutcome {
  /** How many changes the cloud has taken. */
  pushed: number
  conflicts: CloudReportedConflict[]
  /** Why the rest was not sent. */
  error?: string
  /** The cloud's last answer. */
  push?: { cloudProjectId: string; revision: number }
}

/** The comparison of the local episodes with what the cloud gives back. */
export interface CanonicalChapterManifest {
  verified: boolean
  localChapterCount: number
  localWordCount: number
  remoteChapterCount: number
  remoteWordCount: number
  /** Not in the cloud. */
  missingCount: number
  changedCount: number
  /** In the cloud only. */
  extraCount: number
}

/** A file that has not fully reached the cloud. */
export interface WorkspaceCloudAssetIntegrityIssue {
  projectId: string
  /** The record that must not go before the file; empty when none has to wait. */
  entityType: string
  entityId: string
  kind: string
  localPath: string
  reason: 'cloud-record-missing' | 'cloud-record-invalid' | 'source-missing'
  localFileExists: boolean
}

export interface CloudImportOutcome {
  import: Partial<ImportLocalProjectAnswer>
  /** The cloud already had an import of this project, and it was taken over. */
  recoveredExistingImport?: boolean
  chapterVerification: CanonicalChapterManifest
  pendingAssetIssues: WorkspaceCloudAssetIntegrityIssue[]
  conflicts?: CloudReportedConflict[]
}

/** What was forgotten of a team's project before the cloud's word was taken for it. */
export interface CloudAuthoritativePullPreparation {
  cloudProjectId: string
  ownerType: CloudOwnerType
  retiredOutboxOperations: number
  clearedAutomaticEntities: number
  resolvedConflicts: number
  clearedImagePublications: number
  /** Chapters, versions and documents that were edited here. They stay. */
  preservedDraftEntities: number
}

export interface CloudResetOutcome extends CloudAuthoritativePullPreparation {
  backupPath: string
  /** Not the user data were backed up, but the database alone. */
  backupSkipped: boolean
  applied: number
  /** What went because the cloud does not have it. */
  removedLocalEntities: number
}
