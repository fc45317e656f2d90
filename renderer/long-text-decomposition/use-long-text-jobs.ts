import { useAppStore } from '@renderer/store'
import { accountDepartures } from '@renderer/store/account-resets'
import { cloudSessionScopeKey, sharedCloudSession } from '@renderer/store/cloud-session'
import { onScopeDispose, watch } from 'vue'
import { hasLongTextService, longTextJobs } from './client'
import { describeLeftJobs } from './jobs'
import { startLongTextDecompositionObserver, stopLongTextDecompositionObserver } from './observer'

/** Follows the jobs of whoever is signed in. Jobs belong to a user and a team, so any change starts afresh. */
export function useLongTextJobs(): void {
  if (!hasLongTextService()) return
  const store = useAppStore()
  let left: string | undefined

  function follow(scope: string): void {
    if (left) store.notifyAuthor(left)
    left = undefined
    stopLongTextDecompositionObserver()
    if (scope) startLongTextDecompositionObserver(() => store.projects.map(({ id }) => id))
  }

  watch(() => cloudSessionScopeKey(sharedCloudSession.value), follow, { immediate: true, flush: 'sync' })
  onScopeDispose(accountDepartures.add(() => (left = describeLeftJobs(longTextJobs.value.values()))))
  onScopeDispose(stopLongTextDecompositionObserver)
}
