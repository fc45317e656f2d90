import { cloudError } from '@main/cloud/errors'
import type { CloudFetch } from '@main/cloud/fetch'
import type { ReferenceStage } from '@shared/canvas/errors/node-error'
import { trimmedList, trimmedText } from '@shared/values'
import { at, MediaReferenceError, mediaReferenceResponse, RECEIPT_INVALID } from './reference-error'

const CANVAS_SERVICE = '/api/desktop/canvas-pro/api'

export interface Medium {
  name: string
  mime: string
  bytes: Buffer
}

const receiptInvalid = (stage: ReferenceStage, message: string, httpStatus: number) =>
  new MediaReferenceError(stage, cloudError(message, { code: RECEIPT_INVALID }), 502, httpStatus)

/** Puts a medium into the cloud, and answers the https address that its models can read. */
export async function uploadCanvasMedium(
  cloudFetch: CloudFetch,
  projectId: string,
  { name, mime, bytes }: Medium,
): Promise<string> {
  const headers = { 'x-seedance-local-project-id': projectId }
  const body = new FormData()
  body.append('file', new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mime }), name)

  const uploadPath = `${CANVAS_SERVICE}/upload?filename=${encodeURIComponent(name)}`
  const upload = await at('upload', () => cloudFetch(uploadPath, { method: 'POST', headers, body }))
  const receipt = await mediaReferenceResponse(upload, 'upload')
  const [assetId] = trimmedList([receipt.assetId, receipt.localPath, receipt.path])
  if (!assetId) throw receiptInvalid('upload', '上传回执缺少素材标识，无法读取上传结果。', upload.status)

  const detailPath = `${CANVAS_SERVICE}/v2/assets/${encodeURIComponent(assetId)}`
  const detail = await at('asset-detail', () => cloudFetch(detailPath, { headers }))
  const { objectUrl, fetchUrl } = await mediaReferenceResponse(detail, 'asset-detail')
  const url = trimmedText(objectUrl) || trimmedText(fetchUrl)
  if (!url.toLowerCase().startsWith('https://'))
    throw receiptInvalid('asset-detail', '素材详情未返回有效的 HTTPS 素材地址。', detail.status)
  return url
}
