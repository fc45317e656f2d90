import type { AiSettingsInput } from '../ai/types'
import type { AssetExtractionCommand, AssetExtractionView } from '../extraction/view'
import { hostEvent, request } from './define'

export const extractionRequests = {
  /** A start or a resume needs the settings, and is answered as soon as the run is under way. Null: there is no run. */
  assetExtraction: request<
    { command: AssetExtractionCommand; settings?: AiSettingsInput },
    { result: AssetExtractionView | null }
  >('plotvane:asset-extraction', '提取任务操作失败'),
}

export const extractionEvents = {
  onAssetExtractionProgress: hostEvent<AssetExtractionView>('plotvane:asset-extraction-progress'),
}
