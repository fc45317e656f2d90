import { contentTypeOf, type DownloadOptions, download } from '@main/support/download'
import { sniffGeneratedImageMime } from '@main/support/media-types'
import { retry } from '@shared/async/retry'
import type { FeishuBridge } from '../bridge'
import type { FeishuAttachment } from './rows'

const MB = 2 ** 20
const ATTEMPT_TIMEOUT_MS = 90_000
const RETRY_PAUSES_MS = [400, 800]

export type Downloads = ReturnType<typeof createDownloads>

export function createDownloads(bridge: FeishuBridge, signal: AbortSignal, pausesMs = RETRY_PAUSES_MS) {
  async function withRetries<T>(
    { fileToken, authorizationUrl, url }: FeishuAttachment,
    attempt: (url: string) => Promise<T>,
  ) {
    const address = fileToken
      ? await bridge.resolveDesktopFeishuAssetMediaUrl(fileToken, authorizationUrl || undefined)
      : url
    if (!/^https?:\/\//i.test(address) || !URL.canParse(address)) throw new Error('飞书附件缺少可下载地址')
    return retry(() => attempt(address), { pauses: pausesMs, signal })
  }

  async function receive(
    url: string,
    what: string,
    options: Pick<DownloadOptions, 'maxBytes' | 'tooLargeMessage'>,
    checkType?: (type: string) => void,
  ) {
    const received = await download(url, {
      ...options,
      signal,
      pausesMs: [],
      timeoutMs: ATTEMPT_TIMEOUT_MS,
      timeoutMessage: `${what}下载失败：连接超时`,
      check(response) {
        if (!response.ok) throw new Error(`${what}下载失败：HTTP ${response.status}`)
        checkType?.(contentTypeOf(response))
      },
    }).catch((error) => {
      throw error instanceof TypeError ? new Error(`${what}下载失败`, { cause: error }) : error
    })
    if (received.bytes.length === 0) throw new Error(`${what}内容为空`)
    return received
  }

  async function downloadImage(url: string) {
    const limit = { maxBytes: 20 * MB, tooLargeMessage: '图片超过 20 MB 限制' }
    const { bytes, contentType } = await receive(url, '图片', limit, (type) => {
      if (type && !type.startsWith('image/')) throw new Error(`附件不是图片：${type}`)
    })
    const mime = sniffGeneratedImageMime(bytes)
    if (!mime) throw new Error(`附件不是图片：${contentType || '未知类型'}`)
    return { bytes, extension: mime.replace('image/', '').replace('jpeg', 'jpg') }
  }

  async function downloadAudio(url: string) {
    const { bytes, contentType } = await receive(url, '音频', {
      maxBytes: 25 * MB,
      tooLargeMessage: '角色声音超过 25MB 限制',
    })
    if (contentType && !contentType.startsWith('audio/')) throw new Error(`附件不是音频：${contentType}`)
    return { bytes, mimeType: contentType }
  }

  return {
    image: (attachment: FeishuAttachment) => withRetries(attachment, downloadImage),
    audio: (attachment: FeishuAttachment) => withRetries(attachment, downloadAudio),
  }
}
