import { retry } from '@shared/async/retry'
import { asRecord, asText, finiteNumber, nowIso, trimmedList, type UnknownRecord } from '@shared/values'
import type { CardResult } from '../../board/outputs'
import { GatewayError, libraryImageName } from '../gateway'
import { imageRequest } from './requests'
import {
  asOwner,
  failureOf,
  follow,
  type GenerationResults,
  type GenerationTask,
  isPassing,
  isRefusal,
  isUnknown,
  mimeTypeFrom,
  NEVER_ARRIVED,
  prepare,
  query,
  SEARCHES,
} from './task'

/** Some clouds know of a picture only once it is drawn, and it is paid for by then. */
const LONGEST_DRAWING_MS = 10 * 60_000

/** Asks what became of the request. It is never sent a second time. */
async function findImages(task: GenerationTask, cause?: unknown): Promise<UnknownRecord> {
  const { gateway, run, projectId, update } = task
  update({ state: 'searching', message: cause ? failureOf(cause) : undefined })
  // Where the cloud itself has answered with a failure, nothing more will appear.
  const isToldOf = cause instanceof GatewayError && ![undefined, 408, 504].includes(cause.cloudStatus)
  const mayAppear = () => !isToldOf && Date.now() < Date.parse(run.startedAt) + LONGEST_DRAWING_MS
  const path = query('/api/v2/vq/image-recover', { clientTaskId: run.requestId, projectId })
  async function search(): Promise<UnknownRecord | undefined> {
    try {
      return await gateway.getJson(path, asOwner(run))
    } catch (error) {
      const isPending = error instanceof GatewayError && error.code === 'CANVAS_MANAGED_IMAGE_RECOVERY_PENDING'
      if (!isPending) throw error
      update({ state: 'generating' })
      return undefined
    }
  }
  return follow(task, search, { denials: SEARCHES, mayAppear }).catch((error) => {
    throw isUnknown(error) ? (cause ?? new Error(NEVER_ARRIVED)) : error
  })
}

/** Copies the images into the library, and then tells the gateway that the cloud may let go of them. */
async function keepImages(
  { gateway, media, pause }: GenerationTask,
  answer: UnknownRecord,
): Promise<GenerationResults> {
  const addresses = trimmedList(answer.resultUrls)
  const results: CardResult[] = []
  for (const address of addresses.length ? addresses : trimmedList([answer.url])) {
    const isInline = address.startsWith('data:')
    const response = await (isInline ? fetch(address) : gateway.request(address))
    if (!response.ok || !response.body) throw await gateway.failure(response)
    const mimeType = mimeTypeFrom(response.headers.get('content-type'), 'image/png')
    const name = libraryImageName(isInline ? `${address}.${mimeType.slice('image/'.length)}` : address)
    const url = await media.keep('images', name, response.body)
    results.push({ kind: 'image', url, mimeType, createdAt: nowIso() })
  }
  if (!results.length) throw new Error('云端没有返回图片，请重试。')

  const { token, projectId, count } = asRecord(answer.managedImageDelivery)
  function report(): Promise<unknown> {
    const body = { token, projectId, count: finiteNumber(count), resultUrls: results.map(({ url }) => url) }
    return retry(() => gateway.postJson('/api/v2/vq/image-delivered', body), { pauses: [1, 2], isPassing, wait: pause })
  }
  return { results, ...(asText(token) && { settle: report }) }
}

export async function generateImage(task: GenerationTask): Promise<GenerationResults> {
  const { gateway, run, card, projectId, readAssets, update, pause } = task
  let answer: UnknownRecord
  if (card) {
    const request = imageRequest(card, await prepare(task, card), run.requestId, projectId, await readAssets())
    try {
      update({ state: 'generating' })
      answer = await gateway.postJson('/api/v2/proxy/image', request)
    } catch (error) {
      if (isRefusal(error)) throw error
      answer = await findImages(task, error)
    }
  } else {
    answer = await findImages(task)
  }
  // The images are paid for. While the cloud has them, a broken download or a full disk only means to try again.
  for (let attempt = 1; ; attempt++) {
    try {
      return await keepImages(task, answer)
    } catch (error) {
      update({ message: failureOf(error) })
      await pause(attempt)
      answer = await findImages(task, error)
    }
  }
}
