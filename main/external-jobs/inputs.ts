import { createHash } from 'node:crypto'
import { bareMimeType } from '@main/support/media-types'
import { notBuilt } from './not-built'
import type { PlanAExecutorContext, PreparePlanAInputs } from './types'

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
  return createHash('sha256').update(operationId).digest('hex').slice(0, 32)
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

/** Writes the body of an answer to a new file and resolves with its size. A file that was begun stays when it fails. */
export const writeBoundedPlanAResponse: (
  response: Response,
  path: string,
  signal: AbortSignal,
  maxBytes?: number,
) => Promise<number> = notBuilt

export interface InputPreparationOptions {
  /** Of the web backend. */
  serviceOrigin: string
  /** With the cookies of the web edition. */
  fetchService: typeof fetch
  /** Each job gets a folder of its own in it. */
  inputsFolder: string
}

export const createInputPreparation: (options: InputPreparationOptions) => PreparePlanAInputs = notBuilt
