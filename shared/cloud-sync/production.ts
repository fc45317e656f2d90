// Who works on what in a short drama: the records of its production board, as host, cloud and pages know them.
import { asRecord, finiteNumber, isOneOf } from '@shared/values'

export interface TeamProductionWorkItem {
  id: string
  projectId: string
  /** '' for the items of characters, scenes and props. */
  chapterId: string
  stage: string
  targetType: string
  targetId: string
  title: string
  assigneeUserId: string
  assigneeName: string
  status: string
  /** How often a version of it was published. */
  baseRevision: number
  inputVersions: readonly unknown[]
  staleInputCount: number
  createdBy: string
  createdAt: string
  updatedAt: string
}

/** The right of one user on one device to change one resource for a while. */
export interface TeamProductionLease {
  projectId: string
  resourceKey: string
  leaseId: string
  holderUserId: string
  holderName: string
  deviceId: string
  /** Larger with every grant of the resource, so that a late write under an old one is recognised. */
  fencingToken: number
  acquiredAt: string
  heartbeatAt: string
  expiresAt: string
  /** Who has granted it: the team's cloud, or this machine for a project without one. */
  scope: 'cloud' | 'local'
}

export interface TeamProductionLeaseGrant {
  acquired: boolean
  /** The holder's when it was refused. */
  lease: TeamProductionLease
  reason?: 'held-by-other'
  workItem?: TeamProductionWorkItem
}

export interface TeamProductionDraft {
  id: string
  projectId: string
  workItemId: string
  resourceKey: string
  authorUserId: string
  authorName: string
  baseRevision: number
  title: string
  content: string
  metadata: Record<string, unknown>
  /** "draft", "submitted" or "discarded". */
  status: string
  createdAt: string
  updatedAt: string
}

export interface TeamProductionRevision {
  id: string
  projectId: string
  workItemId: string
  outputKind: string
  targetType: string
  targetId: string
  baseRevision: number
  payloadHash: string
  payload: unknown
  objectKey: string
  objectVersionId: string
  size: number
  createdBy: string
  /** "submitted", "published" or "superseded". */
  state: string
  createdAt: string
}

export interface TeamProductionFinalReview {
  id: string
  projectId: string
  chapterId: string
  /** The versions under review. */
  revisionSet: Record<string, unknown>
  /** "in_review", "approved" or "needs_changes". */
  status: string
  submittedBy: string
  decidedBy: string
  decisionNote: string
  submittedAt: string
  decidedAt: string
}

export interface TeamProductionActor {
  id: string
  name: string
  role: 'owner' | 'admin' | 'reviewer' | 'editor'
  disciplines: readonly string[]
  deviceId: string
}

export interface TeamProductionBoard {
  projectId: string
  /** '' without one. */
  cloudProjectId: string
  ownerType: 'team' | 'local'
  ownerId: string
  cloudReady: boolean
  collaborationProtocolVersion: number
  /** Why nobody can claim or reassign; '' when everybody can. */
  readOnlyReason: string
  currentUser: TeamProductionActor & { projectRole: string }
  workItems: TeamProductionWorkItem[]
  leases: TeamProductionLease[]
  /** The current user's only. */
  drafts: TeamProductionDraft[]
  revisions: TeamProductionRevision[]
  finalReviews: TeamProductionFinalReview[]
  updatedAt: string
}

const REVIEW_STATUSES = ['in_review', 'needs_changes', 'approved'] as const

/** Only the final review of an episode can have them. */
export const isReviewStatus = (status: string): boolean => isOneOf(status, REVIEW_STATUSES)

export const mayReview = ({ role }: Pick<TeamProductionActor, 'role'>): boolean => role !== 'editor'

/** "done" is reached by a publication alone. */
export function canTransitionTeamProductionWorkItem(from: string, to: string): boolean {
  if (from === to || isOneOf(to, ['todo', 'assigned'])) return true
  if (to === 'in_review') return from !== 'done'
  return isOneOf(to, ['needs_changes', 'approved']) && from === 'in_review'
}

/** What a cloud must offer, beside a protocol that is recent enough. */
const REQUIRED_TEAM_PRODUCTION_CAPABILITIES = ['workItems', 'leases', 'revisions', 'comments', 'members']
export const TEAM_PRODUCTION_PROTOCOL_VERSION = 1

interface TeamProductionCompatibility {
  compatible: boolean
  /** 0 when the cloud names none. */
  protocolVersion: number
  missing: string[]
}

export function evaluateTeamProductionCapabilities(teamProduction: unknown): TeamProductionCompatibility {
  const stated = asRecord(teamProduction)
  const protocolVersion = finiteNumber(stated.protocolVersion) ?? 0
  const missing = REQUIRED_TEAM_PRODUCTION_CAPABILITIES.filter((name) => stated[name] !== true)
  if (stated.assignmentProtectedResources !== false) missing.push('assignmentProtectedResources=false')
  if (protocolVersion < TEAM_PRODUCTION_PROTOCOL_VERSION) {
    missing.unshift(`protocolVersion>=${TEAM_PRODUCTION_PROTOCOL_VERSION}`)
  }
  return { compatible: missing.length === 0, protocolVersion, missing }
}

/** The cloud renews any number of leases at once. */
export const supportsOptimizedTeamProductionRealtime = (teamProduction: unknown): boolean =>
  asRecord(teamProduction).leaseHeartbeatBatch === true
