import type { AiSettingsInput } from '../ai/types'
import type { CoReadingRunRequest, CoReadingSource } from '../co-reading/types'
import type { CoReadingApproval } from '../co-reading/writes'
import type { AssetExtractionCommand, AssetExtractionView } from '../extraction/view'
import { hostEvent, request } from './define'

export const extractionRequests = {
  /** A start or a resume needs the settings, and is answered as soon as the run is under way. Null: there is no run. */
  assetExtraction: request<
    { command: AssetExtractionCommand; settings?: AiSettingsInput },
    { result: AssetExtractionView | null }
  >('plotvane:asset-extraction', '提取任务操作失败'),

  // Co-reading is a task of the browser edition's backend, which reaches the work through these.
  readCoReadingSource: request<{ projectId: string }, { result: CoReadingSource }>(
    'plotvane:co-reading-source',
    '读取作品失败',
  ),
  /** Goes on with the run that is named, if it is still there; its events tell the rest. */
  runCoReading: request<CoReadingRunRequest, { result: AssetExtractionView | null }>(
    'plotvane:co-reading-run',
    '云端共读失败',
  ),
  writeCoReadingCards: request<CoReadingApproval, { result: { assetIds: string[] } }>(
    'plotvane:co-reading-write',
    '候选入库失败',
  ),
}

export const extractionEvents = {
  onAssetExtractionProgress: hostEvent<AssetExtractionView>('plotvane:asset-extraction-progress'),
}
