import { readFile, stat } from 'node:fs/promises'
import { extname, posix } from 'node:path'
import type { AssetFiles } from '@main/asset-files/files'
import { cloudError } from '@main/cloud/errors'
import type { CloudFetch } from '@main/cloud/fetch'
import { isCloudWorkspaceAssetNotFoundError } from '@main/cloud-sync/files/reuse'
import { assetMimeFromExtension, referenceImageMime } from '@main/support/media-types'
import { canvasErrorDetail } from '@shared/canvas/errors/message'
import { isAssetRelativePath, slashedPath } from '@shared/images/references'
import { cutText, errorCode } from '@shared/values'
import { at, MediaReferenceError, RECEIPT_INVALID } from './reference-error'
import { type Medium, uploadCanvasMedium } from './upload'

const MAX_UPLOAD_BYTES = 100 * 1024 * 1024
const MAX_DETAIL_LENGTH = 2000

const INLINE_MEDIUM = /^data:(?:image|audio)\//i
const INLINE_BASE64 = /^data:((?:image|audio)\/[a-z\d.+-]+);base64,([a-z\d+/=\s]*)$/i
const HTTPS = /^https:\/\//i

export interface MediaReferenceOptions {
  cloudFetch: CloudFetch
  assets: Pick<AssetFiles, 'localFile'>
  /** Of the copy that the team or the author's other machines have in the cloud. */
  readSignedUrl(localPath: string): Promise<{ url: string } | undefined>
}

const tooLarge = () => cloudError('素材超过 100 MB 上传上限。', { status: 413 })

export const mediaMimeForReference = (source: string): string =>
  assetMimeFromExtension(extname(source.split(/[?#]/, 1)[0]!))

function decodeInlineMedium(source: string): Medium {
  const [, declared, base64 = ''] = INLINE_BASE64.exec(source) ?? []
  if (!declared) throw new Error('素材内嵌编码无效，请重新添加原始素材。')
  const mime = declared.toLowerCase()
  const extension = mime.replace(/^.*\//, '').replace(/[^a-z\d]/g, '') || 'bin'
  return { name: `vq-canvas-reference-${Date.now()}.${extension}`, mime, bytes: Buffer.from(base64, 'base64') }
}

async function readStoredMedium(source: string, assets: Pick<AssetFiles, 'localFile'>): Promise<Medium> {
  const path = slashedPath(source)
  if (!isAssetRelativePath(path)) throw new Error('素材路径不受支持，请重新添加原始素材。')
  const file = await assets.localFile(path)
  try {
    const stats = await stat(file)
    if (!stats.isFile()) throw new Error('素材来源不是文件。')
    if (stats.size === 0) throw new Error('素材文件为空。')
    if (stats.size > MAX_UPLOAD_BYTES) throw tooLarge()
    return { name: posix.basename(path), mime: mediaMimeForReference(path), bytes: await readFile(file) }
  } catch (error) {
    // The message of the file system names a path of this machine, and the canvas gets the text.
    const code = errorCode(error)
    throw /^E[A-Z]+$/.test(code) ? cloudError(`素材文件无法读取（${code}）。`, { code }) : error
  }
}

/** An image is sent as what its bytes are, whatever its name says. */
function checkedMedium({ name, mime, bytes }: Medium): Medium {
  if (bytes.length === 0) throw new Error('素材内容为空。')
  if (bytes.length > MAX_UPLOAD_BYTES) throw tooLarge()
  if (!mime.startsWith('image/')) return { name, mime, bytes }
  const sniffed = referenceImageMime(bytes, mime)
  const extension = sniffed === 'image/jpeg' ? 'jpg' : sniffed.slice('image/'.length)
  return { name: `${name.replace(/\.[^.]*$/, '')}.${extension}`, mime: sniffed, bytes }
}

/** Gives the cloud's models an https address for a medium of a project. */
export function createMediaReferences({ cloudFetch, assets, readSignedUrl }: MediaReferenceOptions) {
  async function uploadManagedMediaReference(projectId: string, source: string): Promise<string> {
    const medium = await at('local-read', async () =>
      checkedMedium(INLINE_MEDIUM.test(source) ? decodeInlineMedium(source) : await readStoredMedium(source, assets)),
    )
    return uploadCanvasMedium(cloudFetch, projectId, medium)
  }

  /** The address of the copy that the cloud has. Nothing when it has none. */
  async function readCloudCopy(source: string): Promise<string | undefined> {
    const copy = isAssetRelativePath(slashedPath(source)) ? await readSignedUrl(slashedPath(source)) : undefined
    if (copy && !HTTPS.test(copy.url)) {
      throw cloudError('云端未返回有效的 HTTPS 素材地址。', { status: 502, code: RECEIPT_INVALID })
    }
    return copy?.url
  }

  return {
    uploadManagedMediaReference,

    async resolveWorkspaceMediaReference(projectId: string, source: string | undefined): Promise<string> {
      if (!source) {
        throw new MediaReferenceError('source-lookup', new Error('当前项目中未找到所引用的素材，请重新选择素材。'), 404)
      }
      if (/^https?:\/\//i.test(source)) {
        throw new MediaReferenceError('source-lookup', new Error('该素材是外部地址，无法作为项目托管素材读取。'), 400)
      }
      if (INLINE_MEDIUM.test(source)) return uploadManagedMediaReference(projectId, source)

      let lost: unknown
      try {
        const url = await readCloudCopy(source)
        if (url) return url
      } catch (error) {
        if (!isCloudWorkspaceAssetNotFoundError(error)) throw new MediaReferenceError('cloud-url', error)
        lost = error
      }
      try {
        return await uploadManagedMediaReference(projectId, source)
      } catch (error) {
        if (lost && error instanceof MediaReferenceError) {
          const detail = `${canvasErrorDetail(error)} ← 此前获取云端素材地址失败：${canvasErrorDetail(lost)}`
          error.errorDetail = cutText(detail, MAX_DETAIL_LENGTH)
        }
        throw error
      }
    },
  }
}
