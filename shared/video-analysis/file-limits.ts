export const MAX_DESKTOP_VIDEO_SIZE_BYTES = 2 * 1024 ** 3

/** Why the cloud could not watch this file, though it would be paid for it. */
export function videoFaultOf(fileName: string, size: number): string | undefined {
  if (size === 0) return `${fileName} 是空文件。`
  return size > MAX_DESKTOP_VIDEO_SIZE_BYTES ? `${fileName} 超过 qwen3.6-plus URL 视频输入上限 2GB。` : undefined
}
