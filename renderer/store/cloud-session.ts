// The signed-in account. It stands beside the app store, because the sign-in gate needs it before any workspace.
import { hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { cloudScopeKey } from '@shared/cloud/scope'
import type { PublicSession } from '@shared/cloud/types'
import { errorMessage } from '@shared/values'
import { shallowRef } from 'vue'

const SIGN_IN_REJECTED = /登录状态已失效|服务端已拒绝当前设备令牌|请重新登录|登录令牌.*失效/s

export const isSignInRejected = (failure: string | null): boolean => SIGN_IN_REJECTED.test(failure ?? '')

export const sharedCloudSession = shallowRef<PublicSession | null>(null)
const sharedCloudSessionLoadedAt = shallowRef(0)

let cloudSessionGeneration = 0

/** Whatever is cached from the cloud belongs to one user, organization and team. */
export function cloudSessionScopeKey(session: PublicSession | null): string {
  return session ? cloudScopeKey(session) : ''
}

export function setSharedCloudSession(session: PublicSession | null): void {
  cloudSessionGeneration += 1
  sharedCloudSessionLoadedAt.value = Date.now()
  sharedCloudSession.value = session
}

async function askForSession(refresh: boolean): Promise<PublicSession | null> {
  const answer = await (refresh ? platformApi.refreshDuskmereMe() : platformApi.getDuskmereSession())
  if (!answer.success) throw new Error(answer.error || '读取云账号失败')
  return answer.result ?? null
}

/** Only a rejected sign-in ends a session: a network fault or a service that is down keeps it. */
export async function loadSharedCloudSession({ refresh = false, silent = false } = {}): Promise<PublicSession | null> {
  const previous = sharedCloudSession.value
  const generation = cloudSessionGeneration
  const superseded = () => !hasDesktopBridge() && generation !== cloudSessionGeneration
  const adopt = (session: PublicSession | null) => {
    if (!superseded()) setSharedCloudSession(session)
    return sharedCloudSession.value
  }

  try {
    return adopt(await askForSession(refresh))
  } catch (error) {
    const stored = refresh ? await askForSession(false).catch(() => null) : null
    if (stored || superseded()) return adopt(stored)
    if (previous && !isSignInRejected(errorMessage(error))) return adopt(previous)
    adopt(null)
    if (silent) return null
    throw error
  }
}
