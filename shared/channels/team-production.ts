import type {
  TeamProductionBoard,
  TeamProductionDraft,
  TeamProductionFinalReview,
  TeamProductionLease,
  TeamProductionLeaseGrant,
  TeamProductionRevision,
  TeamProductionWorkItem,
} from '../cloud-sync/production'
import type { TEAM_PRODUCTION_EVENT_TYPES } from '../cloud-sync/wire'
import { hostEvent, type OfProject, request } from './define'

type LeaseIdentity = Pick<TeamProductionLease, 'leaseId' | 'resourceKey' | 'fencingToken'>

/** As the cloud sends it. */
type FromCloud = Record<string, unknown>

/** The production board of a short drama: the team's in the cloud, or for a project without a team this machine's. */
export const teamProductionRequests = {
  /** Always a board once the project is found; `readOnlyReason` says what ails the cloud. */
  teamProductionBoard: request<OfProject, { result: TeamProductionBoard }>(
    'plotvane:team-production-board',
    '读取团队制作台失败',
  ),
  teamProductionWorkItemCreate: request<
    OfProject & {
      chapterId: string
      stage: string
      targetType: string
      targetId: string
      resourceKey: string
      title?: string
      inputVersions?: readonly unknown[]
    },
    { result: TeamProductionWorkItem }
  >('plotvane:team-production-work-item-create', '创建团队制作工作单失败'),
  /** `assigneeUserId` is "self" for the acting user and null for nobody. */
  teamProductionWorkItemUpdate: request<
    OfProject & { workItemId: string; status?: string; assigneeUserId?: string | null; reason?: string },
    { result: TeamProductionWorkItem }
  >('plotvane:team-production-work-item-update', '更新团队制作工作单失败'),

  teamProductionLeaseAcquire: request<OfProject & { resourceKey: string }, { result: TeamProductionLeaseGrant }>(
    'plotvane:team-production-lease-acquire',
    '获取团队编辑租约失败',
  ),
  teamProductionLeaseHeartbeat: request<
    OfProject & { lease: LeaseIdentity },
    { result: TeamProductionLease },
    { status: number; code: string; retryable: boolean }
  >('plotvane:team-production-lease-heartbeat', '续期团队编辑租约失败'),
  teamProductionLeaseRelease: request<OfProject & { lease: LeaseIdentity }>(
    'plotvane:team-production-lease-release',
    '释放团队编辑租约失败',
  ),
  teamProductionLeaseForceRelease: request<OfProject & { leaseId: string; reason: string }>(
    'plotvane:team-production-lease-force-release',
    '强制释放团队编辑租约失败',
  ),

  /** One per work item and author, on this machine only. */
  teamProductionDraftSave: request<
    OfProject & {
      workItemId: string
      resourceKey: string
      baseRevision?: number
      title?: string
      content?: string
      metadata?: Record<string, unknown>
      status?: string
    },
    { result: TeamProductionDraft }
  >('plotvane:team-production-draft-save', '保存个人团队制作草稿失败'),
  teamProductionRevisionCreate: request<
    OfProject & {
      workItemId: string
      targetId: string
      targetType: string
      payload?: unknown
      baseRevision?: number
      outputKind?: string
    },
    { result: TeamProductionRevision }
  >('plotvane:team-production-revision-create', '创建团队制作候选版本失败'),
  /** Needs the edit lease of what the work item is about. */
  teamProductionRevisionPublish: request<
    OfProject & {
      workItemId: string
      revisionId: string
      lease: LeaseIdentity
      baseRevision?: number
      idempotencyKey?: string
    },
    { result: { revision: TeamProductionRevision; workItem: TeamProductionWorkItem } }
  >('plotvane:team-production-revision-publish', '发布团队制作版本失败'),

  teamProductionComments: request<OfProject & { revisionId?: string }, { result: FromCloud }>(
    'plotvane:team-production-comments',
    '读取团队批注失败',
  ),
  teamProductionCommentCreate: request<
    OfProject & {
      revisionId: string
      parentId?: string
      targetType: string
      targetId: string
      anchor?: Record<string, unknown>
      body: string
    },
    { result: FromCloud }
  >('plotvane:team-production-comment-create', '创建团队批注失败'),
  teamProductionCommentUpdate: request<OfProject & { commentId: string; status: string }, { result: FromCloud }>(
    'plotvane:team-production-comment-update',
    '更新团队批注失败',
  ),
  /** Final reviews stay on this machine. */
  teamProductionFinalReviewCreate: request<
    OfProject & { chapterId: string; revisionSet?: Record<string, unknown> },
    { result: TeamProductionFinalReview }
  >('plotvane:team-production-final-review-create', '提交最终审片失败'),
  teamProductionFinalReviewDecide: request<
    OfProject & { reviewId: string; status: 'approved' | 'needs_changes'; note?: string },
    { result: TeamProductionFinalReview }
  >('plotvane:team-production-final-review-decide', '保存审片结论失败'),
  teamProductionMembers: request<OfProject, { result: FromCloud }>(
    'plotvane:team-production-members',
    '读取团队制作成员失败',
  ),
  teamProductionMemberUpdate: request<
    OfProject & { userId: string; role?: string | null; disciplines?: readonly string[] },
    { result: FromCloud }
  >('plotvane:team-production-member-update', '更新团队制作成员失败'),
}

export interface TeamProductionEvent {
  projectId: string
  type: (typeof TEAM_PRODUCTION_EVENT_TYPES)[number] | 'draft_saved' | 'revision_created'
  payload: object
}

export const teamProductionEvents = {
  /** What this machine or a teammate has changed on a project's board. */
  onTeamProductionEvent: hostEvent<TeamProductionEvent>('plotvane:team-production-event'),
}
