import type { ActiveScope, CloudModelCatalog, LoginRequest, PublicSession } from '../cloud/types'
import { hostEvent, request } from './define'

export const accountRequests = {
  /** The stored session, null when signed out. It never asks the cloud. */
  getDuskmereSession: request<void, { result: PublicSession | null }>('plotvane:duskmere-session', '读取云账号失败'),
  /** Whether sign-ins go to the cloud that the studio has brought along. */
  hasOwnCloud: request<void, { result: boolean }>('plotvane:has-own-cloud', '读取云账号失败'),
  /** Reads user and memberships from the cloud again. */
  refreshDuskmereMe: request<void, { result: PublicSession }>('plotvane:duskmere-me', '读取云账号失败'),
  loginDuskmere: request<LoginRequest, { result: PublicSession }>('plotvane:duskmere-login', '砚舟写作登录失败'),
  logoutDuskmere: request<void>('plotvane:duskmere-logout', '砚舟写作退出登录失败'),
  setDuskmereScope: request<Partial<ActiveScope>, { result: PublicSession }>(
    'plotvane:duskmere-scope',
    '切换砚舟写作组织失败',
  ),
  fetchDuskmereModels: request<void, { result: CloudModelCatalog }>('plotvane:duskmere-models', '获取砚舟写作模型失败'),
}

export const accountEvents = {
  /** Goes to every window, whether the author has signed out or the cloud has ended the session. */
  onSignedOut: hostEvent<null>('plotvane:duskmere-signed-out'),
  /** After a sign-in or a change of team, and before the answer to it: the `cloudScopeKey` of who pays from now on. */
  onPayerTold: hostEvent<string>('plotvane:duskmere-payer'),
}
