import { DEFAULT_IMAGE_QUALITY } from '@main/cloud/images/types'
import type { CharacterVisualForm } from '@shared/characters/types'
import { CHARACTER_IMAGE_ASPECT_RATIO_LABEL, HIGH_RES_LANDSCAPE_IMAGE_SIZE } from '@shared/images/sizes'
import { trimmedText, type UnknownRecord } from '@shared/values'
import { characterAssetPromptLayoutMismatch } from '@shared/visual-style/layout-checks'

/** What every request for a picture names, with the defaults. */
export function readImageOrder(fields: UnknownRecord) {
  return {
    projectId: trimmedText(fields.projectId),
    prompt: trimmedText(fields.prompt),
    size: trimmedText(fields.size) || HIGH_RES_LANDSCAPE_IMAGE_SIZE,
    quality: trimmedText(fields.quality) || DEFAULT_IMAGE_QUALITY,
    aspectRatio: trimmedText(fields.aspectRatio) || CHARACTER_IMAGE_ASPECT_RATIO_LABEL,
    requestId: trimmedText(fields.requestId),
  }
}

/** Refuses a human sheet for a beast. */
export function assertCharacterLayout(prompt: string, form: CharacterVisualForm | undefined): void {
  const mismatch = characterAssetPromptLayoutMismatch(prompt, form)
  if (mismatch) throw new Error(mismatch)
}
