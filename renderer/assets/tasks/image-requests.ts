import { reviewImagePrompt } from '@renderer/images/preferences'
import { platformApi } from '@renderer/platform/api'
import type {
  EditAssetImageRequest,
  GenerateAssetImageRequest,
  GeneratedAssetImages,
  RedrawnImage,
  UpscaleSceneImageRequest,
} from '@shared/assets/requests'
import type { Failure } from '@shared/channels'
import { getImageProviderPreset } from '@shared/images/provider-presets'
import { HIGH_RES_LANDSCAPE_IMAGE_SIZE } from '@shared/images/sizes'
import type { ImageOwner } from '@shared/images/types'
import { enabledVisualStyleReferencePaths } from '@shared/visual-style/references'
import { mergeStoredImages, type StoredImages, storeImage, takeStored, unpublishedWarning } from '../images/storing'
import type { AssetKit } from '../kit'
import type { ImageTask } from './image-task'

export type GenerationRequest = Omit<GenerateAssetImageRequest, 'settings' | 'projectId' | 'requestId'> &
  Partial<Pick<GenerateAssetImageRequest, 'settings'>>

export interface RedrawRequest
  extends Pick<
      UpscaleSceneImageRequest,
      'size' | 'referenceImageDataUrls' | 'imagePaths' | 'nineGridShotNumber' | 'storeAs' | 'newState'
    >,
    Pick<EditAssetImageRequest, 'variantId'> {
  imagePath: string
  prompt: string
  /** The errors when the host gives none: of the redrawing, and of storing its result. */
  failure: string
  saveFailure?: string
  /** Stopping it aborts the request, and nothing is stored. */
  task?: ImageTask
}

/** The project's style references for the kind, as far as the image line takes any. */
export function activeStyleReferencePaths(
  { store, kind }: Pick<AssetKit, 'store' | 'kind'>,
  projectId = store.selectedProjectId,
): string[] {
  if (!getImageProviderPreset(store.appSettings.imageProvider).supportsImageReferences) return []
  return enabledVisualStyleReferencePaths(store.getProjectWorkspace(projectId).visualStyleProfile, kind.kind)
}

function orderOf({ store }: AssetKit, { projectId }: ImageOwner) {
  return {
    settings: store.appSettings,
    projectId,
    size: HIGH_RES_LANDSCAPE_IMAGE_SIZE,
    quality: 'HIGH',
    aspectRatio: '16:9',
  }
}

/** With its code, which tells a batch whether the order can be sent again. */
const failureOf = ({ error, code }: Failure, fallback: string) => Object.assign(new Error(error || fallback), { code })

/** Has the host generate and list one picture, and mirrors its list. The prompt passes the content review here. */
export async function generateImage(
  kit: AssetKit,
  task: ImageTask,
  request: GenerationRequest,
): Promise<GeneratedAssetImages> {
  const { owner, token } = task
  await kit.ensureSaved()
  if (!kit.recordOf(owner)) throw new Error(`${kit.label}已不存在`)
  const answer = await token.order(() =>
    platformApi[kit.kind.generateMember]({
      ...orderOf(kit, owner),
      ...request,
      prompt: reviewImagePrompt(request.prompt),
      [kit.kind.idField]: owner.entityId,
      requestId: task.key,
    }),
  )
  if (!answer.success) throw failureOf(answer, task.failure)
  if (answer.images.length === 0) throw new Error(task.failure)
  const warning = unpublishedWarning(answer, `${kit.label}图片已生成到本机候选`)
  const merged = mergeStoredImages(kit, owner, answer)
  // The closing message of a batch counts what still waits for the team.
  await kit.store.refreshWorkspaceImagePublicationStatuses(owner.projectId).catch(() => {})
  return { ...answer, ...merged, warning }
}

/** Has a stored picture of `owner` redrawn. */
export async function requestRedraw(
  kit: AssetKit,
  owner: ImageOwner,
  { failure, task, ...fields }: Omit<RedrawRequest, 'saveFailure'>,
): Promise<RedrawnImage> {
  const { entityType } = kit.kind
  const prompt = reviewImagePrompt(fields.prompt)
  const order = { ...orderOf(kit, owner), outputFormat: 'png', ...fields, prompt, requestId: task?.key }
  const request = () =>
    entityType === 'scene_location'
      ? platformApi.upscaleSceneAssetImage({ ...order, sceneId: owner.entityId })
      : platformApi.editGraphAssetImage({ ...order, entityType, entityId: owner.entityId })
  const answer = await (task ? task.token.order(request) : request())
  if (!answer.success) throw failureOf(answer, failure)
  if (!answer.result.dataUrl) throw new Error(failure)
  return answer.result
}

/** Has a stored picture of `owner` redrawn, and stores the result beside it. */
export async function redrawImage(
  kit: AssetKit,
  owner: ImageOwner,
  { saveFailure = kit.wording.retouch.saveFailure, storeAs = 'picture', ...request }: RedrawRequest,
): Promise<StoredImages> {
  const { dataUrl, stored } = await requestRedraw(kit, owner, { ...request, storeAs })
  if (stored) return takeStored(kit, owner, stored)
  // A backend of an earlier version only draws.
  return storeImage(kit, owner, { dataUrl, splitFourView: storeAs === 'four-views' }, { failure: saveFailure })
}
