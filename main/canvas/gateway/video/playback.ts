import { getErrorMessage } from '@shared/logging/error-message'
import { errorCode, errorMessage } from '@shared/values'
import { answerUnlessBegun } from '../answers'
import type { GatewayExchange } from '../exchange'
import { readRangeHeaders, sendMedia } from '../media-answer'
import { openManagedSeedancePlaybackStream, recoverManagedSeedanceOutputFromPath } from './outputs'

/** The first pattern that fits the failure tells what to answer. */
const REFUSALS: readonly (readonly [failure: RegExp, status: number, error: string])[] = [
  [/LOGIN_REQUIRED|AUTH_SESSION_EXPIRED/, 401, 'CANVAS_LOGIN_REQUIRED'],
  [/NOT_READY/, 503, 'MANAGED_SEEDANCE_PLAYBACK_NOT_READY'],
  [/NOT_FOUND|HTTP_404/, 404, 'MANAGED_SEEDANCE_PLAYBACK_NOT_FOUND'],
  [/^/, 502, 'MANAGED_SEEDANCE_PLAYBACK_UNAVAILABLE'],
]

/** The videos, from the cloud until they lie on disk. */
export async function playVideo(exchange: GatewayExchange): Promise<void> {
  const { gateway, method, url, response } = exchange
  try {
    const state = await recoverManagedSeedanceOutputFromPath(
      gateway,
      url.pathname,
      gateway.options.getGenerationTaskContext(),
    )
    const headers = readRangeHeaders(exchange)
    if (headers) await sendMedia(exchange, await openManagedSeedancePlaybackStream(gateway, state, { method, headers }))
  } catch (failure) {
    gateway.options.onDiagnostic(`managed seedance playback (${url.pathname}): ${getErrorMessage(failure)}`)
    const failureText = `${errorCode(failure)} ${errorMessage(failure)}`
    const [, status, error] = REFUSALS.find(([pattern]) => pattern.test(failureText))!
    answerUnlessBegun(response, status, { success: false, error })
  }
}
