import type {
  CloudOwnerType,
  CloudProjectPreview,
  CloudSyncStatusEvent,
  WorkspaceCloudSyncOverview,
} from '../cloud/project-sync'
import type { CanonicalChapterSyncStatus, ListedCanonicalChapterSyncStatus } from '../cloud-sync/chapter-status'
import type { CloudWorkspaceConflict } from '../cloud-sync/conflicts'
import type { WaitingDocument } from '../cloud-sync/document-status'
import type { WorkspaceCloudSyncLogEntry } from '../cloud-sync/log'
import type {
  CloudImportOutcome,
  CloudPullOutcome,
  CloudPushOutcome,
  CloudResetOutcome,
  WorkspaceCloudAutoSyncSummary,
} from '../cloud-sync/outcomes'
import type { CanonicalChapterPublicationResult, CanonicalChapterPublicationSummary } from '../cloud-sync/publication'
import type { UnsharedWork } from '../cloud-sync/unshared-work'
import type { CloudProjectHistory, CloudReportedConflict } from '../cloud-sync/wire'
import { hostEvent, request } from './define'

/** What a sync changed shows in the overview that comes with its answer. */
interface WithOverview {
  overview: WorkspaceCloudSyncOverview
}

export const cloudSyncRequests = {
  getWorkspaceCloudSyncOverview: request<void, { result: WorkspaceCloudSyncOverview }>(
    'plotvane:workspace-cloud-sync-overview',
    '读取同步状态失败',
  ),
  /** Newest first; at most 100 unless `limit` says otherwise. */
  getWorkspaceCloudSyncLogs: request<{ projectId: string; limit?: number }, { result: WorkspaceCloudSyncLogEntry[] }>(
    'plotvane:workspace-cloud-sync-logs',
    '读取同步日志失败',
  ),
  listWaitingDocuments: request<{ projectId: string }, { result: WaitingDocument[] }>(
    'plotvane:workspace-cloud-sync-waiting-documents',
    '读取同步状态失败',
  ),
  readUnsharedWork: request<{ projectId: string }, { result: UnsharedWork }>(
    'plotvane:workspace-cloud-sync-unshared-work',
    '读取同步状态失败',
  ),
  /** The open ones, oldest first. */
  getWorkspaceCloudConflicts: request<{ projectId: string }, { result: CloudWorkspaceConflict[] }>(
    'plotvane:workspace-cloud-sync-conflicts',
    '读取同步确认失败',
  ),

  scheduleWorkspaceCloudSync: request<{ reason?: string; projectId?: string; immediate?: boolean }>(
    'plotvane:workspace-cloud-sync-schedule',
    '安排后台同步失败',
  ),
  /** Answers when the run has ended. */
  runWorkspaceCloudAutoSync: request<
    { reason: string; projectId?: string; authoritativeSceneAssets?: boolean },
    { result: WorkspaceCloudAutoSyncSummary & WithOverview }
  >('plotvane:workspace-cloud-sync-auto-run', '后台同步重试失败'),

  getWorkspaceCloudProjectPreviews: request<
    { ownerType?: CloudOwnerType; includeArchived?: boolean },
    { result: { schemaVersion: number; projects: CloudProjectPreview[] } }
  >('plotvane:workspace-cloud-projects-preview', '读取云端作品失败'),
  /**
   * The first upload of a local project. `userConfirmed` must be true, and `teamId` is the team that it was said for.
   * `joinConfirmed` is the answer to `JOIN_UNCONFIRMED` and `TITLE_UNCONFIRMED`.
   */
  importLocalCloudProject: request<
    { projectId: string; userConfirmed: boolean; ownerType?: CloudOwnerType; teamId?: string; joinConfirmed?: boolean },
    { result: CloudImportOutcome & WithOverview },
    { result: CloudImportOutcome & WithOverview }
  >('plotvane:workspace-cloud-sync-import-local', '上传本地作品到云端失败'),
  /** Opens a cloud project on this machine, or brings the local one up to date. `joinConfirmed` as above. */
  pullWorkspaceCloudProject: request<
    { cloudProjectId: string; ownerType?: CloudOwnerType; joinConfirmed?: boolean },
    { result: { localProjectId: string; skippedEntities: string[] } & WithOverview }
  >('plotvane:workspace-cloud-project-pull', '同步云端作品失败'),
  pullWorkspaceCloudChanges: request<
    { cloudProjectId: string; sinceRevision?: number; cursor?: string },
    { result: CloudPullOutcome & WithOverview }
  >('plotvane:workspace-cloud-sync-pull-changes', '拉取云端作品增量失败'),
  pushWorkspaceCloudPatches: request<
    { projectId: string },
    { result: { push: { cloudProjectId: string; revision: number } } & WithOverview },
    { result: { push: CloudPushOutcome } & WithOverview }
  >('plotvane:workspace-cloud-sync-push-patches', '推送云端作品增量失败'),

  /** "copy" keeps the cloud's text and saves the local one as a version. `resolved` is false when nothing was open. */
  resolveWorkspaceCloudConflict: request<
    { conflictId: string; resolution: 'local' | 'remote' | 'copy' },
    { result: { resolved: boolean; localPush?: CloudPushOutcome } & WithOverview },
    { result: { conflicts: CloudReportedConflict[] } & WithOverview }
  >('plotvane:workspace-cloud-sync-resolve-conflict', '处理同步确认失败'),
  resolveWorkspaceCloudProjectConflicts: request<
    { projectId: string; resolution: 'local' | 'remote' },
    { result: { resolved: number; localPush?: CloudPushOutcome } & WithOverview },
    { result: { conflicts: CloudReportedConflict[] } & WithOverview }
  >('plotvane:workspace-cloud-sync-resolve-project-conflicts', '处理同步确认失败'),

  /** Follows a team's project while it is open. Answers at once; the stream opens in the background. */
  startWorkspaceCloudRealtime: request<
    { projectId: string },
    { skipped?: boolean; reason?: 'not-team-bound' | 'already-running'; preparation?: 'background' }
  >('plotvane:workspace-cloud-realtime-start', '启动团队实时同步失败'),
  /** Without a project it stops all. */
  stopWorkspaceCloudRealtime: request<{ projectId?: string } | undefined>(
    'plotvane:workspace-cloud-realtime-stop',
    '停止团队实时同步失败',
  ),
  pauseWorkspaceCloudSync: request<{ projectId: string }>(
    'plotvane:workspace-cloud-sync-pause',
    '切换本机工作模式失败',
  ),
  resumeWorkspaceCloudSync: request<{ projectId: string }>('plotvane:workspace-cloud-sync-resume', '恢复团队同步失败'),
  /** Takes the cloud's word for a team's project, after a backup and unless confirmed work would be lost. */
  resetWorkspaceCloudProject: request<{ projectId: string }, { result: CloudResetOutcome & WithOverview }>(
    'plotvane:workspace-cloud-sync-reset-from-cloud',
    '从团队云重新校准失败',
  ),

  getWorkspaceCloudProjectHistories: request<
    { projectId?: string; cloudProjectId?: string },
    { result: CloudProjectHistory[] }
  >('plotvane:workspace-cloud-project-histories', '读取云端历史版本失败'),
  restoreWorkspaceCloudProjectHistory: request<
    { projectId?: string; cloudProjectId?: string; historyId: string },
    { result: { restore: unknown; pull: CloudPullOutcome | null } & WithOverview }
  >('plotvane:workspace-cloud-project-history-restore', '恢复云端历史版本失败'),
  /** Into the team's recycle bin. */
  archiveWorkspaceCloudProject: request<{ projectId: string }, { result: unknown }>(
    'plotvane:workspace-cloud-project-archive',
    '归档团队云作品失败',
  ),
  unarchiveWorkspaceCloudProject: request<{ cloudProjectId: string }, { result: unknown }>(
    'plotvane:workspace-cloud-project-unarchive',
    '恢复团队云作品失败',
  ),

  getCanonicalChapterSyncStatus: request<
    { projectId: string; chapterId: string },
    { result: CanonicalChapterSyncStatus }
  >('plotvane:canonical-chapter-sync-status', '读取正文同步状态失败'),
  /** The chapters that need attention. */
  listCanonicalChapterSyncStatuses: request<{ projectId: string }, { result: ListedCanonicalChapterSyncStatus[] }>(
    'plotvane:canonical-chapter-sync-list',
    '读取正文同步状态失败',
  ),
  /** Uploads a chapter that the team's cloud has never had. The answer has the status also when it failed. */
  syncCanonicalChapterNow: request<
    { projectId: string; chapterId: string },
    { result: CanonicalChapterSyncStatus },
    { result?: CanonicalChapterSyncStatus }
  >('plotvane:canonical-chapter-sync-now', '团队正式正文同步失败'),
  previewCanonicalChapterPublication: request<{ projectId: string }, { result: CanonicalChapterPublicationSummary }>(
    'plotvane:canonical-chapter-publication-preview',
    '没能核对团队云的正文，请检查网络后重新查看',
  ),
  /** Makes the book here the team's, if it still is what the plan says. */
  publishCanonicalChapters: request<
    { projectId: string; expectedPlanHash: string },
    { result: CanonicalChapterPublicationResult }
  >('plotvane:canonical-chapter-publication-publish', '团队版没有更新完，请重新查看发布差异后继续'),
}

export const cloudSyncEvents = {
  onWorkspaceCloudSyncStatus: hostEvent<CloudSyncStatusEvent>('plotvane:workspace-cloud-sync-status-event'),
  onCanonicalChapterSyncStatus: hostEvent<CanonicalChapterSyncStatus>('plotvane:canonical-chapter-sync-status-event'),
}
