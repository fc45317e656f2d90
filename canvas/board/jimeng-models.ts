import type { ProjectedCatalog, ProjectedMode, ProjectedModel } from '@shared/canvas/catalog/projected'
import { JIMENG_IMAGE_RATIOS, JIMENG_VIDEO_RATIOS, type JimengLocalModel } from '@shared/jimeng/models'

/** The shape that comes first is the one that a new card has. */
const withFirst = (first: string, ratios: readonly string[]) => [first, ...ratios.filter((ratio) => ratio !== first)]

function videoModesOf({ maxDuration = 5, maxReferenceDuration = 15 }: JimengLocalModel): ProjectedMode[] {
  const isFree = maxDuration > 10
  const plain = { min: isFree ? 4 : 5, max: maxDuration, step: isFree ? 1 : 5, default: 5 }
  const inputs = { image: 9, video: 3, audio: 3 }
  return [
    { label: '文生视频', value: 'text-to-video', allowedInputs: {}, ...plain },
    { label: '全能参考', value: 'multimodal', allowedInputs: inputs, min: 4, max: maxReferenceDuration, default: 5 },
    { label: '首帧', value: 'first-frame', allowedInputs: { image: 1 }, ...plain },
    { label: '首尾帧', value: 'i2v-first-last-frame', allowedInputs: { image: 2 }, ...plain },
  ]
}

function projectModel(model: JimengLocalModel): ProjectedModel {
  const { id, type, name, resolutions, defaultResolution } = model
  const common = { value: id, label: `即梦本地 · ${name}`, resolutions, defaultResolution }
  if (type === 'video') {
    return { ...common, aspectRatios: withFirst('16:9', JIMENG_VIDEO_RATIOS), videoModes: videoModesOf(model) }
  }
  const imageModes = [{ label: '参考生图', value: 'reference', allowedInputs: { image: 10 } }]
  return { ...common, aspectRatios: withFirst('1:1', JIMENG_IMAGE_RATIOS), imageModes }
}

type Models = ProjectedCatalog['modelsByType']

/** The models of the cloud, and after them those of the author's own Jimeng account. */
export function withJimengModels(ofCloud: Models, own: readonly JimengLocalModel[]): Models {
  const ownOf = (type: JimengLocalModel['type']) => own.filter((model) => model.type === type).map(projectModel)
  return { ...ofCloud, image: [...ofCloud.image, ...ownOf('image')], video: [...ofCloud.video, ...ownOf('video')] }
}
