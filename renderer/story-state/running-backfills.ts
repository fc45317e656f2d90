import { hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { accountDepartures, payerChanges } from '@renderer/store/account-resets'
import type { AnswerOf } from '@shared/channels'
import { type StateBackfillProgress, stateBackfillTaskId } from '@shared/story-state/types'
import { errorMessage } from '@shared/values'
import { shallowReactive } from 'vue'

/** By project. They outlive the panel, and the host goes on with them when the page is loaded again. */
const running = shallowReactive(new Map<string, StateBackfillProgress | undefined>())
const begunHere = new Set<string>()
let isListening = false

/** In a browser it goes on for the account that has begun it. */
function cancel(projectId: string, reason?: string) {
  return reason && !hasDesktopBridge() ? undefined : platformApi.cancelAiTask(stateBackfillTaskId(projectId))
}

function begin(projectId: string): void {
  running.set(projectId, undefined)
  useAppStore().registerManualTask({
    key: stateBackfillTaskId(projectId),
    kind: 'state-backfill',
    label: '状态补录',
    panel: 'project-knowledge',
    projectId,
    timeoutMs: 0,
    onCancel: (reason) => cancel(projectId, reason),
  })
}

function end(projectId: string, error?: string): void {
  running.delete(projectId)
  useAppStore().finalizeManualTask(stateBackfillTaskId(projectId), error ? 'error' : 'done', error)
}

function follow(progress: StateBackfillProgress): void {
  const { projectId, phase, current, total, chapterTitle, notice } = progress
  if (phase === 'done') {
    // A page that has begun it waits for its answer.
    if (running.has(projectId) && !begunHere.has(projectId)) end(projectId)
    return
  }
  if (!running.has(projectId)) begin(projectId)
  running.set(projectId, progress)
  const store = useAppStore()
  store.updateAiTaskProgress(stateBackfillTaskId(projectId), { completed: current - 1, total })
  store.updateAiTaskDescription(stateBackfillTaskId(projectId), notice ?? chapterTitle)
}

function listen(): void {
  if (!isListening) platformApi.onBackfillStateProgress(follow)
  isListening = true
}

export const runningBackfills: ReadonlyMap<string, StateBackfillProgress | undefined> = running

/** What the host said when the state was read. A page that has begun one knows better until its answer comes. */
export function takeBackfill(projectId: string, progress: StateBackfillProgress | undefined): void {
  if (begunHere.has(projectId)) return
  listen()
  if (progress) follow(progress)
  else if (running.has(projectId)) end(projectId)
}

type Answer = AnswerOf<'backfillProjectState'>

export async function whileBackfilling(projectId: string, work: () => Promise<Answer>): Promise<Answer> {
  listen()
  begunHere.add(projectId)
  begin(projectId)
  let failure: string | undefined
  try {
    const answer = await work()
    if (!answer.success) failure = answer.error
    return answer
  } catch (error) {
    failure = errorMessage(error)
    throw error
  } finally {
    begunHere.delete(projectId)
    end(projectId, failure)
  }
}

export const stopBackfill = (projectId: string) => useAppStore().cancelAiTask(stateBackfillTaskId(projectId))

/** Without an account every further chapter would be passed over, and the next one would pay for them. */
function stopAll(): void {
  if (!hasDesktopBridge()) return
  for (const id of running.keys()) cancel(id)?.catch(() => undefined)
}
accountDepartures.add(stopAll)
payerChanges.add(stopAll)
