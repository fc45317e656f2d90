/** How the formal text of one chapter stands against the team's. */
export interface CanonicalChapterSyncStatus {
  projectId: string
  chapterId: string
  state: 'syncing' | 'conflict' | 'error' | 'synced'
  /** What is shown was saved on this machine in any case. */
  localSaved: true
  cloudRevision: number
  /** '' until the chapter was in the cloud. */
  lastSyncedAt: string
  error?: string
  /** In a list only. */
  title?: string
}
