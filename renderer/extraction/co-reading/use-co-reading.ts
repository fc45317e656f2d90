/*
 * Keeps a view of one project's cloud co-reading tasks and sends changes to them, so that a change
 * without an answer is not followed by a different one. The scope, made of account, organization,
 * team and project, governs it: when it changes, the watcher drops the state and reads the list,
 * which may choose a task and read its detail. A sent change stays in the shared submissions until
 * an answer settles it or a task that was read confirms it. Epoch counters discard late answers,
 * and a timer keeps reading while something is unsettled or running.
 */
import { platformApi } from '@renderer/platform/api'
import { sharedCloudSession } from '@renderer/store/cloud-session'
import type { TaskAnswer } from '@shared/channels/web-edition'
import {
  type CoReadingMutation,
  type CoReadingOverview,
  type CoReadingTask,
  confirmsCoReadingMutation,
} from '@shared/co-reading/types'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { isActive, waitingCoReading } from './waiting'

const POLL_MS = 3000
const UNAVAILABLE = '云端共读暂不可用。'

/** By scope, the one change of which nobody knows yet whether it was applied. It outlives the view that has sent it. */
const submissions = new Map<string, CoReadingMutation>()
/**
 * Scopes whose request is still on its way. Shared like the map above, so a second view of the
 * same scope cannot send beside it.
 */
const inFlight = new Set<string>()

export type CoReading = ReturnType<typeof useCoReading>

/**
 * Equal strings mean that the task has not moved on between two reads. A missing receipt becomes
 * null in the JSON, so two missing ones match.
 */
const stateOf = ({ status, lastOperationId, receipt }: CoReadingTask) =>
  JSON.stringify([status, lastOperationId, receipt?.operationId])

/** The co-reading tasks of one work, for the account and team that are signed in. */
export function useCoReading(projectId: () => string) {
  const overview = shallowRef<CoReadingOverview>()
  const task = shallowRef<CoReadingTask>()
  const selected = ref('')
  /** The candidates that the author has ticked. */
  const checked = ref<string[]>([])
  const error = ref('')
  const notice = ref('')
  const loading = ref(false)
  const busy = ref(false)
  const pending = shallowRef<CoReadingMutation>()
  // Each makes the late answers of what it counts drop themselves.
  let scopeEpoch = 0
  let listEpoch = 0
  let detailEpoch = 0
  let isReading = false

  const scope = computed(() => {
    const { user, activeOrganizationId, activeTeamId } = sharedCloudSession.value ?? {}
    return JSON.stringify([user?.id, activeOrganizationId, activeTeamId, projectId()])
  })
  const isBlocked = computed(() => busy.value || loading.value || !!pending.value || !overview.value?.enabled)

  function clearTask(): void {
    selected.value = ''
    task.value = undefined
    checked.value = []
  }

  function loseAccess(answer: TaskAnswer<unknown> & { success: false }): void {
    if (!answer.accessLost) return
    overview.value = undefined
    clearTask()
    listEpoch++
  }

  function upsert(read: CoReadingTask): void {
    const held = overview.value
    // The task just read goes to the front in place of its old entry, so the list does not stay in
    // date order.
    if (held) overview.value = { ...held, tasks: [read, ...held.tasks.filter(({ id }) => id !== read.id)] }
    if (read.id !== selected.value) return
    // Ticks belong to the state in which they were made, so a new status, operation or receipt
    // drops them.
    if (task.value && stateOf(task.value) !== stateOf(read)) checked.value = []
    task.value = read
  }

  async function readTask(id = selected.value): Promise<void> {
    if (!id || busy.value || !platformApi.getCoReading) return
    const epochs = [scopeEpoch, ++detailEpoch]
    // Taken before the wait, so the receipt is matched against the scope that was asked about.
    const key = scope.value
    const answer = await platformApi.getCoReading(projectId(), id)
    if (epochs[0] !== scopeEpoch || epochs[1] !== detailEpoch) return
    if (!answer.success) {
      loseAccess(answer)
      error.value = answer.error
      return
    }
    error.value = ''
    upsert(answer.result)
    const submitted = submissions.get(key)
    // While the request is in flight, its own answer will settle it. Afterwards a confirming task
    // stands in for the lost answer and lifts the block that `pending` puts on the view.
    if (!submitted || inFlight.has(key) || !confirmsCoReadingMutation(answer.result, submitted)) return
    submissions.delete(key)
    pending.value = undefined
    notice.value = '已核对云端回执。'
  }

  async function select(id: string): Promise<void> {
    // Needed besides the one in `readTask`, which returns early for an empty id: a read already
    // under way would otherwise still write its outcome.
    detailEpoch++
    selected.value = id
    task.value = undefined
    checked.value = []
    error.value = ''
    await readTask(id)
  }

  /** The task that a change concerns which got no answer. */
  function submittedTaskId(tasks: readonly CoReadingTask[]): string | undefined {
    // A start has no task id yet, so the list is searched for the task that confirms it. Other
    // changes name their task.
    const submitted = inFlight.has(scope.value) ? undefined : submissions.get(scope.value)
    if (submitted?.action !== 'start') return submitted?.taskId
    return tasks.find((one) => confirmsCoReadingMutation(one, submitted))?.id
  }

  /** At first it chooses what waits for the author. Whoever clears that choice can start another. */
  async function readList(isFirst = false): Promise<void> {
    const epochs = [scopeEpoch, ++listEpoch]
    const isCurrent = () => epochs[0] === scopeEpoch && epochs[1] === listEpoch
    loading.value = true
    try {
      const answer = await platformApi.listCoReading?.(projectId())
      if (!isCurrent()) return
      if (!answer?.success) {
        overview.value = undefined
        clearTask()
        error.value = answer?.error || UNAVAILABLE
        return
      }
      error.value = ''
      if (!answer.result.enabled) {
        clearTask()
        // Keeps the overview with `enabled` false, which tells a service that is switched off from
        // one that could not be read.
        overview.value = { ...answer.result, chapters: [], models: [], tasks: [] }
        return
      }
      overview.value = answer.result
      const { tasks } = answer.result
      const wanted = submittedTaskId(tasks) ?? (isFirst ? waitingCoReading(tasks)?.id : undefined)
      await (wanted && wanted !== selected.value ? select(wanted) : readTask())
    } finally {
      if (isCurrent()) loading.value = false
    }
  }

  /** What a page sends without getting an answer is never sent as something new: it is looked for, or sent again. */
  async function send(mutation: CoReadingMutation): Promise<void> {
    const key = scope.value
    const submitted = submissions.get(key)
    // With operation A unanswered, sending A again passes, while a new operation B is refused.
    const isOther = submitted !== undefined && submitted.operationId !== mutation.operationId
    if (loading.value || !overview.value?.enabled || !platformApi.mutateCoReading) return
    if (mutation.projectId !== projectId() || inFlight.has(key) || isOther) return
    const epoch = scopeEpoch
    const isCurrent = () => epoch === scopeEpoch
    // Recorded before the request, so a thrown error or an unknown answer leaves it to be looked
    // for, also by a later view.
    submissions.set(key, mutation)
    inFlight.add(key)
    pending.value = mutation
    // Drops detail reads begun before the change, which could show the former state.
    detailEpoch++
    busy.value = true
    error.value = notice.value = ''
    try {
      const answer = await platformApi.mutateCoReading(mutation)
      if (!answer.success && answer.unknown) {
        if (isCurrent()) error.value = answer.error
        return
      }
      // Comes before the check for currency: the change is settled for its own scope even if the
      // view has moved to another.
      submissions.delete(key)
      if (!isCurrent()) return
      pending.value = undefined
      if (!answer.success) {
        loseAccess(answer)
        error.value = answer.error
        return
      }
      const isApproval = mutation.action === 'approve'
      if (isApproval || selected.value !== answer.result.id) checked.value = []
      selected.value = answer.result.id
      upsert(answer.result)
      if (isApproval) notice.value = '审核已确认。'
    } catch {
      if (isCurrent()) error.value = '连接中断，云端回执待核对。'
    } finally {
      inFlight.delete(key)
      if (isCurrent()) busy.value = false
    }
  }

  async function poll(): Promise<void> {
    // A tick that falls into a slow read is skipped, so polls do not pile up.
    if (isReading || loading.value || busy.value) return
    isReading = true
    try {
      // Another view of this scope may have sent or settled a change since.
      pending.value = submissions.get(scope.value)
      if (!overview.value?.enabled) return
      if (pending.value || (selected.value && !task.value)) await readList()
      else if (isActive(task.value)) await readTask()
    } finally {
      isReading = false
    }
  }

  watch(
    scope,
    (key) => {
      // Raised first, so answers for the former scope find themselves outdated. `busy` is reset
      // below because the old request will no longer do it.
      scopeEpoch++
      overview.value = undefined
      clearTask()
      error.value = notice.value = ''
      pending.value = submissions.get(key)
      busy.value = false
      void readList(true)
    },
    { immediate: true },
  )
  const timer = setInterval(poll, POLL_MS)
  onScopeDispose(() => {
    scopeEpoch++
    clearInterval(timer)
  })

  return { overview, task, selected, checked, error, notice, loading, busy, pending, isBlocked, readList, select, send }
}
