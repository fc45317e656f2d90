import { ListRestart } from '@lucide/vue'
import { useMessage } from 'naive-ui'
import type { AssetAction } from '../asset-actions'
import { isAssetBusy } from '../asset-marks'
import {
  importEpisodeOutline,
  isEpisodeOutlineAsset,
  isImportingOutline,
  reparseEpisodeOutlineAsset,
} from './import-outline'

export function useOutlineImport() {
  const messages = useMessage()
  return { isImportingOutline, importOutline: () => importEpisodeOutline(messages) }
}

export function useOutlineActions(): AssetAction[] {
  const messages = useMessage()
  return [
    {
      label: '重新解析集纲',
      icon: ListRestart,
      isShown: isEpisodeOutlineAsset,
      isBusy: ({ id }) => isAssetBusy('outline', id),
      run: (asset) => reparseEpisodeOutlineAsset(asset, messages),
    },
  ]
}
