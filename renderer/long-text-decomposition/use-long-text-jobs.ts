import { useAppStore } from '@renderer/store'
import { cloudSessionScopeKey, sharedCloudSession } from '@renderer/store/cloud-session'
import { onScopeDispose, watch } from 'vue'
import { hasLongTextService } from './client'
import { startLongTextDecompositionObserver, stopLongTextDecompositionObserver } from './observer'

/** Follows the jobs of whoever is signed in. Jobs belong to a user and a team, so any change starts afresh. */
export function useLongTextJobs(): void {
  if (!hasLongTextService()) return
  const store = useAppStore()

  function follow(scope: string): void {
    stopLongTextDecompositionObserver()
    if (scope) startLongTextDecompositionObserver(() => store.projects.map(({ id }) => id))
  }

  watch(() => cloudSessionScopeKey(sharedCloudSession.value), follow, { immediate: true, flush: 'sync' })
  onScopeDispose(stopLongTextDecompositionObserver)
}
