import { playableVideoUrl } from '@shared/cloud/local-media'
import type { CloudMediaHistoryItem } from '@shared/images/types'
import { asRecord, asText, recordList, trimmedList, trimmedText } from '@shared/values'
import { discardBody, readJson } from '../../answers'
import type { CloudFetch } from '../../fetch'
import { VIDEO_TASKS_PATH } from '../../tasks/status-reads'
import { refusedImageRequest } from '../errors'
import { fetchImageTaskPage } from './listings'

const UNKNOWN_TIME = new Date(0).toISOString()

async function listImages(cloudFetch: CloudFetch, projectId: string): Promise<CloudMediaHistoryItem[]> {
  const response = await fetchImageTaskPage(cloudFetch, { projectId, limit: '100', includePreview: '1' })
  if (!response.ok) {
    await discardBody(response)
    throw new Error(`查询云端图片历史失败：HTTP ${response.status}`)
  }
  return recordList(asRecord(await readJson(response)).tasks)
    .map((task) => ({
      id: asText(task.id),
      kind: 'image' as const,
      projectId: asText(task.projectId),
      targetType: asText(task.targetType),
      targetId: asText(task.targetId),
      requestKind: asText(task.requestKind) || null,
      model: asText(asRecord(asRecord(task.result).providerTrace).model),
      createdAt: asText(task.createdAt) || UNKNOWN_TIME,
      completedAt: asText(task.finishedAt) || null,
      previewUrl: trimmedText(asRecord(task.result).previewUrl),
    }))
    .filter(({ previewUrl }) => previewUrl)
}

async function listVideos(cloudFetch: CloudFetch, projectId: string): Promise<CloudMediaHistoryItem[]> {
  const response = await cloudFetch(`${VIDEO_TASKS_PATH}?${new URLSearchParams({ projectId, limit: '100' })}`)
  if (!response.ok) throw await refusedImageRequest('查询云端视频历史失败', response)
  return recordList(asRecord(await readJson(response)).items).flatMap((task) => {
    const id = trimmedText(task.id)
    return (id ? trimmedList(task.videoUrls) : []).map((videoUrl, index) => ({
      id: index ? `${id}:${index}` : id,
      kind: 'video' as const,
      projectId: trimmedText(task.projectId) || projectId,
      model: asText(task.model),
      provider: asText(task.provider),
      createdAt: asText(task.createdAt) || UNKNOWN_TIME,
      completedAt: asText(task.completedAt) || null,
      previewUrl: playableVideoUrl(videoUrl),
    }))
  })
}

const timeOf = ({ completedAt, createdAt }: CloudMediaHistoryItem) => Date.parse(completedAt ?? createdAt) || 0

/** A project's images and videos in the cloud, newest first. */
export async function listDesktopCloudMediaHistory(cloudFetch: CloudFetch, project: string) {
  const projectId = project.trim()
  if (!projectId) return []
  const items = [...(await listImages(cloudFetch, projectId)), ...(await listVideos(cloudFetch, projectId))]
  return items.sort((a, b) => timeOf(b) - timeOf(a))
}
