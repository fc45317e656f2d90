import { hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { accountDepartures, payerChanges } from '@renderer/store/account-resets'
import { type StateBackfillProgress, stateBackfillTaskId } from '@shared/story-state/types'
import { shallowReactive } from 'vue'

/** By project. They outlive the panel, and the host goes on with them when the page is loaded again. */
const running = shallowReactive(new Map<string, StateBackfillProgress | undefined>())
const begunHere = new Set<string>()
let isListening = false

function follow(progress: StateBackfillProgress): void {
  if (progress.phase === 'done') running.delete(progress.projectId)
  else running.set(progress.projectId, progress)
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
  else running.delete(projectId)
}

export async function whileBackfilling<Answer>(projectId: string, work: () => Promise<Answer>): Promise<Answer> {
  listen()
  begunHere.add(projectId)
  running.set(projectId, undefined)
  try {
    return await work()
  } finally {
    begunHere.delete(projectId)
    running.delete(projectId)
  }
}

export const stopBackfill = (projectId: string) => platformApi.cancelAiTask(stateBackfillTaskId(projectId))

/** Without an account every further chapter would be passed over, and the next one would pay for them. */
function stopAll(): void {
  if (!hasDesktopBridge()) return
  for (const id of running.keys()) stopBackfill(id).catch(() => undefined)
}
accountDepartures.add(stopAll)
payerChanges.add(stopAll)
