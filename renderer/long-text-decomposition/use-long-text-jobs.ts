import { useAppStore } from '@renderer/store'
import { accountDepartures } from '@renderer/store/account-resets'
import { cloudSessionScopeKey, sharedCloudSession } from '@renderer/store/cloud-session'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { isOneOf } from '@shared/values'
import { useMessage } from 'naive-ui'
import { h, onScopeDispose, watch } from 'vue'
import { hasLongTextService, longTextJobs, openLongTextJob, selectedJobId } from './client'
import { describeLeftJobs, isLongTextJobActive } from './jobs'
import { LONG_TEXT_JOB_LABELS } from './labels'
import { startLongTextDecompositionObserver, stopLongTextDecompositionObserver } from './observer'

const END_NOTICE_MS = 8000

/** Follows the jobs of whoever is signed in. Jobs belong to a user and a team, so any change starts afresh. */
export function useLongTextJobs(): void {
  if (!hasLongTextService()) return
  const store = useAppStore()
  const message = useMessage()
  let left: string | undefined

  function follow(scope: string): void {
    if (left) store.notifyAuthor(left)
    left = undefined
    stopLongTextDecompositionObserver()
    if (scope) startLongTextDecompositionObserver(() => store.projects.map(({ id }) => id))
  }

  /** The adaptation goes on by itself from one job to the next, while its page is open. */
  const isInSight = ({ id, goals }: LongTextJobSummary) =>
    id === selectedJobId.value || (goals.includes('adaptation') && store.currentView === 'deconstruction-adaptation')

  /** After hours, and what it has brought into the project by itself leaves the dock at once. */
  function tellEnd({ id, title, status }: LongTextJobSummary): void {
    const isRead = isOneOf(status, ['awaiting_review', 'completed'])
    if (!isRead && !isOneOf(status, ['blocked', 'failed'])) return
    const open = h('button', { type: 'button', class: 'message-answer', onClick: () => openLongTextJob(id) }, '查看')
    const told = `“${title}”${isRead ? '已读完' : LONG_TEXT_JOB_LABELS[status]}。`
    message[isRead ? 'success' : 'warning'](() => [told, open], { duration: END_NOTICE_MS })
  }

  watch(longTextJobs, (jobs, before) => {
    for (const job of jobs.values()) {
      const former = before.get(job.id)
      if (former && isLongTextJobActive(former) && !isInSight(job)) tellEnd(job)
    }
  })
  watch(() => cloudSessionScopeKey(sharedCloudSession.value), follow, { immediate: true, flush: 'sync' })
  onScopeDispose(accountDepartures.add(() => (left = describeLeftJobs(longTextJobs.value.values()))))
  onScopeDispose(stopLongTextDecompositionObserver)
}
