import { randomInt, randomUUID } from 'node:crypto'
import type { CanvasCharacterVoiceBinding } from '@shared/canvas/media-references'
import { draftContent, metadata, part, uploadedImage } from './draft'
import { buildMetaListFromPrompt, type OmniReferenceMaterial } from './meta-list'
import { jimengSettings } from './settings'
import type { VideoTerms } from './video-terms'

export interface VideoOrder extends VideoTerms {
  prompt: string
  ratio: string
  /** In seconds. */
  duration: number
}

export const REFERENCE_DRAFT_VERSION = '3.3.12'

function commerceInfo(benefitType: string) {
  const info = {
    benefit_type: benefitType,
    resource_id: 'generate_video',
    resource_id_type: 'str',
    resource_sub_type: 'aigc',
  }
  return { m_video_commerce_info: info, m_video_commerce_info_list: [info] }
}

interface ComponentParts {
  createdAtMs: string | number
  seed: number
  /** What only one kind of video gives. */
  input: object
  metrics: string
}

function videoComponent(order: VideoOrder, { createdAtMs, seed, input, metrics }: ComponentParts) {
  const { modelReqKey, ratio, resolution, duration } = order
  const commonInput = { ...part(), video_mode: 2, fps: 24, resolution, duration_ms: duration * 1000 }
  const text_to_video_params = {
    ...part(),
    model_req_key: modelReqKey,
    priority: 0,
    seed,
    video_aspect_ratio: ratio,
    video_gen_inputs: [{ ...commonInput, ...input }],
  }
  return {
    type: 'video_base_component',
    id: randomUUID(),
    min_version: '1.0.0',
    metadata: metadata(createdAtMs),
    generate_type: 'gen_video',
    aigc_mode: 'workbench',
    abilities: { ...part(), gen_video: { ...part(), text_to_video_params, video_task_extra: metrics } },
  }
}

const newMetrics = () =>
  JSON.stringify({
    enterFrom: 'click',
    isDefaultSeed: 1,
    promptSource: 'custom',
    isRegenerate: false,
    originSubmitId: randomUUID(),
  })

const frameImage = (uri: string | undefined) => uri && uploadedImage(uri, 1024)

/** `frames` are the uploaded first and last picture, as far as they are given. */
export function videoRequestBody(order: VideoOrder, [firstFrame, endFrame]: readonly string[]) {
  const { videoAppId, videoDraftVersion } = jimengSettings()
  const component = videoComponent(order, {
    createdAtMs: Date.now(),
    seed: 2_500_000_000 + randomInt(100_000_000),
    metrics: newMetrics(),
    input: {
      min_version: '3.0.5',
      prompt: order.prompt,
      first_frame_image: frameImage(firstFrame),
      end_frame_image: frameImage(endFrame),
    },
  })
  return {
    extend: { root_model: order.modelReqKey, ...commerceInfo(order.benefitType) },
    submit_id: randomUUID(),
    metrics_extra: newMetrics(),
    draft_content: draftContent({ min_version: '3.0.5', version: videoDraftVersion }, component),
    http_common_info: { aid: videoAppId },
  }
}

function materialEntry(material: OmniReferenceMaterial) {
  const { type, name } = material
  const common = { type, id: randomUUID(), source_from: 'upload', name }
  if (material.type === 'image') {
    const { uri } = material
    const size = { width: 1280, height: 720 }
    const image_info = { ...common, platform_type: 1, image_uri: uri, uri, ...size, format: '', aigc_image: part() }
    return { ...part(), material_type: type, image_info }
  }
  const { vid, fps, width, height, duration } = material
  return type === 'video'
    ? { ...part(), material_type: type, video_info: { ...common, vid, fps, width, height, duration } }
    : { ...part(), material_type: type, audio_info: { ...common, vid, duration } }
}

export function referenceVideoRequestBody(
  order: VideoOrder,
  materials: readonly OmniReferenceMaterial[],
  characterVoiceBindings?: readonly CanvasCharacterVoiceBinding[],
) {
  const { videoAppId, imageMaterialCode, videoMaterialCode, audioMaterialCode } = jimengSettings()
  const codes = { image: imageMaterialCode, video: videoMaterialCode, audio: audioMaterialCode }
  const { modelReqKey, benefitType, duration, prompt } = order
  const submitId = randomUUID()
  const scene = {
    type: 'video',
    scene: 'BasicVideoGenerateButton',
    modelReqKey,
    videoDuration: duration,
    materialTypes: [...new Set(materials.map(({ type }) => codes[type]))],
  }
  const metrics = JSON.stringify({
    isDefaultSeed: 1,
    originSubmitId: submitId,
    isRegenerate: false,
    enterFrom: 'click',
    position: 'page_bottom_box',
    functionMode: 'omni_reference',
    sceneOptions: JSON.stringify([scene]),
  })
  const component = videoComponent(order, {
    createdAtMs: String(Date.now()),
    seed: randomInt(1_000_000_000),
    metrics,
    input: {
      min_version: REFERENCE_DRAFT_VERSION,
      // It travels in the list of texts and media.
      prompt: '',
      idip_meta_list: [],
      unified_edit_input: {
        material_list: materials.map(materialEntry),
        meta_list: buildMetaListFromPrompt(prompt, materials, characterVoiceBindings),
      },
    },
  })
  const editComponent = { ...component, process_type: 1 }
  const versions = {
    min_version: REFERENCE_DRAFT_VERSION,
    min_features: ['AIGC_Video_UnifiedEdit'],
    version: REFERENCE_DRAFT_VERSION,
  }
  return {
    extend: { root_model: modelReqKey, workspace_id: 0, ...commerceInfo(benefitType) },
    submit_id: submitId,
    metrics_extra: metrics,
    draft_content: draftContent(versions, editComponent),
    http_common_info: { aid: videoAppId },
  }
}
