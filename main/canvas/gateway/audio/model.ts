import type { CanvasAudioModel, CanvasModelCatalog } from '@shared/canvas/catalog/types'
import { findEnabledModel, isCloudModelEnabled } from '../model-catalog/enabled'
import type { ManagedAudioMode } from './request'

/** Nothing stands in for a model that was asked for by name. */
export function resolveManagedAudioModel(
  catalog: CanvasModelCatalog,
  mode: ManagedAudioMode,
  requested?: string,
): CanvasAudioModel | undefined {
  if (requested) return findEnabledModel(catalog, 'audio', requested)
  const able = catalog.audio.filter(
    (entry) => isCloudModelEnabled(entry, 'audio') && entry.audioModes.some(({ value }) => value === mode),
  )
  return able.find(({ audio }) => audio.isDefault) ?? able[0]
}
