import type { AssetIds, DecompositionCommand, DecompositionJob, DecompositionResults } from '../decomposition/types'
import { hostEvent, request } from './define'

export const decompositionRequests = {
  decomposition: request<DecompositionCommand, { result: DecompositionResults[keyof DecompositionResults] }>(
    'plotvane:decomposition',
    '资产拆解操作失败',
  ),
}

export const decompositionEvents = {
  /** After every step of a job. */
  onDecompositionProgress: hostEvent<DecompositionJob>('plotvane:decomposition-progress'),
  /** A job is done, and has written these assets. */
  onDecompositionAssetsChanged: hostEvent<{ projectId: string; ids: AssetIds }>(
    'plotvane:decomposition-assets-changed',
  ),
}
