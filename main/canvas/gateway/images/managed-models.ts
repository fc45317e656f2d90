import { isUnsupportedLocalRoute } from '@shared/cloud/supported-lines'
import { GPT_PIXEL_SIZE_MODELS } from '@shared/images/models'
import { trimmedText } from '@shared/values'

/** A provider, "::" and a model. */
const MANAGED_CANVAS_IMAGE_MODEL_ID = /^[a-z\d][\w.:/@+-]{0,127}::[a-z\d][\w.:/@+-]{0,199}$/i
const URL_SCHEME = /^[a-z][a-z\d+.-]*:\/\//i

const AIHUB_CANVAS_IMAGE_MODEL = /^aihub:(.+):image$/s
const AIHUB_MODEL_NAME = /^[a-z\d][a-z\d._/-]{0,199}$/
const AIHUB_CLOUD_IMAGE_PROVIDER = 'desktop-line:aihub'

export function isManagedCanvasImageModelId(value: string): boolean {
  const id = value.trim()
  return MANAGED_CANVAS_IMAGE_MODEL_ID.test(id) && !URL_SCHEME.test(id) && !isUnsupportedLocalRoute(id)
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return ''
  }
}

/** The cloud's key of a model that the canvas names as one of the hub. */
export function resolveAihubCanvasImageModel(value: string): string | undefined {
  const [, encoded = ''] = AIHUB_CANVAS_IMAGE_MODEL.exec(value.trim().toLowerCase()) ?? []
  const name = trimmedText(decoded(encoded))
  return AIHUB_MODEL_NAME.test(name) ? `${AIHUB_CLOUD_IMAGE_PROVIDER}::${name}` : undefined
}

/** Whether the cloud makes images with the model. All others are left to whoever knows them. */
export function isManagedImageModel(value: string): boolean {
  const isBareGptModel = GPT_PIXEL_SIZE_MODELS.includes(value.toLowerCase())
  return isBareGptModel || resolveAihubCanvasImageModel(value) !== undefined || isManagedCanvasImageModelId(value)
}
