/*
 * Orders a video, follows the order until the cloud reports its end, and separately waits for the
 * finished file. `generateVideo` takes the submit id from the run or gets it through `submit`,
 * which falls back on `findSubmitId` when the outcome of the post is unclear. Questions about an
 * order go through `follow`, so the status of an error thrown here decides whether it asks again.
 */
import { asText, nowIso, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import type { CardResult, CardRun } from '../../board/outputs'
import { GatewayError } from '../gateway'
import { videoRequest } from './requests'
import {
  asOwner,
  failureOf,
  follow,
  type GenerationResults,
  type GenerationServices,
  type GenerationTask,
  isRefusal,
  isUnknown,
  mimeTypeFrom,
  NEVER_ARRIVED,
  prepare,
  query,
  SEARCHES,
} from './task'

/** Asks which task the request has become. It is never sent a second time. */
async function findSubmitId(task: GenerationTask, cause?: unknown): Promise<string> {
  const { gateway, run, update } = task
  update({ state: 'searching', message: cause ? failureOf(cause) : undefined })
  const path = query('/api/v2/vq/video-recovery', { requestId: run.requestId, modelId: run.model })
  async function search(): Promise<string> {
    const submitId = trimmedText((await gateway.getJson(path, asOwner(run))).submitId)
    // As a 404 the missing id counts as a denial in `follow`, and the third one ends the search.
    // Passing failures in between neither count nor reset the count.
    if (!submitId) throw new GatewayError(NEVER_ARRIVED, 404, '')
    return submitId
  }
  return follow(task, search, { denials: SEARCHES }).catch((error) => {
    // When nothing is found, the failure of the post itself says more than the 404, so it goes
    // first if there is one.
    throw isUnknown(error) ? (cause ?? error) : error
  })
}

async function submit(task: GenerationTask): Promise<string> {
  const { gateway, run, card, readAssets } = task
  if (!card) return findSubmitId(task)
  // This stands outside the `try`: nothing has been posted yet, so a failure here needs no search.
  const { path, body } = videoRequest(card, await prepare(task, card), run.requestId, await readAssets())
  try {
    const submitId = trimmedText((await gateway.postJson(path, body)).submitId)
    if (submitId) return submitId
  } catch (error) {
    // A 422 ends here, while a 409 or 503 may have left an order behind and leads to the search. A
    // `submissionState` on the error overrides the status.
    if (isRefusal(error)) throw error
    return findSubmitId(task, error)
  }
  return findSubmitId(task)
}

function resultOf({ url, mimeType, localPersistenceStatus }: UnknownRecord, { account }: CardRun): CardResult {
  const result = { kind: 'video' as const, url: asText(url), mimeType: mimeTypeFrom(mimeType, 'video/mp4') }
  // Any other status, a missing one too, leaves the result pending, with the account that
  // `awaitArrival` needs for its questions.
  const hasArrived = localPersistenceStatus === 'succeeded'
  return { ...result, createdAt: nowIso(), ...(!hasArrived && { arrival: 'pending', account }) }
}

export async function generateVideo(task: GenerationTask): Promise<GenerationResults> {
  const { gateway, update } = task
  const submitId = task.run.submitId ?? (await submit(task))
  update({ state: 'generating', submitId, message: undefined })
  return follow(task, async () => {
    const answer = await gateway.getJson(query('/api/v2/dreamina/query_result', { submitId }), asOwner(task.run))
    // `follow` gives up on a 400. The 503 below is passing, so its message is shown and the
    // question repeated; `undefined` just means not yet.
    if (answer.status === 'failed') throw new GatewayError(asText(answer.message), 400, asText(answer.code))
    if (answer.status !== 'success' && answer.message) throw new GatewayError(asText(answer.message), 503, '')
    if (answer.status !== 'success') return undefined
    return { results: recordList(answer.outputs).map((output) => resultOf(output, task.run)) }
  })
}

/** Waits until the video lies on this machine. Until then it plays from the cloud. Answers why it does not arrive. */
export async function awaitArrival(
  { gateway, pause }: GenerationServices,
  { url, account }: Pick<CardResult, 'url' | 'account'>,
  isRetry: boolean,
) {
  let failures = 0
  for (let attempt = 1; ; attempt++) {
    const retry = isRetry && attempt === 1
    try {
      const path = query('/api/v2/vq/video-readiness', { sourceUrl: url, ...(retry && { retry: '1' }) })
      const { status, error } = await gateway.getJson(path, asOwner({ account }))
      if (status === 'ready') return undefined
      if (status === 'failed') return asText(error)
      failures = 0
    } catch (error) {
      const isOwnerAway = error instanceof GatewayError && error.status === 401
      // The third failure in a row gives up with its reason. A 401 does not count, so a lost login
      // is waited out; an answer without a verdict sets the count back to zero.
      if (!isOwnerAway && ++failures === SEARCHES) return failureOf(error)
    }
    await pause(attempt)
  }
}
