import { wordingOf } from '@shared/canvas/errors/wordings'
import { managedSeedanceLineName } from '@shared/canvas/video/lines'
import { asRecord, errorMessage, trimmedText } from '@shared/values'

/** What the author reads about a video that could not be ordered. A reference that is to blame is named. */
export function managedSeedanceFailureMessage(error: unknown): string {
  const message = errorMessage(error)
  const name = trimmedText(asRecord(error).referenceName)
  return name ? `参考素材“${name}”：${wordingOf(message) ?? message}` : message
}

const DOWNLOAD_FAILURES: readonly (readonly [pattern: RegExp, text: string])[] = [
  [/TOO_LARGE/, '文件超过本机接收上限。'],
  [/MIME_REJECTED|视频容器|视频流/, '云端文件不是可播放的视频。'],
  [/OUTPUT_CONTEXT_UNAVAILABLE/, '当前画布的本机输出目录尚未就绪。'],
  [/FFprobe/, '本机无法完成视频有效性检查。'],
  [/^/, '下载到本机失败，请保持联网后重试。'],
]

/** Why a finished video has not arrived on this machine. */
export function managedSeedanceDownloadFailureMessage(error: unknown, line: string): string {
  const [, text] = DOWNLOAD_FAILURES.find(([pattern]) => pattern.test(errorMessage(error)))!
  return `${managedSeedanceLineName(line)} 视频已生成，但${text}`
}
