export interface CanonicalChapterPublicationIssue {
  code: 'empty-content' | 'empty-project' | 'duplicate-id' | 'duplicate-episode' | 'episode-gap'
  chapterId?: string
  title?: string
  message: string
}

export interface CanonicalChapterPublicationChange {
  chapterId: string
  title: string
  action: 'create' | 'update' | 'delete'
}

/** What publishing the whole book would do. The user confirms exactly this, by its hash. */
export interface CanonicalChapterPublicationSummary {
  projectId: string
  cloudProjectId: string
  baseRevision: number
  planHash: string
  localChapterCount: number
  localWordCount: number
  remoteChapterCount: number
  remoteWordCount: number
  createCount: number
  updateCount: number
  deleteCount: number
  unchangedCount: number
  /** The chapters stand in another order than in the cloud. The order goes along, also without any change. */
  orderChanged: boolean
  /** Volumes have names that the team does not have yet. They go along like the order. */
  volumesRenamed: boolean
  /** Without a blocking issue. */
  canPublish: boolean
  blockingIssues: CanonicalChapterPublicationIssue[]
  warnings: string[]
  changes: CanonicalChapterPublicationChange[]
}

export interface CanonicalChapterPublicationResult {
  projectId: string
  cloudProjectId: string
  planHash: string
  /** Created or updated. */
  publishedCount: number
  deletedCount: number
  /** Conflicts settle themselves when they arrive. */
  conflictCount: 0
  /** The cloud was read again, and holds the book as it was published. */
  verified: boolean
  finalRemoteChapterCount: number
  finalRemoteWordCount: number
  remainingChangeCount: number
  issues: string[]
}
