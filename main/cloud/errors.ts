export type SignOutReason = 'explicit-logout' | 'refresh-rejected'

/** Storage may well hold a session but cannot give it now. The most telling reason comes first. */
export const STORAGE_FAILURES = [
  'encryption-unavailable',
  'decrypt-failed',
  'storage-read-failed',
  'storage-invalid',
] as const
export type StorageFailure = (typeof STORAGE_FAILURES)[number] | 'storage-missing'

export type SessionUnavailableReason = 'unknown' | SignOutReason | StorageFailure

interface CloudErrorFields {
  code?: string
  authReason?: SessionUnavailableReason | 'refresh-unavailable' | 'access-rejected'
  authCode?: string
  /** Nothing reached the cloud, so nothing was billed. */
  requestNotSent?: boolean
  status?: number
  retryAfterMs?: number
  cause?: unknown
}

type CloudError = Error & CloudErrorFields

export function cloudError(message: string, { cause, ...fields }: CloudErrorFields): CloudError {
  return Object.assign(new Error(message, cause === undefined ? undefined : { cause }), fields)
}

export function isSignOut(reason: unknown): reason is SignOutReason {
  return reason === 'explicit-logout' || reason === 'refresh-rejected'
}

/** Pages drop their session on "请重新登录", so storage that is merely unreadable must not say it. */
export function duskmereLoginRequiredError(reason: SessionUnavailableReason): CloudError {
  const message = isSignOut(reason)
    ? '请先登录砚舟写作账号（登录已退出或失效，请重新登录）。'
    : '请先登录砚舟写作账号。'
  return cloudError(message, { code: 'AUTH_LOGIN_REQUIRED', authReason: reason })
}

/** The session stays; a later refresh may succeed. */
export function refreshFailedError(message: string, fields: CloudErrorFields = {}): CloudError {
  return cloudError(message, { code: 'AUTH_SESSION_REFRESH_FAILED', authReason: 'refresh-unavailable', ...fields })
}

const SCOPE_CHANGED = '账号或团队已变化，已阻止原任务继续调用模型，请切回原账号和团队后恢复'

export const scopeChangedError = (message = SCOPE_CHANGED): CloudError =>
  cloudError(message, { code: 'CLOUD_SCOPE_CHANGED', requestNotSent: true })
