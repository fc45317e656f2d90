import type { CloudOwnerType } from '@shared/cloud/project-sync'

type CloudSyncMode = 'active' | 'local-only'

/** Why nothing goes or comes while the mode is "local-only". */
export const SYNC_PAUSED = '该项目已暂停团队同步，请先恢复团队同步'

/** The code of a refusal to join a private work with a team's. The request may be repeated with `joinConfirmed`. */
export const JOIN_UNCONFIRMED = 'JOIN_UNCONFIRMED'
/** Likewise of a refusal to upload a work while the team has one of its title, which may be the same. */
export const TITLE_UNCONFIRMED = 'TITLE_UNCONFIRMED'

/** The link of a local project to its cloud project, as stored. */
export interface WorkspaceCloudProjectBinding {
  localProjectId: string
  /** Never empty. */
  cloudProjectId: string
  ownerType: CloudOwnerType
  ownerId: string
  /** Up to here the cloud's changes have been taken. */
  cloudRevision: number
  lastPulledCursor: string
  syncStatus: string
  syncMode: CloudSyncMode
}

export const normalizeCloudWorkspaceOwnerType = (value: unknown): CloudOwnerType =>
  value === 'team' ? 'team' : 'personal'

export const normalizeCloudWorkspaceSyncMode = (value: unknown): CloudSyncMode =>
  value === 'local-only' ? 'local-only' : 'active'

/** Whatever sends to the cloud or takes from it asks first, and again after a wait: the user may have paused meanwhile. */
export function assertSyncActive(binding: Pick<WorkspaceCloudProjectBinding, 'syncMode'> | null): void {
  if (binding?.syncMode === 'local-only') throw new Error(SYNC_PAUSED)
}

/** The chapters of a project in a team's cloud reach it only when somebody publishes them. */
export function requiresExplicitCanonicalChapterSync(
  binding: { ownerType?: unknown; cloudProjectId?: unknown } | null | undefined,
): boolean {
  return binding?.ownerType === 'team' && Boolean(binding.cloudProjectId)
}
