import { stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { videoFaultOf } from '@shared/video-analysis/file-limits'
import type { PickedVideoFile } from '@shared/video-analysis/types'

const VIDEO_MIMES = new Map([
  ['.mp4', 'video/mp4'],
  ['.mov', 'video/quicktime'],
  ['.m4v', 'video/x-m4v'],
  ['.webm', 'video/webm'],
  ['.mkv', 'video/x-matroska'],
  ['.avi', 'video/x-msvideo'],
])

export const VIDEO_EXTENSIONS = [...VIDEO_MIMES.keys()].map((extension) => extension.slice(1))

export async function statPickedVideoFile(filePath: string): Promise<PickedVideoFile> {
  const fileName = basename(filePath)
  const file = await stat(filePath).catch(() => undefined)
  if (!file?.isFile()) throw new Error(`${fileName} 不是有效的视频文件。`)
  const { size } = file
  const fault = videoFaultOf(fileName, size)
  if (fault) throw new Error(fault)
  const mimeType = VIDEO_MIMES.get(extname(fileName).toLowerCase()) ?? 'application/octet-stream'
  return { filePath, fileName, size, mimeType }
}
