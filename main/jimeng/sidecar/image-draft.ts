import { randomInt, randomUUID } from 'node:crypto'
import type { ImageAspectRatio } from './aspect-ratio'
import { draftContent, metadata, part, uploadedImage } from './draft'
import type { JimengImageModelConfig } from './model-tables'
import { jimengSettings } from './settings'

const STRENGTH = 0.5

export interface ImageOrder {
  config: JimengImageModelConfig
  prompt: string
  negativePrompt?: string
  resolution: string
  ratio: ImageAspectRatio
  /** What the service calls the uploaded pictures. */
  references: readonly string[]
}

function sizeOf({ resolution, ratio }: ImageOrder) {
  const { imageSizes1k, imageSizes2k, imageSizes4k } = jimengSettings()
  const sizes = resolution === '4k' ? imageSizes4k : resolution === '2k' ? imageSizes2k : imageSizes1k
  const { width, height } = sizes[ratio]
  return { ...part(), height, width, resolution_type: resolution }
}

function metricsOf({ config, resolution, references }: ImageOrder, submitId: string): string {
  const { modelReqKey, benefitCountByResolution } = config
  const { baseUrl } = jimengSettings()
  const scene = {
    type: 'image',
    scene: 'ImageBasicGenerate',
    modelReqKey,
    resolutionType: resolution,
    abilityList: references.map(() => ({
      abilityName: 'byte_edit',
      strength: STRENGTH,
      source: { imageUrl: `blob:${baseUrl}/${randomUUID()}` },
    })),
    benefitCount: references.length ? undefined : (benefitCountByResolution[resolution] ?? 1),
    reportParams: {
      enterSource: 'generate',
      vipSource: 'generate',
      extraVipFunctionKey: `${modelReqKey}-${resolution}`,
      useVipFunctionDetailsReporterHoc: true,
    },
  }
  return JSON.stringify({
    promptSource: 'custom',
    generateCount: 1,
    enterFrom: 'click',
    sceneOptions: JSON.stringify([scene]),
    isBoxSelect: false,
    isCutout: false,
    generateId: submitId,
    isRegenerate: false,
  })
}

function textAbility(order: ImageOrder) {
  return {
    ...part(),
    core_param: {
      ...part(),
      model: order.config.modelReqKey,
      prompt: order.prompt,
      negative_prompt: order.negativePrompt ?? '',
      seed: 2_500_000_000 + randomInt(100_000_000),
      sample_strength: STRENGTH,
      image_ratio: jimengSettings().imageRatioCodes[order.ratio],
      large_image_info: sizeOf(order),
    },
    history_option: part(),
  }
}

function blendAbility(order: ImageOrder) {
  const { references } = order
  return {
    ...part(),
    min_features: [],
    core_param: {
      ...part(),
      model: order.config.modelReqKey,
      // Two signs for every picture hold its place.
      prompt: '##'.repeat(references.length) + order.prompt,
      sample_strength: STRENGTH,
      image_ratio: jimengSettings().imageRatioCodes[order.ratio],
      large_image_info: sizeOf(order),
    },
    ability_list: references.map((uri) => ({
      ...part(),
      name: 'byte_edit',
      image_uri_list: [uri],
      image_list: [uploadedImage(uri, 0)],
      strength: STRENGTH,
    })),
    history_option: part(),
    prompt_placeholder_info_list: references.map((_uri, index) => ({ ...part(), ability_index: index })),
    postedit_param: { ...part(), generate_type: 0 },
  }
}

export function imageRequestBody(order: ImageOrder) {
  const { imageAppId, imageDraftVersion, imageMinVersion } = jimengSettings()
  const submitId = randomUUID()
  const hasReferences = order.references.length > 0
  const component = {
    type: 'image_base_component',
    id: randomUUID(),
    min_version: imageMinVersion,
    metadata: metadata(String(Date.now())),
    generate_type: hasReferences ? 'blend' : 'generate',
    aigc_mode: 'workbench',
    abilities: { ...part(), ...(hasReferences ? { blend: blendAbility(order) } : { generate: textAbility(order) }) },
  }
  const versions = { min_version: imageMinVersion, min_features: [], version: imageDraftVersion }
  return {
    extend: { root_model: order.config.modelReqKey },
    submit_id: submitId,
    metrics_extra: metricsOf(order, submitId),
    draft_content: draftContent(versions, component),
    http_common_info: { aid: imageAppId },
  }
}
