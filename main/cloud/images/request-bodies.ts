// The three gateway requests as they travel.
import { isUnsupportedLocalRoute } from '@shared/cloud/supported-lines'
import type { PublicSession } from '@shared/cloud/types'
import { CLOUD_IMAGE_MODEL } from '@shared/settings/cloud-lines'
import { trimmedText } from '@shared/values'
import { type CloudImageDimensions, normalizeCloudImageDimensions } from './dimensions'
import { type ImagePart, imageBlobFromDataUrl, imageForm } from './image-data'
import {
  type CloudImageRequestBody,
  DEFAULT_IMAGE_FORMAT,
  DEFAULT_IMAGE_QUALITY,
  RECOVERABLE_DESKTOP_IMAGE_DELIVERY,
} from './types'

export const CLOUD_IMAGE_GATEWAY_TIMEOUT_MS = 600_000

const MANAGED_MODEL_ID = /^\w[\w.:/@+-]*$/
const DEFAULT_UPSCALE_PROMPT = '保持原图构图、主体、风格和细节一致，进行高清放大，不新增无关元素。'

export interface Submission {
  request: CloudImageRequestBody
  model: string
  dimensions: CloudImageDimensions
  session: PublicSession
}

/** A model that is not forced leaves the choice of the line to the cloud. */
export function isManagedForcedImageModel(model: string): boolean {
  const id = model.trim().toLowerCase()
  return MANAGED_MODEL_ID.test(id) && !isUnsupportedLocalRoute(id) && id !== CLOUD_IMAGE_MODEL
}

const modelFields = (model: string) => (isManagedForcedImageModel(model) ? { model, forcedModelKey: model } : {})

function dimensionFields({ size, resolution, aspectRatio }: CloudImageDimensions) {
  return { size, resolution: resolution || undefined, aspectRatio: aspectRatio || undefined }
}

function ownerFields({ session, request: { recoveryContext } }: Submission) {
  const scope = {
    organizationId: session.activeOrganizationId || undefined,
    teamId: session.activeTeamId || undefined,
  }
  if (!recoveryContext) return scope
  const { clientTaskId, projectId, targetType, targetId } = recoveryContext
  const deliveryMode = RECOVERABLE_DESKTOP_IMAGE_DELIVERY
  return { ...scope, deliveryMode, clientTaskId, projectId, targetType, targetId, locale: 'zh' }
}

export function generateBody(submission: Submission): string {
  const { request, model, dimensions } = submission
  const imageDataUrls = request.imageDataUrls ?? []
  return JSON.stringify({
    ...modelFields(model),
    timeoutMs: CLOUD_IMAGE_GATEWAY_TIMEOUT_MS,
    prompt: request.prompt,
    ...dimensionFields(dimensions),
    quality: request.quality || DEFAULT_IMAGE_QUALITY,
    outputFormat: request.outputFormat || DEFAULT_IMAGE_FORMAT,
    seed: request.seed ?? 0,
    negativePrompt: request.negativePrompt ?? '',
    requestKind: request.requestKind || undefined,
    imageDataUrls,
    imageCount: imageDataUrls.length,
    maskImageDataUrl: request.maskImageDataUrl,
    ...ownerFields(submission),
  })
}

export function editForm(submission: Submission, references: ImagePart[]): FormData {
  const { request, model, dimensions } = submission
  const fields = {
    ...modelFields(model),
    prompt: trimmedText(request.prompt),
    ...dimensionFields(dimensions),
    quality: trimmedText(request.quality) || DEFAULT_IMAGE_QUALITY,
    outputFormat: trimmedText(request.outputFormat) || DEFAULT_IMAGE_FORMAT,
    inputFidelity: request.inputFidelity,
    referenceStyleMode: request.referenceStyleMode,
    negativePrompt: trimmedText(request.negativePrompt),
    seed: request.seed,
    requestKind: request.requestKind,
    ...ownerFields(submission),
  }
  return imageForm(fields, references)
}

/** All that an upscale depends on. */
export function upscaleOrder(request: CloudImageRequestBody) {
  const sources = request.imageDataUrls?.length ? request.imageDataUrls : [request.imageDataUrl]
  const fields = {
    imageCount: sources.length,
    timeoutMs: CLOUD_IMAGE_GATEWAY_TIMEOUT_MS,
    prompt: trimmedText(request.prompt) || DEFAULT_UPSCALE_PROMPT,
    ...dimensionFields(normalizeCloudImageDimensions(request)),
    quality: trimmedText(request.quality),
    outputFormat: trimmedText(request.outputFormat) || DEFAULT_IMAGE_FORMAT,
  }
  return { sources, fields }
}

export function upscaleForm({ sources, fields }: ReturnType<typeof upscaleOrder>): FormData {
  const form = imageForm({}, sources.map(imageBlobFromDataUrl), 'image')
  for (const [name, value] of Object.entries(fields)) if (value) form.append(name, String(value))
  return form
}
