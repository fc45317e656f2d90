import type { PublicSession } from './types'

export type CloudOwnerType = 'personal' | 'team'

/** How one local project is tied to its cloud copy. */
interface CloudProjectBinding {
  localProjectId: string
  cloudProjectId?: string | null
  ownerType?: CloudOwnerType
  ownerId?: string
  syncMode?: 'active' | 'local-only'
}

export type BackgroundSyncState =
  'local' | 'unknown' | 'archived' | 'syncing' | 'conflict' | 'error' | 'pending' | 'synced'

/** How a project stands against the cloud; `cloudProjectId` is '' when it is not bound. */
export interface WorkspaceCloudSyncProject extends Required<CloudProjectBinding> {
  cloudProjectId: string
  title: string
  /** The same as `backgroundSyncState`. */
  status: BackgroundSyncState
  backgroundSyncState: BackgroundSyncState
  formalChapterSyncMode: 'explicit-team-version' | 'automatic'
  /** The team's cloud does not take the visual style, which stays on this machine. */
  keepsStyle: boolean
  cloudRevision: number
  /** The same as `pendingAutomaticEntities`. */
  pendingEntities: number
  /** Changed records that the automatic sync will send. */
  pendingAutomaticEntities: number
  pendingFormalChapters: 0
  conflictCount: number
  lastPulledCursor: string
  lastPushedAt: string
  lastError: string
  updatedAt: string
}

export interface WorkspaceCloudSyncOverview {
  schemaVersion: number
  projects: WorkspaceCloudSyncProject[]
}

export interface CloudProjectPreview {
  cloudProjectId: string
  localProjectId: string
  ownerType: CloudOwnerType
  ownerId: string
  publisherUserId?: string
  lastPushedById?: string
  title: string
  projectKind: string
  revision: number
  updatedAt: string
  deletedAt?: string | null
  isBound: boolean
  isLocalProjectPresent: boolean
  boundLocalProjectId?: string | null
}

export interface CloudImportProgress {
  projectId: string
  phase: 'import-progress'
  operationId: string
  importStage:
    | 'preparing'
    | 'structure-uploaded'
    | 'assets-uploading'
    | 'import-pending-assets'
    | 'completed'
    | 'failed'
  completed: number
  total: number
  failed: number
  currentLabel?: string
  error?: string
}

interface CloudSyncPhase {
  projectId: string
  /** "started" when a project's sync begins; any other phase ends it. */
  phase: string
  project?: WorkspaceCloudSyncProject
  error?: string
}

export type CloudSyncStatusEvent = CloudSyncPhase | CloudImportProgress

/** Nobody when null. */
type TeamAccount = Pick<PublicSession, 'activeTeamId' | 'memberships'> | null

/** The account has left the team, or the team is gone. What is on this machine stays, and is never synced again. */
export const isOfLeftTeam = ({ cloudProjectId, ownerType, ownerId }: CloudProjectBinding, account: TeamAccount) =>
  account !== null &&
  Boolean(cloudProjectId) &&
  ownerType === 'team' &&
  !account.memberships.some(({ teamId }) => teamId === ownerId)

/** Only a project that is synced with the copy of another of the account's teams is hidden, until that is chosen. */
export function isProjectVisibleForActiveTeam(
  projectId: string,
  bindings: readonly CloudProjectBinding[],
  account: TeamAccount,
): boolean {
  const teamId = account?.activeTeamId?.trim()
  const binding = bindings.findLast((entry) => entry.localProjectId === projectId)
  if (!teamId || !binding?.cloudProjectId) return true
  const isOthers = binding.ownerType === 'team' && binding.syncMode !== 'local-only' && binding.ownerId !== teamId
  return !isOthers || isOfLeftTeam(binding, account)
}

export function filterProjectsForActiveTeam<Project extends { id: string }>(
  projects: readonly Project[],
  bindings: readonly CloudProjectBinding[],
  account: TeamAccount,
): Project[] {
  return projects.filter((project) => isProjectVisibleForActiveTeam(project.id, bindings, account))
}
