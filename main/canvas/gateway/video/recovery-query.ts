import { discardBody } from '@main/cloud/answers'
import type { CloudFetch } from '@main/cloud/fetch'
import { retry } from '@shared/async/retry'
import { canvasAuthErrorFields } from '@shared/canvas/errors/connection'
import { asRecord, errorCode, errorMessage, isOneOf } from '@shared/values'

const ATTEMPT_TIMEOUT_MS = 8000
/** Before the second and the third attempt. */
const PAUSES_MS = [200, 600]
const PASSING_STATUSES = [408, 425, 429, 500, 502, 503, 504]

const TIMEOUT_CODE = /^(?:ETIMEDOUT|ABORT_ERR|UND_ERR_.*TIMEOUT)$/
const LOGIN_MESSAGE = /请先登录(?:砚舟写作)?账号|login required/i

export interface VideoRecoveryProblem {
  status: number
  code: string
  error: string
  authReason?: string
}

/** What the canvas is told when the cloud could not be asked. The task itself goes on. */
export function videoRecoveryQueryFailure(failure: unknown): VideoRecoveryProblem {
  const { name, cause } = asRecord(failure)
  const code = errorCode(failure)
  const problem = (status: number, problemCode: string, error: string) => ({
    ...{ status, code: problemCode, error },
    ...canvasAuthErrorFields(failure),
  })
  if (
    isOneOf(name, ['TimeoutError', 'AbortError']) ||
    [code, errorCode(cause)].some((text) => TIMEOUT_CODE.test(text))
  ) {
    return problem(504, 'MANAGED_VIDEO_QUERY_TIMEOUT', '云端任务查询超时，请重试；原任务未重新提交。')
  }
  const isLoginLost = isOneOf(code, ['AUTH_SESSION_EXPIRED', 'AUTH_LOGIN_REQUIRED', 'CANVAS_LOGIN_REQUIRED'])
  if (isLoginLost || LOGIN_MESSAGE.test(errorMessage(failure))) {
    return problem(401, 'CANVAS_LOGIN_REQUIRED', '云端登录需要恢复，请重新登录后找回原任务。')
  }
  const text =
    code === 'AUTH_SESSION_REFRESH_FAILED' ? '登录续期暂时不可用，请稍后重试' : '云端任务查询连接暂不可用，请重试'
  return problem(503, 'MANAGED_VIDEO_QUERY_UNAVAILABLE', `${text}；原任务未重新提交。`)
}

/** Reads, up to three times. A lost login is told at once. */
export function fetchVideoRecoveryWithRetry(
  cloudFetch: CloudFetch,
  path: string,
  signal: AbortSignal,
): Promise<Response> {
  async function read(_attempt: number, isLast: boolean): Promise<Response> {
    const response = await cloudFetch(path, {
      signal: AbortSignal.any([signal, AbortSignal.timeout(ATTEMPT_TIMEOUT_MS)]),
    })
    if (isLast || !PASSING_STATUSES.includes(response.status)) return response
    await discardBody(response)
    throw new Error(`HTTP ${response.status}`)
  }
  const isPassing = (error: unknown) => videoRecoveryQueryFailure(error).status !== 401
  return retry(read, { pauses: PAUSES_MS, isPassing, signal })
}
