import type {
  BackgroundCharacterImageRequest,
  EditAssetImageRequest,
  GenerateAssetImageRequest,
  GeneratedAssetImages,
  ImageRecoveryCounts,
  RedrawnImage,
  SavedImages,
  SaveEntityImageRequest,
  TeamPublication,
  UpscaleSceneImageRequest,
  WorkspaceImageTaskEvent,
} from '../assets/requests'
import type { WorkspaceImagePublicationStatus } from '../cloud-sync/image-publication'
import type { WorkspaceImageOperationRequest } from '../images/list-operations'
import type { CloudMediaHistoryItem, EpisodeTemporaryImage, ImageEntityType } from '../images/types'
import type { ProjectWorkspace } from '../workspace/types'
import { hostEvent, request } from './define'

/** Answers once the picture is stored and listed. */
const generation = request<GenerateAssetImageRequest, GeneratedAssetImages>
const save = request<SaveEntityImageRequest, SavedImages & TeamPublication>

interface TemplateImageRequest {
  templateId: string
  imageIndex?: number
}

export const imagesRequests = {
  generateCharacterAssetImage: generation('plotvane:generate-character-asset-image', '角色图片生成失败'),
  generateSceneAssetImage: generation('plotvane:generate-scene-asset-image', '场景图片生成失败'),
  generatePropAssetImage: generation('plotvane:generate-prop-asset-image', '道具图片生成失败'),
  /** Answers at once and cannot be stopped; the outcome comes as an event. */
  generateCharacterImageBackground: request<BackgroundCharacterImageRequest, { taskId: string; deduped: boolean }>(
    'plotvane:generate-character-image-background',
    '角色图片生成失败',
  ),
  upscaleSceneAssetImage: request<UpscaleSceneImageRequest, { result: RedrawnImage }>(
    'plotvane:upscale-scene-asset-image',
    '场景图片高清放大失败',
  ),
  editGraphAssetImage: request<EditAssetImageRequest, { result: RedrawnImage }>(
    'plotvane:edit-graph-asset-image',
    '图谱资产图片修图失败',
  ),
  saveCharacterAssetImage: save('plotvane:save-character-asset-image', '保存角色图片失败'),
  saveSceneAssetImage: save('plotvane:save-scene-asset-image', '保存场景图片失败'),
  savePropAssetImage: save('plotvane:save-prop-asset-image', '保存道具图片失败'),
  /** Writes the file only; the page lists the record in its episode. */
  saveEpisodeTemporaryAssetImage: request<
    { dataUrl: string; projectId: string; chapterId: string; fileName?: string },
    { asset: EpisodeTemporaryImage }
  >('plotvane:save-episode-temporary-asset-image', '临时素材保存失败'),
  /** The only way by which pictures leave a list or change places in it. */
  queueWorkspaceImageEntityOperation: request<
    WorkspaceImageOperationRequest,
    { images: string[]; operationId: string; resolutionPending: boolean } & TeamPublication
  >('plotvane:workspace-image-entity-operation', '图片变更保存失败'),
  /** What of a team project's pictures has not reached the team yet, oldest first. */
  listWorkspaceImagePublicationStatuses: request<{ projectId: string }, { result: WorkspaceImagePublicationStatus[] }>(
    'plotvane:workspace-image-publication-status-list',
    '读取图片发布状态失败',
  ),
  /** Sends the pictures of an entity once more. `skipped` for a project that belongs to no team. */
  publishWorkspaceImageCandidate: request<
    { projectId: string; entityType: ImageEntityType; entityId: string },
    { skipped?: boolean }
  >('plotvane:workspace-image-candidate-publish', '发布图片候选失败'),
  /** For a page that was opened since they began: its author would order the same once more. */
  listRunningImageTasks: request<void, { result: WorkspaceImageTaskEvent[] }>(
    'plotvane:list-running-image-tasks',
    '读取正在生成的图片失败',
  ),
  /** Brings in what the cloud finished while no request waited for it. */
  recoverWorkspaceImageTasks: request<void, ImageRecoveryCounts, ImageRecoveryCounts>(
    'plotvane:recover-workspace-image-tasks',
    '恢复云端成功图片失败',
  ),
  /** Lists again the files that lie in an entity's folder but in none of its lists. */
  recoverLocalWorkspaceImages: request<
    { projectId: string },
    { projectId: string; recoveredPaths: string[]; workspace?: ProjectWorkspace; skipped?: boolean }
  >('plotvane:recover-local-workspace-images', '恢复本地图片索引失败'),
  listCloudMediaHistory: request<
    { projectId: string },
    { items: CloudMediaHistoryItem[] },
    { items: CloudMediaHistoryItem[] }
  >('plotvane:list-cloud-media-history', '读取云端生成历史失败'),
  /** A closed dialog is `cancelled` here, with two l's. */
  downloadCharacterTemplateImage: request<TemplateImageRequest, unknown, { cancelled: boolean }>(
    'plotvane:download-character-template-image',
    '图片保存失败，请重试',
  ),
  copyCharacterTemplateImage: request<TemplateImageRequest, unknown, { cancelled: boolean }>(
    'plotvane:copy-character-template-image',
    '图片复制失败，请重试',
  ),
}

export const imagesEvents = {
  /** Goes to every window, for scenes and props too. */
  onCharacterImageTaskEvent: hostEvent<WorkspaceImageTaskEvent>('plotvane:character-image-task-event'),
}
