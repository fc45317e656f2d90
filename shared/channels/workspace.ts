import type { ChapterRecord, ChapterVersionRecord } from '@shared/chapters/types'
import type { RenamedAssets } from '@shared/copies/remap'
import type { LoggedBook } from '@shared/knowledge/ai-run-log'
import type { WorkspaceMutation, WorkspaceMutationReceipt } from '@shared/mutations/types'
import type { AbridgedPayload } from '@shared/workspace/abridged'
import type { PagePatch } from '@shared/workspace/patch'
import type { WorkspacePayload } from '@shared/workspace/types'
import type { ChapterAssetAssociationOverrides } from '../images/types'
import { hostEvent, request } from './define'

/**
 * A page that takes over only part of the answer says `partial`; its next save would otherwise delete the rest. With
 * `projectId` it gets that project, and takes single records of it, or with `opens` the whole book, which it did not hold.
 * With `books` it gets all projects, but of their workspaces only these and that of the selected one.
 * With `takesDigests` it gets no versions, and de-AI texts as their digests (`shared/text/digest.ts`).
 */
type WorkspaceLoadRequest =
  { partial?: boolean; projectId?: string; opens?: boolean; books?: string[]; takesDigests?: boolean } | undefined

/**
 * Chapters by what is older than their text: the de-AI version, the storyboard, the review, the summary. `outgrown` are those
 * of which the de-AI version would leave a part out.
 */
export type OutdatedChapters = Record<'humanized' | 'outgrown' | 'storyboards' | 'reviews' | 'summaries', string[]>

interface LoadedWorkspace {
  payload: WorkspacePayload
  /** 2 without chapter bodies, 1 with them. */
  bootstrapVersion: 1 | 2
  cloudSyncGeneration: number
  /** The payload holds the patches of the host up to this one. */
  patchSerial?: number
  /** The host keeps the last workspace that passed, so saves and publications may be abridged against it. */
  takesAbridged?: boolean
  /** What the author must hear of it. */
  notice?: string
}

interface SavedWorkspace {
  /** The payload was built before the host replaced the workspace; nothing was written. */
  skipped?: boolean
  cloudSyncGeneration: number
  teamPublished?: boolean
  warning?: string
}

export type AppSettingsRecord = Pick<WorkspacePayload, 'theme' | 'selectedProjectId' | 'appSettings'>

export type StoredChapter = Pick<
  ChapterRecord,
  | 'id'
  | 'title'
  | 'summary'
  | 'summarySource'
  | 'status'
  | 'wordTarget'
  | 'content'
  | 'humanizedContent'
  | 'humanizedFrom'
>

export const workspaceRequests = {
  loadWorkspace: request<WorkspaceLoadRequest, LoadedWorkspace, { payload: null }>(
    'plotvane:workspace-bootstrap-v2',
    'Unknown workspace load error',
  ),
  loadWorkspaceWithBodies: request<WorkspaceLoadRequest, LoadedWorkspace, { payload: null }>(
    'plotvane:load-workspace',
    'Unknown workspace load error',
  ),
  mutateWorkspaceBatch: request<
    { mutations: WorkspaceMutation[] },
    { receipt: WorkspaceMutationReceipt },
    { fallbackToSnapshot: boolean }
  >('plotvane:workspace-mutate-batch', '增量保存失败'),
  /** Answers once every batch sent before it is durable. */
  flushWorkspaceMutations: request<void>('plotvane:workspace-mutation-flush', '等待章节保存失败'),
  saveWorkspace: request<AbridgedPayload, SavedWorkspace>('plotvane:save-workspace', 'Unknown workspace save error'),
  saveAppSettings: request<AppSettingsRecord>('plotvane:save-app-settings', 'Unknown app settings save error'),
  publishWorkspaceSync: request<AbridgedPayload, { skipped?: boolean }>(
    'plotvane:workspace-sync-publish',
    '同步工作区失败',
  ),
  deleteLocalProject: request<{ projectId: string }, { pendingSessionCleanup: boolean; warning?: string }>(
    'plotvane:delete-local-project',
    '删除项目失败',
  ),
  /** `entityIds` (old id, new id) rename folders. The files join those that the target has, or its folder must be new. */
  copyProjectAssets: request<
    { fromProjectId: string; toProjectId: string; entityIds?: [string, string][]; joins?: boolean },
    { copied: boolean; renamed?: RenamedAssets /** They could not be had from the cloud. */; missingFiles?: string[] }
  >('plotvane:copy-project-assets', '复制作品资源失败'),
  readChapterFromDb: request<{ projectId: string; chapterId: string }, { result: StoredChapter }>(
    'plotvane:ai-read-chapter',
    '读取章节失败',
  ),
  /** Which assets and pictures an episode was given, for whoever has no page that holds it. */
  readChapterAssetAssociations: request<
    { projectId: string; chapterId: string },
    { result: ChapterAssetAssociationOverrides }
  >('plotvane:read-chapter-asset-associations', '读取章节失败'),
  readChapterVersionFromDb: request<{ projectId: string; versionId: string }, { result: ChapterVersionRecord }>(
    'plotvane:ai-read-chapter-version',
    '读取版本失败',
  ),
  /** Of these chapters or of all, the newest first. In the place of long texts stand their digests. */
  listChapterVersions: request<{ projectId: string; chapterIds?: string[] }, { versions: ChapterVersionRecord[] }>(
    'plotvane:chapter-version-list',
    '历史版本读取失败',
  ),
  listOutdated: request<{ projectId: string }, OutdatedChapters>('plotvane:outdated-list', '核对正文失败'),
  /** The run logs of the books that the page does not hold. */
  listAiRuns: request<{ heldProjectIds: string[] }, { books: Record<string, LoggedBook> }>(
    'plotvane:ai-run-list',
    '没有读到 AI 调用记录，请关闭后重新打开',
  ),
  /** Those of all books: a new asset takes none of them. */
  listAssetIds: request<void, { ids: string[] }>('plotvane:asset-id-list', '读取资产标识失败'),
}

export const workspaceEvents = {
  onWorkspaceMutation: hostEvent<{ mutations: WorkspaceMutation[]; receipt: WorkspaceMutationReceipt }>(
    'plotvane:workspace-mutation-event',
  ),
  onWorkspaceSync: hostEvent<WorkspacePayload>('plotvane:workspace-sync-event'),
  /** Records that the host has written, mostly a teammate's. */
  onWorkspacePatch: hostEvent<PagePatch>('plotvane:workspace-patch-event'),
}
