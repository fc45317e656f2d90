import type { ImagePublicationIssueCode, WorkspaceImagePublicationStatus } from '@shared/cloud-sync/image-publication'
import type { AssetKit } from '../kit'

const ISSUE_LABELS: Record<ImagePublicationIssueCode, string> = {
  pending: '等待云端同步',
  'source-missing': '本机原图缺失',
  'upload-failed': '云端上传失败',
  'metadata-missing': '云端资产同步失败',
  'lease-busy': '团队发布占用',
  conflict: '云端版本冲突',
  'protocol-incomplete': '云端协议不完整',
  'publish-failed': '云端发布失败',
}

export const publicationIssueLabel = ({ issueCode }: WorkspaceImagePublicationStatus) => ISSUE_LABELS[issueCode]

export function publicationsOf(
  { store, kind }: AssetKit,
  projectId = store.selectedProjectId,
): WorkspaceImagePublicationStatus[] {
  return store.workspaceImagePublicationStatuses.filter(
    (status) => status.projectId === projectId && status.entityType === kind.entityType,
  )
}

export async function retryPublication({ store, message, label, ownerOf }: AssetKit, entityId: string): Promise<void> {
  const { success, error } = await store.retryWorkspaceImagePublication(ownerOf(entityId))
  if (success) message.success(`${label}图片已重新发布到团队云`)
  else message.error(error || `${label}图片重新发布失败`)
}

export async function retryAllPublications({ store, message, label, kind }: AssetKit): Promise<void> {
  const { attempted, succeeded, failed, errors } = await store.retryAllWorkspaceImagePublications(
    store.selectedProjectId,
    kind.entityType,
  )
  if (attempted === 0) message.info(`没有待重新发布的${label}图片`)
  else if (failed > 0) message.warning(`已发布 ${succeeded} 项，${failed} 项仍需处理：${errors[0] || '请稍后重试'}`)
  else message.success(`已重新发布 ${succeeded} 项${label}图片`)
}
