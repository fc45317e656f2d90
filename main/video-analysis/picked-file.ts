import { stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import type { PickedVideoFile } from '@shared/video-analysis/types'

export const MAX_DESKTOP_VIDEO_SIZE_BYTES = 2 * 1024 ** 3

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
  if (size === 0) throw new Error(`${fileName} 是空文件。`)
  if (size > MAX_DESKTOP_VIDEO_SIZE_BYTES) throw new Error(`${fileName} 超过 qwen3.6-plus URL 视频输入上限 2GB。`)
  const mimeType = VIDEO_MIMES.get(extname(fileName).toLowerCase()) ?? 'application/octet-stream'
  return { filePath, fileName, size, mimeType }
}
