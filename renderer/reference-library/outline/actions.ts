import { ListPlus, ListRestart } from '@lucide/vue'
import { useConfirm } from '@renderer/design/confirm'
import { useMessage } from 'naive-ui'
import type { AssetAction } from '../asset-actions'
import { isAssetBusy } from '../asset-marks'
import {
  continueTenEpisodeBlocks,
  importEpisodeOutline,
  isEpisodeOutlineAsset,
  isImportingOutline,
  lacksTenEpisodeBlocks,
  reparseEpisodeOutlineAsset,
} from './import-outline'

export function useOutlineImport() {
  const messages = useMessage()
  return { isImportingOutline, importOutline: () => importEpisodeOutline(messages) }
}

export function useOutlineActions(): AssetAction[] {
  const messages = useMessage()
  const confirm = useConfirm()
  return [
    {
      label: '继续生成十集情节块',
      icon: ListPlus,
      isShown: lacksTenEpisodeBlocks,
      isBusy: ({ id }) => isAssetBusy('outline', id),
      run: (asset) => continueTenEpisodeBlocks(asset, messages),
    },
    {
      label: '重新解析集纲',
      icon: ListRestart,
      isShown: isEpisodeOutlineAsset,
      isBusy: ({ id }) => isAssetBusy('outline', id),
      run: (asset) => reparseEpisodeOutlineAsset(asset, messages, confirm),
    },
  ]
}
