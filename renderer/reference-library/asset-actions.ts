import { BookOpenText, Fingerprint, ListTree, RotateCcw } from '@lucide/vue'
import { isLongTextJobActive } from '@renderer/long-text-decomposition/jobs'
import type { ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import { useMessage } from 'naive-ui'
import type { Component } from 'vue'
import { isAssetBusy } from './asset-marks'
import { fullBookJobOf, handleAiDeepAnalyze } from './deconstruction/full-book'
import { handlePlotDeconstruct } from './deconstruction/plot'
import { handleStyleFingerprintExtract } from './deconstruction/style-fingerprint'

/** What an author can have done with a work, as a button above its documents. */
export interface AssetAction {
  label: string
  icon: Component
  isShown?(asset: ReferenceAssetLibrary): boolean
  /** It is under way. The button shows it, and still takes a click, which is answered with a word. */
  isBusy(asset: ReferenceAssetLibrary): boolean
  run(asset: ReferenceAssetLibrary): unknown
}

/** The one list of these buttons, in their order. Called in the page's setup. */
export function useAssetActions(): readonly AssetAction[] {
  const message = useMessage()
  return [
    {
      label: '拆情节',
      icon: ListTree,
      isShown: (asset) => !asset.isEpisodeOutline,
      isBusy: ({ id }) => isAssetBusy('plot', id),
      run: (asset) => handlePlotDeconstruct(asset, message),
    },
    {
      label: '提取风格指纹',
      icon: Fingerprint,
      isBusy: ({ id }) => isAssetBusy('fingerprint', id),
      run: (asset) => handleStyleFingerprintExtract(asset, message),
    },
    {
      label: '完整拆书',
      icon: BookOpenText,
      isBusy: ({ id }) => isAssetBusy('full-job', id),
      run: (asset) => handleAiDeepAnalyze(asset, message),
    },
    {
      label: '重新完整拆书',
      icon: RotateCcw,
      isShown({ id }) {
        const job = fullBookJobOf(id)
        return job !== undefined && !isLongTextJobActive(job)
      },
      isBusy: () => false,
      run: (asset) => handleAiDeepAnalyze(asset, message, true),
    },
  ]
}
