// Channels of subjects that are not built yet. Each moves to its subject's file, with its types, when that is built.
import { type ChannelName, request } from './define'

const of = (subject: string) => (name: ChannelName) => request<unknown, never>(name, `当前版本暂不支持${subject}`)

const cloudSync = of('团队云同步')
const teamProduction = of('团队制作')

export const reservedRequests = {
  workspaceImagePublicationStatusList: cloudSync('plotvane:workspace-image-publication-status-list'),
  canonicalChapterSyncNow: cloudSync('plotvane:canonical-chapter-sync-now'),
  canonicalChapterSyncStatus: cloudSync('plotvane:canonical-chapter-sync-status'),
  canonicalChapterSyncList: cloudSync('plotvane:canonical-chapter-sync-list'),
  canonicalChapterPublicationPreview: cloudSync('plotvane:canonical-chapter-publication-preview'),
  canonicalChapterPublicationPublish: cloudSync('plotvane:canonical-chapter-publication-publish'),
  teamProductionBoard: teamProduction('plotvane:team-production-board'),
  teamProductionWorkItemCreate: teamProduction('plotvane:team-production-work-item-create'),
  teamProductionWorkItemUpdate: teamProduction('plotvane:team-production-work-item-update'),
  teamProductionLeaseAcquire: teamProduction('plotvane:team-production-lease-acquire'),
  teamProductionLeaseHeartbeat: teamProduction('plotvane:team-production-lease-heartbeat'),
  teamProductionLeaseRelease: teamProduction('plotvane:team-production-lease-release'),
  teamProductionLeaseForceRelease: teamProduction('plotvane:team-production-lease-force-release'),
  teamProductionDraftSave: teamProduction('plotvane:team-production-draft-save'),
  teamProductionRevisionCreate: teamProduction('plotvane:team-production-revision-create'),
  teamProductionRevisionPublish: teamProduction('plotvane:team-production-revision-publish'),
  teamProductionComments: teamProduction('plotvane:team-production-comments'),
  teamProductionCommentCreate: teamProduction('plotvane:team-production-comment-create'),
  teamProductionCommentUpdate: teamProduction('plotvane:team-production-comment-update'),
  teamProductionFinalReviewCreate: teamProduction('plotvane:team-production-final-review-create'),
  teamProductionFinalReviewDecide: teamProduction('plotvane:team-production-final-review-decide'),
  teamProductionMembers: teamProduction('plotvane:team-production-members'),
  teamProductionMemberUpdate: teamProduction('plotvane:team-production-member-update'),
}
