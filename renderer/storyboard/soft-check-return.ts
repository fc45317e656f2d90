// Checks that ended, or could not begin, because their author was at another project.
import type { AppStore } from '@renderer/store'
import { holdPayer } from '@renderer/store/account-resets'
import { watch } from 'vue'
import { findParallelDocument } from './soft-check-guard'
import type { StoryboardCheckStart } from './soft-check-request'
import { activeSoftCheckRuns, softCheckRunKey } from './soft-check-runs'

/** By project: the end of the last check that waits there. */
const lastTurns = new Map<string, Promise<void>>()

function whenOpen(store: AppStore, projectId: string): Promise<void> {
  if (store.selectedProjectId === projectId) return Promise.resolve()
  return new Promise((resolve) => {
    const stop = watch(
      () => store.selectedProjectId,
      (openId) => {
        if (openId !== projectId) return
        stop()
        resolve()
      },
    )
  })
}

/** Starts a full check once its project is open again. A batch may have left many: they take turns. */
export function checkOnReturn(
  store: AppStore,
  start: StoryboardCheckStart,
  check: (start: StoryboardCheckStart) => void,
): void {
  const { projectId, document, message } = start
  const key = softCheckRunKey(projectId, document.id)
  const assertSamePayer = holdPayer()
  const isPending = () => findParallelDocument(store, projectId, document.id)?.storyboardSoftCheck?.status === 'running'

  async function takeTurn(): Promise<void> {
    await activeSoftCheckRuns.get(key)?.done
    await whenOpen(store, projectId)
    // The author may have had it checked meanwhile.
    if (!isPending()) return
    assertSamePayer()
    check(start)
    await activeSoftCheckRuns.get(key)?.done
  }

  const before = lastTurns.get(projectId)
  if (!before) message?.warning('分镜的后台软校验已暂停，重新打开这部作品时继续。')
  const turn = (before ?? Promise.resolve())
    .then(takeTurn)
    // Another account pays for nothing here. The storyboard shows that its check is unfinished.
    .catch(() => undefined)
    .then(() => {
      if (lastTurns.get(projectId) === turn) lastTurns.delete(projectId)
    })
  lastTurns.set(projectId, turn)
}
