import { extname, isAbsolute, join, normalize } from 'node:path'
import type { SaveFileOptions } from '@desktop/types'
import { asRecord, isOneOf, trimmedText } from '@shared/values'

const MAX_NAME_LENGTH = 200
const UNSAFE_IN_NAME = /[/\\]|\p{Cc}/u
const MEDIA_EXTENSIONS = [
  ...['png', 'jpg', 'jpeg', 'webp', 'gif', 'bmp', 'avif', 'heic', 'heif', 'tif', 'tiff'],
  ...['mp4', 'mov', 'webm', 'm4v', 'mkv'],
  ...['mp3', 'wav', 'm4a', 'ogg', 'aac', 'flac'],
]

/** The canonical form of an absolute path that came from the canvas. */
export function normalizeDownloadItemPath(path: unknown): string {
  if (typeof path !== 'string' || !isAbsolute(path) || path.includes('\0')) throw new Error('文件路径无效')
  return normalize(path)
}

/** What the author is asked when the canvas wants to save one of its media. */
export function canvasDownloadSaveDialogOptions(request: unknown): SaveFileOptions {
  const { suggestedFileName, initialDirectory } = asRecord(request)
  const name = trimmedText(suggestedFileName)
  const isName = name !== '' && name.length <= MAX_NAME_LENGTH && !UNSAFE_IN_NAME.test(name) && !/^\.{1,2}$/.test(name)
  if (!isName) throw new Error('下载文件名无效')
  const folder = normalizeDownloadItemPath(initialDirectory)
  const extension = extname(name).slice(1).toLowerCase()
  if (!isOneOf(extension, MEDIA_EXTENSIONS)) throw new Error('素材格式不支持下载')
  return {
    title: '选择保存位置',
    defaultPath: join(folder, name),
    filters: [{ name: '媒体文件', extensions: [extension] }],
  }
}
