// How the host reads the answers of the cloud's workspace sync, and tells its failures apart.
import { describeErrorPage } from '@main/cloud/answers'
import { sanitizeLog } from '@shared/logging/redact'
import {
  asRecord,
  cutText,
  errorCode,
  errorMessage,
  finiteNumber,
  isRecord,
  parseJson,
  scalarText,
  type UnknownRecord,
} from '@shared/values'

interface CloudErrorDetails {
  message: string
  /** '' when the cloud gives none. */
  code: string
}

/** A request that the cloud has answered, but not with what was asked for. */
export class CloudWorkspaceHttpError extends Error {
  readonly status: number
  readonly code: string
  /** The status of the answer when `status` is another, since the answer claimed success. */
  readonly httpStatus?: number

  constructor(
    message: string,
    { status, code = '', httpStatus }: { status: number; code?: string; httpStatus?: number },
  ) {
    super(sanitizeLog(message))
    this.status = status
    this.code = code
    if (httpStatus !== undefined) this.httpStatus = httpStatus
  }
}

/** The first that says anything. */
const firstText = (...values: unknown[]) => values.map((value) => scalarText(value)).find(Boolean) ?? ''

/** `emptyText` stands for an answer without a body. */
export async function readCloudErrorDetails(
  response: Response,
  emptyText = `${response.status} ${response.statusText}`,
): Promise<CloudErrorDetails> {
  const { status } = response
  const text = await response.text().catch(() => '')
  if (!text) return { message: emptyText, code: '' }
  const page = describeErrorPage(response, text)
  if (page) {
    const message = status === 404 ? '云端同步接口不存在或服务端版本过旧（404），请更新云端服务后重试。' : page
    return { message, code: '' }
  }
  const parsed = parseJson(text)
  if (parsed === undefined) return { message: cutText(text.trim(), 500, '...'), code: '' }
  const body = asRecord(parsed)
  const error = asRecord(body.error)
  const codes = [asRecord(error.details).code, asRecord(body.details).code, body.code, error.code]
  return { message: firstText(body.message, error.message, body.error, text), code: firstText(...codes) }
}

async function failedAnswer(response: Response, failureText: string): Promise<CloudWorkspaceHttpError> {
  const { message, code } = await readCloudErrorDetails(response)
  return new CloudWorkspaceHttpError(`${failureText}：${message}`, { status: response.status, code })
}

/** Anything but a JSON object is no receipt: taken for one, a proxy's page would pass for an accepted patch. */
export async function readCloudJson(response: Response, failureText: string): Promise<UnknownRecord> {
  if (!response.ok) throw await failedAnswer(response, failureText)
  const body = parseJson(await response.text())
  if (isRecord(body)) return body
  const reason = { status: 502, code: 'CLOUD_RECEIPT_INVALID', httpStatus: response.status }
  throw new CloudWorkspaceHttpError(`${failureText}：云端返回内容不是有效的 JSON 对象。`, reason)
}

/** For the few requests that the cloud may answer with nothing. */
export async function readOptionalCloudJson(response: Response, failureText: string): Promise<UnknownRecord> {
  const isEmpty = response.ok && !(await response.clone().text()).trim()
  return isEmpty ? {} : readCloudJson(response, failureText)
}

const NOT_FOUND_CODES = ['NOT_FOUND', 'PROJECT_NOT_FOUND', 'CLOUD_PROJECT_NOT_FOUND']

/** The cloud does not know the project, as on a new computer: what a cloud of one's own holds is in no backup. */
export function isProjectUnknownToCloud(error: unknown): boolean {
  const isMissing = /云端(?:作品|项目).*不存在|cloud project not found|project not found/i.test(errorMessage(error))
  const code = errorCode(error).trim().toUpperCase()
  return isMissing && (finiteNumber(asRecord(error).status) === 404 || NOT_FOUND_CODES.includes(code))
}

/** The project is in the cloud's recycle bin, or gone. */
export function isCloudWorkspaceProjectArchivedError(error: unknown): boolean {
  const message = errorMessage(error, String(error))
  return (
    errorCode(error).trim().toUpperCase() === 'TEAM_PROJECT_ARCHIVED' ||
    /TEAM_PROJECT_ARCHIVED|团队云作品已移到回收站|团队云项目在回收站/.test(message) ||
    isProjectUnknownToCloud(error)
  )
}

/** The sign-in could not be renewed for now. */
export function isWorkspaceCloudAuthRecoveryError(error: unknown): boolean {
  const codes = [error, asRecord(error).cause].map((failure) => errorCode(failure).trim().toUpperCase())
  return (
    codes.includes('AUTH_SESSION_REFRESH_FAILED') ||
    /登录续期失败|刷新砚舟写作登录令牌失败/.test(errorMessage(error, String(error)))
  )
}
