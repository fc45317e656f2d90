import { randomUUID } from 'node:crypto'
import { lstat, mkdir, rm } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { contentTypeOf } from '@main/support/download'
import { unlessMissing } from '@main/support/missing'
import { retry } from '@shared/async/retry'
import { errorMessage } from '@shared/values'
import { planAMimeExtension, writeBoundedPlanAResponse } from '../inputs'
import { MAX_PLAN_A_LOCAL_OUTPUT_BYTES } from '../limits'
import type { PlanAExecutorResult } from '../types'

/** The output was mostly paid for, and must not be lost with one connection. */
const PAUSES_MS = [500, 1500, 5000]
const USUAL_EXTENSION = /^\.[a-z\d]{2,5}$/

/** Fails unless the executor has left a file that can be uploaded. */
export async function outputFileInfo(outputPath: string, mimeType: string): Promise<PlanAExecutorResult> {
  const file = await unlessMissing(lstat(outputPath))
  if (!file?.isFile() || file.size < 1 || file.size > MAX_PLAN_A_LOCAL_OUTPUT_BYTES) {
    throw new Error('Local executor output is empty or exceeds the output limit')
  }
  return { outputPath, mimeType }
}

/** Hands on what `make` answers. When it fails, nothing is left of the file. */
export async function removedOnFailure<T>(path: string, make: () => Promise<T>): Promise<T> {
  try {
    return await make()
  } catch (error) {
    await rm(path, { force: true }).catch(() => {})
    throw error
  }
}

function extensionOf(mimeType: string, { searchParams, pathname }: URL): string {
  const known = planAMimeExtension(mimeType)
  const named = extname(searchParams.get('filename') ?? pathname).toLowerCase()
  return known === '.bin' && USUAL_EXTENSION.test(named) ? named : known
}

/** A broken connection, of which the HTTP client tells so, or a service that is not well. */
export const isPassing = (error: unknown) => error instanceof TypeError || / HTTP 5\d\d$/.test(errorMessage(error))

interface OutputDownload {
  outputsFolder: string
  signal: AbortSignal
  fetch?: typeof fetch
}

/** Fetches a finished output from the service that has made it, which must not send us elsewhere. */
export function downloadPlanALocalOutput(
  url: URL,
  { outputsFolder, signal, fetch = globalThis.fetch }: OutputDownload,
): Promise<PlanAExecutorResult> {
  async function receive(): Promise<PlanAExecutorResult> {
    const response = await fetch(url, { credentials: 'omit', redirect: 'error', signal })
    const mimeType = contentTypeOf(response) || 'application/octet-stream'
    const path = join(outputsFolder, randomUUID() + extensionOf(mimeType, url))
    await mkdir(outputsFolder, { recursive: true })
    return removedOnFailure(path, async () => {
      await writeBoundedPlanAResponse(response, path, signal, MAX_PLAN_A_LOCAL_OUTPUT_BYTES)
      return outputFileInfo(path, mimeType)
    })
  }
  return retry(receive, { pauses: PAUSES_MS, isPassing, signal })
}
