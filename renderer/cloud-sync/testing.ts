import type { WorkspaceCloudSyncProject } from '@shared/cloud/project-sync'

export const boundProject = (members: Partial<WorkspaceCloudSyncProject>): WorkspaceCloudSyncProject => ({
  localProjectId: 'p1',
  cloudProjectId: 'cloud',
  ownerType: 'team',
  ownerId: 'mine',
  syncMode: 'active',
  title: 'p1',
  status: 'synced',
  backgroundSyncState: 'synced',
  formalChapterSyncMode: 'explicit-team-version',
  keepsStyle: false,
  cloudRevision: 1,
  pendingEntities: 0,
  pendingAutomaticEntities: 0,
  pendingFormalChapters: 0,
  conflictCount: 0,
  lastPulledCursor: '',
  lastPushedAt: '',
  lastError: '',
  updatedAt: '',
  ...members,
})
