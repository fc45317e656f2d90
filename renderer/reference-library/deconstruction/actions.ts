import { BookOpenText, Fingerprint, ListTree, RotateCw } from '@lucide/vue'
import { useConfirm } from '@renderer/design/confirm'
import { isLongTextJobActive } from '@renderer/long-text-decomposition/jobs'
import type { ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import { useMessage } from 'naive-ui'
import type { AssetAction } from '../asset-actions'
import { isAssetBusy } from '../asset-marks'
import { fullBookJobOf, handleAiDeepAnalyze, isFullBookOffered } from './full-book'
import { handlePlotDeconstruct } from './plot'
import { handleStyleFingerprintExtract } from './style-fingerprint'

const hasText = ({ isVideoArchive }: ReferenceAssetLibrary) => !isVideoArchive

export function useDeconstructionActions(): AssetAction[] {
  const messages = useMessage()
  const confirm = useConfirm()
  return [
    {
      label: '拆情节',
      icon: ListTree,
      isShown: (asset) => hasText(asset) && !asset.isEpisodeOutline,
      isBusy: ({ id }) => isAssetBusy('plot', id),
      run: (asset) => handlePlotDeconstruct(asset, messages, confirm),
    },
    {
      label: '提取风格指纹',
      icon: Fingerprint,
      isShown: hasText,
      isBusy: ({ id }) => isAssetBusy('fingerprint', id),
      run: (asset) => handleStyleFingerprintExtract(asset, messages, confirm),
    },
    {
      label: '完整拆书',
      icon: BookOpenText,
      isShown: isFullBookOffered,
      isBusy: ({ id }) => isAssetBusy('full-job', id),
      run: (asset) => handleAiDeepAnalyze(asset, messages, confirm),
    },
    {
      label: '重新完整拆书',
      icon: RotateCw,
      isShown({ id }) {
        const job = fullBookJobOf(id)
        return job !== undefined && !isLongTextJobActive(job)
      },
      isBusy: () => false,
      run: (asset) => handleAiDeepAnalyze(asset, messages, confirm, true),
    },
  ]
}
