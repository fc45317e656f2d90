import { platformApi } from '@renderer/platform/api'
import type { AdaptationCheckpoint } from '@shared/adaptation/run-types'
import { asRecord, type UnknownRecord } from '@shared/values'
import type { AdaptationSession } from '../session'

export interface StoredPass extends Pick<AdaptationCheckpoint, 'stage' | 'chunkIndex'> {
  payload: UnknownRecord
}

/** Those of the run's present text. None when they cannot be read: then the work is done anew. */
export async function readPasses({ run }: AdaptationSession): Promise<StoredPass[]> {
  if (!run.value) return []
  const { id: runId, sourceContentHash } = run.value
  const answer = await platformApi.listAdaptationCheckpoints({ runId })
  if (!answer.success) return []
  return answer.result
    .filter((stored) => stored.sourceContentHash === sourceContentHash)
    .map(({ stage, chunkIndex, payload }) => ({ stage, chunkIndex, payload: asRecord(payload) }))
}
