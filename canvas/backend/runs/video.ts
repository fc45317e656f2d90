import { asText, nowIso, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import type { CardResult } from '../../board/outputs'
import { GatewayError } from '../gateway'
import { videoRequest } from './requests'
import {
  failureOf,
  type GenerationResults,
  type GenerationServices,
  type GenerationTask,
  isPassing,
  isRefusal,
  mimeTypeFrom,
  NEVER_ARRIVED,
  prepare,
  query,
  SEARCHES,
} from './task'

/** Asks which task the request has become. It is never sent a second time. */
async function findSubmitId({ gateway, run, update, pause }: GenerationTask, cause?: unknown): Promise<string> {
  update({ state: 'searching', message: cause ? failureOf(cause) : undefined })
  const path = query('/api/v2/vq/video-recovery', { requestId: run.requestId, modelId: run.model })
  for (let attempt = 1, searches = 0; ; attempt++) {
    try {
      const submitId = trimmedText((await gateway.getJson(path)).submitId)
      if (submitId) return submitId
      if (++searches === SEARCHES) throw cause ?? new Error(NEVER_ARRIVED)
    } catch (error) {
      if (searches === SEARCHES || !isPassing(error)) throw error
      update({ message: failureOf(error) })
    }
    await pause(attempt)
  }
}

async function submit(task: GenerationTask): Promise<string> {
  const { gateway, run, card, assets } = task
  if (!card) return findSubmitId(task)
  const { path, body } = videoRequest(card, await prepare(task, card), run.requestId, assets())
  try {
    const submitId = trimmedText((await gateway.postJson(path, body)).submitId)
    if (submitId) return submitId
  } catch (error) {
    if (isRefusal(error)) throw error
    return findSubmitId(task, error)
  }
  return findSubmitId(task)
}

function resultOf({ url, mimeType, localPersistenceStatus }: UnknownRecord): CardResult {
  const result = { kind: 'video' as const, url: asText(url), mimeType: mimeTypeFrom(mimeType, 'video/mp4') }
  return { ...result, createdAt: nowIso(), ...(localPersistenceStatus !== 'succeeded' && { arrival: 'pending' }) }
}

export async function generateVideo(task: GenerationTask): Promise<GenerationResults> {
  const { gateway, update, pause } = task
  const submitId = task.run.submitId ?? (await submit(task))
  update({ state: 'generating', submitId, message: undefined })
  for (let attempt = 1; ; attempt++) {
    try {
      const answer = await gateway.getJson(query('/api/v2/dreamina/query_result', { submitId }))
      if (answer.status === 'success') return { results: recordList(answer.outputs).map(resultOf) }
      if (answer.status === 'failed') throw new GatewayError(asText(answer.message), 400, asText(answer.code))
      if (task.run.message) update({ message: undefined })
    } catch (error) {
      if (!isPassing(error)) throw error
      update({ message: failureOf(error) })
    }
    await pause(attempt)
  }
}

/** Waits until the video lies on this machine. Until then it plays from the cloud. Answers why it does not arrive. */
export async function awaitArrival({ gateway, pause }: GenerationServices, url: string, isRetry: boolean) {
  let failures = 0
  for (let attempt = 1; ; attempt++) {
    const retry = isRetry && attempt === 1
    try {
      const path = query('/api/v2/vq/video-readiness', { sourceUrl: url, ...(retry && { retry: '1' }) })
      const { status, error } = await gateway.getJson(path)
      if (status === 'ready') return undefined
      if (status === 'failed') return asText(error)
      failures = 0
    } catch (error) {
      if (++failures === SEARCHES) return failureOf(error)
    }
    await pause(attempt)
  }
}
