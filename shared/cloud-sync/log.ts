/** One line of a project's sync history. */
export interface WorkspaceCloudSyncLogEntry {
  id: string
  projectId: string
  /** '' but for a push. */
  operationId: string
  direction: 'pull' | 'push' | 'resolve'
  status: string
  changeCount: number
  conflictCount: number
  revision: number
  attemptCount: number
  error: string
  createdAt: string
  updatedAt: string
  /** Of a run only. */
  phase?: string
}
