import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { contentTypeOf } from '@main/support/download'
import { sha256Of } from '@main/support/file-digests'
import { bareMimeType } from '@main/support/media-types'
import { createNewFile } from '@main/support/new-file'
import {
  MAX_PLAN_A_INPUT_COUNT,
  MAX_PLAN_A_INPUT_FILE_BYTES,
  MAX_PLAN_A_INPUT_TOTAL_BYTES,
} from '@shared/external-jobs/input-limits'
import type { PlanAExternalJobRequest, PlanAInputMetadata } from '@shared/external-jobs/types'
import { asText, errorMessage, isRecord, trimmedText, type UnknownRecord } from '@shared/values'
import type { ServiceFetch } from './service-fetch'
import type { PlanAExecutorContext, PlanAPreparedInputs, PreparePlanAInputs } from './types'

const MAX_DEPTH = 32
const MAX_ID_LENGTH = 128
const ID_KEY = /^(source|input|firstframe|lastframe|audio|video|reference)?mediaid$/i
const ID_LIST_KEY = /^(source|input|audio|video|reference)?mediaids$/i
const TOO_LARGE = 'Plan A media exceeds the local input limit'

const EXTENSIONS = new Map([
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/webp', '.webp'],
  ['image/gif', '.gif'],
  ['image/avif', '.avif'],
  ['video/mp4', '.mp4'],
  ['video/quicktime', '.mov'],
  ['video/webm', '.webm'],
  ['audio/mpeg', '.mp3'],
  ['audio/wav', '.wav'],
  ['audio/ogg', '.ogg'],
  ['audio/flac', '.flac'],
  ['audio/mp4', '.m4a'],
])

/** With the dot; ".bin" for a type that is not known. */
export function planAMimeExtension(mimeType: string): string {
  return EXTENSIONS.get(bareMimeType(mimeType)) ?? '.bin'
}

/** Fit for a file name: the id itself comes from a page. */
export function jobOperationId({ operationId }: Pick<PlanAExecutorContext, 'operationId'>): string {
  return sha256Of(operationId).slice(0, 32)
}

const localPaths = new WeakMap<object, readonly string[]>()

/** The files of a prepared payload, one for each time that it names a medium. */
export function planALocalPaths(inputPayload: object): readonly string[] {
  return localPaths.get(inputPayload) ?? []
}

/** For what prepares a payload, and for tests of executors. */
export function setPlanALocalPaths(inputPayload: object, paths: readonly string[]): void {
  localPaths.set(inputPayload, paths)
}

/** The media that a payload names, each as often as it does. */
export function planAMediaIds(payload: unknown): string[] {
  const ids: string[] = []
  const add = (value: unknown) => {
    if (asText(value).length <= MAX_ID_LENGTH && trimmedText(value)) ids.push(trimmedText(value))
  }
  function visit(value: unknown, depth: number): void {
    if (depth > MAX_DEPTH || ids.length > MAX_PLAN_A_INPUT_COUNT) {
      throw new Error('Plan A media inputs exceed the allowed complexity')
    }
    if (Array.isArray(value)) for (const element of value) visit(element, depth + 1)
    else if (isRecord(value)) {
      for (const [key, member] of Object.entries(value)) {
        if (ID_KEY.test(key)) add(member)
        else if (ID_LIST_KEY.test(key) && Array.isArray(member)) member.forEach(add)
        visit(member, depth + 1)
      }
    }
  }
  visit(payload, 0)
  return ids
}

/** Writes the body of an answer to a new file and resolves with its size. A file that was begun stays when it fails. */
export async function writeBoundedPlanAResponse(
  response: Response,
  path: string,
  signal: AbortSignal,
  maxBytes = MAX_PLAN_A_INPUT_FILE_BYTES,
): Promise<number> {
  const { ok, status, body, headers } = response
  if (!ok || !body) {
    await body?.cancel().catch(() => {})
    throw new Error(`Plan A media download failed with HTTP ${status}`)
  }
  if (Number(headers.get('content-length')) > maxBytes) {
    await body.cancel().catch(() => {})
    throw new Error(TOO_LARGE)
  }
  let size = 0
  async function* counted(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      size += chunk.length
      if (size > maxBytes) throw new Error(TOO_LARGE)
      yield chunk
    }
  }
  await pipeline(body, counted, await createNewFile(path), { signal })
  if (!size) throw new Error('Plan A media download was empty')
  return size
}

interface InputPreparationOptions {
  /** The origin of the web backend. */
  serviceOrigin: string
  fetchService: ServiceFetch
  /** Each job gets a folder of its own in it. */
  inputsFolder: string
}

/** Tells which input has failed: the last one of the list. */
class InputPreparationError extends Error {
  constructor(
    message: string,
    readonly inputs: PlanAInputMetadata[],
    options: ErrorOptions,
  ) {
    super(message, options)
  }
}

export function createInputPreparation(options: InputPreparationOptions): PreparePlanAInputs {
  const { serviceOrigin, fetchService, inputsFolder } = options
  let folderIsReady: Promise<unknown> | undefined

  /** No job outlives the host, so the first one finds only what a crash has left. */
  function readyFolder() {
    folderIsReady ??= rm(inputsFolder, { recursive: true, force: true }).then(() =>
      mkdir(inputsFolder, { recursive: true }),
    )
    return folderIsReady
  }

  async function download(mediaId: string, projectId: string, signal: AbortSignal): Promise<Response> {
    const address = new URL(`/api/vq-web/media/${encodeURIComponent(mediaId)}`, serviceOrigin)
    address.searchParams.set('projectId', projectId)
    return fetchService(address.href, { credentials: 'include', signal, headers: { 'x-vq-protocol-version': '7' } })
  }

  async function fetchInputs(
    folder: string,
    mediaIds: string[],
    projectId: string,
    signal: AbortSignal,
  ): Promise<{ inputs: PlanAInputMetadata[]; paths: string[] }> {
    const inputs: PlanAInputMetadata[] = []
    const paths: string[] = []
    let total = 0
    for (const [index, mediaId] of mediaIds.entries()) {
      try {
        if (signal.aborted) throw new Error('Plan A input preparation was cancelled')
        const earlier = mediaIds.indexOf(mediaId)
        if (earlier < index) {
          inputs.push({ ...inputs[earlier]!, index })
          paths.push(paths[earlier]!)
          continue
        }
        const response = await download(mediaId, projectId, signal)
        const mimeType = contentTypeOf(response) || 'application/octet-stream'
        const path = join(folder, `${index}${planAMimeExtension(mimeType)}`)
        const left = Math.min(MAX_PLAN_A_INPUT_FILE_BYTES, MAX_PLAN_A_INPUT_TOTAL_BYTES - total)
        const byteSize = await writeBoundedPlanAResponse(response, path, signal, left)
        total += byteSize
        inputs.push({ index, mediaId, mimeType, byteSize, status: 'resolved' })
        paths.push(path)
      } catch (error) {
        const message = errorMessage(error)
        const failed: PlanAInputMetadata = { index, mediaId, status: 'failed', error: message }
        throw new InputPreparationError(message, [...inputs, failed], { cause: error })
      }
    }
    return { inputs, paths }
  }

  return async function preparePlanAInputs(
    payload: UnknownRecord,
    signal: AbortSignal,
    { projectId }: Pick<PlanAExternalJobRequest, 'projectId'>,
  ): Promise<PlanAPreparedInputs> {
    const mediaIds = planAMediaIds(payload)
    if (!mediaIds.length) return { inputs: [], inputPayload: payload }
    if (!projectId) throw new Error('Project scope is required to prepare Plan A media inputs')
    await readyFolder()
    const folder = await mkdtemp(join(inputsFolder, 'job-'))
    const cleanup = () => rm(folder, { recursive: true, force: true })
    try {
      const { inputs, paths } = await fetchInputs(folder, mediaIds, projectId, signal)
      const inputPayload = { ...payload }
      setPlanALocalPaths(inputPayload, paths)
      return { inputs, inputPayload, cleanup }
    } catch (error) {
      await cleanup().catch(() => {})
      throw error
    }
  }
}
