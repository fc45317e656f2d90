/** How one chapter of a team's work stands against its formal text in the cloud. */
export interface CanonicalChapterSyncStatus {
  projectId: string
  chapterId: string
  state: 'syncing' | 'conflict' | 'error' | 'synced'
  localSaved: true
  /** 0 when the cloud has never had it. */
  cloudRevision: number
  /** '' when the cloud has never had it. */
  lastSyncedAt: string
  error?: string
}

export interface ListedCanonicalChapterSyncStatus extends CanonicalChapterSyncStatus {
  title: string
}
