import type { ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import type { Component } from 'vue'

/** What an author can have done with a work, as a button above its documents. */
export interface AssetAction {
  label: string
  icon: Component
  isShown?(asset: ReferenceAssetLibrary): boolean
  /** It is under way, and the button shows it. */
  isBusy(asset: ReferenceAssetLibrary): boolean
  run(asset: ReferenceAssetLibrary): unknown
}
