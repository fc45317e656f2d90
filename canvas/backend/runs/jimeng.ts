/*
 * Orders images and videos from Jimeng through the host, then asks for the task by its request id
 * until it has succeeded or failed. A run taken up without its card skips the order and only asks.
 * An order that may or may not have arrived is not repeated: the error is kept as a doubt, and is
 * thrown only if the host turns out not to know the request. Finished outputs become card results
 * in keepOutput.
 */
import { wordedJimengFailure } from '@shared/canvas/errors/wordings'
import { isJimengLocalModelId } from '@shared/cloud/supported-lines'
import { asText, nowIso, recordList, type UnknownRecord } from '@shared/values'
import type { CardResult, CardRun } from '../../board/outputs'
import { GatewayError, libraryImageName } from '../gateway'
import { jimengRequest } from './requests'
import {
  CanceledError,
  failureOf,
  type GenerationResults,
  type GenerationTask,
  isPassing,
  isRefusal,
  mimeTypeFrom,
  prepare,
  query,
} from './task'

const NOT_FOUND = '本机没有这次即梦生成的记录，可以重新生成。'

export const runsOnJimeng = ({ model }: CardRun) => isJimengLocalModelId(model)

/** Answers why it is not known whether the order has arrived. */
async function submit(task: GenerationTask): Promise<unknown> {
  const { gateway, run, card, readAssets } = task
  if (!card) return undefined
  const { path, body } = jimengRequest(card, await prepare(task, card), run.requestId, await readAssets())
  try {
    await gateway.postJson(path, body)
    return undefined
  } catch (error) {
    // A refusal is certain, so the run ends here. After any other error the order may have
    // arrived, and only asking for it can tell.
    if (isRefusal(error)) throw error
    return error
  }
}

/** The files of a task lie where the canvas serves them. A picture that the host could not fetch is copied here. */
async function keepOutput({ gateway, media, run }: GenerationTask, output: UnknownRecord): Promise<CardResult> {
  const { kind } = run
  const [localPath, address] = [asText(output.localPath), asText(output.url)]
  const mimeType = mimeTypeFrom(output.mimeType, kind === 'image' ? 'image/png' : 'video/mp4')
  if (localPath) return { kind, url: `/${localPath}`, mimeType, createdAt: nowIso() }
  const response = await gateway.request(query('/api/v2/vq/media-proxy', { url: address }))
  if (!response.ok || !response.body) throw await gateway.failure(response)
  const type = mimeTypeFrom(response.headers.get('content-type'), mimeType)
  // The part after the slash becomes the ending, so image/jpeg gives .jpeg.
  const name = libraryImageName(`${address}.${type.slice(type.indexOf('/') + 1)}`)
  return { kind, url: await media.keep('images', name, response.body), mimeType: type, createdAt: nowIso() }
}

/** On the author's own account. The host keeps the task, and is asked for it by the id of the request. */
export async function generateOnJimeng(task: GenerationTask): Promise<GenerationResults> {
  const { gateway, run, update, pause } = task
  const doubt = await submit(task)
  update({ state: 'generating' })
  for (let attempt = 1; ; attempt++) {
    // Starts empty on each round, so the checks below never see the status of an earlier answer.
    let answer: UnknownRecord = {}
    try {
      answer = await gateway.getJson(query('/api/v2/jimeng-local/query_result', { requestId: run.requestId }))
      if (answer.status === 'success') {
        return { results: await Promise.all(recordList(answer.outputs).map((output) => keepOutput(task, output))) }
      }
    } catch (error) {
      // keepOutput can fail with a 404 inside this same try. By then `answer.status` is 'success',
      // which keeps a missing file from being taken for an unknown task.
      if (error instanceof GatewayError && error.status === 404 && !answer.status) throw doubt ?? new Error(NOT_FOUND)
      if (!isPassing(error)) throw error
      update({ message: failureOf(error) })
    }
    if (answer.status === 'failed') {
      const message = asText(answer.message)
      // #drive tells the two apart: a CanceledError marks the card as canceled and is not recorded
      // in the diagnostics.
      throw answer.canceled ? new CanceledError(message) : new Error(wordedJimengFailure(message))
    }
    // Why it takes longer.
    const message = asText(answer.message) || undefined
    // Without a status the query itself has failed, and the message set in the catch has to stay.
    // The comparison spares a save and an event on rounds that bring nothing new.
    if (answer.status && message !== task.run.message) update({ message })
    await pause(attempt)
  }
}
