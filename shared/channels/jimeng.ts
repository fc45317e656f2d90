import type { JimengCredentialStatus, JimengLocalStatus } from '@shared/jimeng/status'
import { request } from './define'

const FAILED = '即梦本地操作失败'
const SENDERS = 'own-page-or-web-origin'

/** Pages reach these as `platformApi.jimengLocal`. */
export const jimengRequests = {
  getJimengLocalStatus: request<void, { result: JimengLocalStatus }>('plotvane:jimeng-local-status', FAILED, SENDERS),
  /** A session that the service refuses is no failure: the status tells of it. */
  saveAndValidateJimengLocal: request<{ sessionId: string }, { result: JimengCredentialStatus }>(
    'plotvane:jimeng-local-save-validate',
    FAILED,
    SENDERS,
  ),
  validateJimengLocal: request<void, { result: JimengCredentialStatus }>(
    'plotvane:jimeng-local-validate',
    FAILED,
    SENDERS,
  ),
  clearJimengLocal: request<void, { result: JimengCredentialStatus }>('plotvane:jimeng-local-clear', FAILED, SENDERS),
}
