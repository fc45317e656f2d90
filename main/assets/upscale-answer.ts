import { findCloudGatewayImagePayload, firstText } from '@main/cloud/images/answer'
import { inferMimeType, isDataUrl, isHttpUrl, isLikelyImageBase64, toDataUrl } from '@main/cloud/images/image-data'
import type { RedrawnImage } from '@shared/assets/requests'
import { asList, asRecord, parseJson } from '@shared/values'
import { resolveGeneratedImageValueToDataUrl } from './image-values'

const WRAPPER_TEXT = '云端图片接口返回了生成结果包装文本，但没有解析到真实图片数据。'

const parsed = (value: unknown) => parseJson(value) ?? value

/** Whether plain words stand where a picture should. */
function holdsWords(answer: unknown): boolean {
  const { result, payload, data, images, output, results } = asRecord(answer)
  const places = [...asList(answer), result, payload, data, images, output, results].filter(Boolean).map(parsed)
  return places.some((value) => typeof value === 'string' || holdsWords(value))
}

/** The picture in an answer of the upscale line, in whichever of its many shapes that came. */
export async function parseCloudImageResponseAsDataUrl(response: Response): Promise<RedrawnImage> {
  const answer = parsed(await response.json())
  const { success, error, message } = asRecord(answer)
  if (success === false) throw new Error(firstText(error, message) || '云端高清放大失败')
  const found = findCloudGatewayImagePayload(answer)
  if (!found) throw new Error(holdsWords(answer) ? WRAPPER_TEXT : '云端高清放大成功，但没有返回图片数据。')

  const { imageValue, revisedPrompt } = found
  if (isDataUrl(imageValue) || isHttpUrl(imageValue)) {
    const dataUrl = isDataUrl(imageValue) ? imageValue : await resolveGeneratedImageValueToDataUrl(imageValue)
    return { dataUrl, mimeType: /^data:([^;,]+)/.exec(dataUrl)?.[1] ?? 'image/png', revisedPrompt }
  }
  if (!isLikelyImageBase64(imageValue)) throw new Error(WRAPPER_TEXT)
  const mimeType = found.mimeType ?? inferMimeType(imageValue)
  return { dataUrl: toDataUrl(mimeType, imageValue), mimeType, revisedPrompt }
}
