import { cloudError } from '@main/cloud/errors'
import type { CanvasModelCatalog } from '@shared/canvas/catalog/types'
import { isMiaowuaiMidjourneyModel } from '@shared/images/models'
import { findEnabledModel } from '../model-catalog/enabled'

const FROM_TEXT = 'text-to-image'
const FROM_IMAGE = 'image-to-image'

/** What the model is to do with so many references. Of a model that the catalog does not have, nothing is known. */
export function resolveManagedImageMode(
  catalog: CanvasModelCatalog,
  model: string,
  requested: string | undefined,
  referenceCount: number,
): string | undefined {
  const entry = findEnabledModel(catalog, 'image', model)
  if (!entry) return requested
  const modes = entry.imageModes.map(({ value }) => value)
  const takesImages = modes.includes(FROM_IMAGE)
  const takesText = modes.includes(FROM_TEXT)
  const hasReferences = referenceCount > 0
  const isPlain = !requested || requested === FROM_TEXT || requested === FROM_IMAGE
  if (takesImages && isPlain && isMiaowuaiMidjourneyModel(model)) return hasReferences ? FROM_IMAGE : FROM_TEXT

  function implied(): string | undefined {
    if (takesImages && (hasReferences || !takesText)) return FROM_IMAGE
    return takesText && !hasReferences ? FROM_TEXT : undefined
  }
  const needsImages = takesImages && !takesText
  const mode = !requested || (requested === FROM_TEXT && needsImages) ? implied() : requested
  if (mode && !modes.includes(mode)) {
    const status = 403
    throw cloudError('所选图片模式未被当前云端模型启用。', { code: 'MANAGED_IMAGE_MODE_UNAVAILABLE', status })
  }
  if (mode === FROM_IMAGE && !hasReferences) {
    const code = 'MANAGED_IMAGE_REFERENCE_REQUIRED'
    throw cloudError('当前模型仅支持图生图，请先连接至少一张参考图。', { code, status: 400 })
  }
  return mode
}
