import {
  asList,
  asRecord,
  asText,
  isRecord,
  recordList,
  scalarText,
  trimmedList,
  type UnknownRecord,
} from '@shared/values'
import { ensureCredit } from './account'
import { imageAspectRatio } from './aspect-ratio'
import { historyIdOf } from './draft'
import { JimengError } from './error'
import { FAILED_STATUS, isProcessing } from './history'
import { type ImageOrder, imageRequestBody } from './image-draft'
import { resolveImageModelConfig } from './model-tables'
import { pause } from './pause'
import { GENERATE_PATH, jimengRequest } from './requests'
import { jimengSettings } from './settings'
import type { GenerationCallbacks, ImageOptions } from './task'
import { uploadFile } from './upload'

interface GeneratedImages {
  historyId: string
  urls: string[]
}

const MAX_REFERENCES = 10
/** Two minutes, which is enough for most, and then a quarter of an hour. */
const QUICK_POLLS = 120
const MAX_POLLS = 300
/** So many answers in a row that say nothing of the picture, which has been paid for. */
const MAX_SILENCE = 20

const generationFailed = (message: string) => new JimengError('GENERATION_FAILED', message)

function largeImageUrl({ image, common_attr }: UnknownRecord): string {
  const [largest] = asList(asRecord(image).large_images)
  return asText(asRecord(largest).image_url) || asText(asRecord(common_attr).cover_url)
}

async function pollImageResult(
  historyId: string,
  sessionId: string,
  { shouldCancel, onStatus }: GenerationCallbacks,
): Promise<string[]> {
  const size = { width: 2400, height: 2400, format: 'webp' }
  const data = {
    history_ids: [historyId],
    image_info: {
      width: 2048,
      height: 2048,
      format: 'webp',
      image_scene_list: [{ scene: 'normal', uniq_key: '2400', ...size }],
    },
    http_common_info: { aid: jimengSettings().imageAppId },
  }

  async function readRecord(): Promise<UnknownRecord> {
    const answer = await jimengRequest('POST', '/mweb/v1/get_history_by_ids', sessionId, { data })
    const record = asRecord(answer)[historyId]
    if (isRecord(record)) return record
    throw generationFailed('记录不存在')
  }

  for (let count = 1, silence = 0; count <= MAX_POLLS; count++) {
    await pause(count <= QUICK_POLLS ? 1000 : 5000)
    const record = await readRecord().catch((error) => {
      // A computer that is offline for a while learns of the picture later, and nobody else asks for it.
      if (!(error instanceof JimengError) && !shouldCancel?.()) count--
      else if (++silence === MAX_SILENCE) throw error
    })
    if (!record) continue
    silence = 0
    const status = Number(record.status)
    const items = recordList(record.item_list)
    onStatus?.(status, count)
    if (isProcessing(status) && !items.length) continue
    if (status !== FAILED_STATUS) return items.map(largeImageUrl).filter(Boolean)
    const failCode = scalarText(record.fail_code)
    if (failCode === '2038') throw new JimengError('CONTENT_FILTERED', '内容由于合规问题已被阻止生成')
    throw generationFailed(`生成失败 (failCode: ${failCode})`)
  }
  throw new JimengError('GENERATION_TIMEOUT', '图像生成超时')
}

/** Only what the service itself says counts: a path or a broken answer may hold the same digits. */
function isCreditFailure(error: unknown): boolean {
  if (!(error instanceof JimengError)) return false
  const isServiceText = error.code === 'API_ERROR' || error.code === 'GENERATION_FAILED'
  return error.code === 'INSUFFICIENT_CREDITS' || (isServiceText && /积分不足|2039|1006/.test(error.message))
}

function referencesOf({ referenceImagePath, referenceImagePaths }: ImageOptions): string[] {
  const references = trimmedList(referenceImagePaths?.length ? referenceImagePaths : [referenceImagePath])
  if (references.length <= MAX_REFERENCES) return references
  throw new JimengError('MATERIAL_LIMIT', '图片合成最多支持 10 张参考图')
}

/** Steps down to lower resolutions while the credit does not suffice. */
export async function generateImagesWithRetry(
  model: string,
  prompt: string,
  options: ImageOptions,
  sessionId: string,
  callbacks: GenerationCallbacks = {},
): Promise<GeneratedImages> {
  const config = resolveImageModelConfig(model)
  const sources = referencesOf(options)
  const ratio = imageAspectRatio(options.ratio, prompt)
  const { imageDraftVersion, imageWebVersion } = jimengSettings()
  const params = { da_version: imageDraftVersion, web_component_open_flag: 1, web_version: imageWebVersion }

  async function generateImages(resolution: string): Promise<GeneratedImages> {
    const references: string[] = []
    for (const source of sources) {
      const { image_uri } = await uploadFile(sessionId, source, options.localMediaAccessToken)
      references.push(image_uri)
    }
    await ensureCredit(sessionId)
    // Nothing can call back an image at the service.
    if (callbacks.shouldCancel?.()) throw new JimengError('IMAGE_GENERATION_CANCELLED', '图片生成已取消')
    const order: ImageOrder = { config, prompt, negativePrompt: options.negativePrompt, resolution, ratio, references }
    const answer = await jimengRequest('POST', GENERATE_PATH, sessionId, { params, data: imageRequestBody(order) })
    const historyId = historyIdOf(answer)
    if (!historyId) throw generationFailed('记录ID不存在')
    return { historyId, urls: await pollImageResult(historyId, sessionId, callbacks) }
  }

  const { supportedResolutions, defaultResolution } = config
  const wanted = supportedResolutions.find((resolution) => resolution === options.resolution) ?? defaultResolution
  for (const resolution of supportedResolutions.slice(supportedResolutions.indexOf(wanted))) {
    try {
      return await generateImages(resolution)
    } catch (error) {
      if (!isCreditFailure(error)) throw error
    }
  }
  throw new JimengError('INSUFFICIENT_CREDITS', '积分不足，已降至最低画质仍然不足')
}
