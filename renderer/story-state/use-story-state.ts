import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import type { ProjectStoryState } from '@shared/story-state/types'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { onActivated, onScopeDispose, ref, shallowRef } from 'vue'

const IDLE_TIMEOUT_MS = 800
const DELAY_WITHOUT_IDLE_MS = 120

/** Answers the function that cancels. */
function whenIdle(work: () => void): () => void {
  if (typeof requestIdleCallback === 'function') {
    const handle = requestIdleCallback(work, { timeout: IDLE_TIMEOUT_MS })
    return () => cancelIdleCallback(handle)
  }
  const timer = setTimeout(work, DELAY_WITHOUT_IDLE_MS)
  return () => clearTimeout(timer)
}

/** The state of one project: another project has a panel of its own. */
export function useStoryState(projectId: string) {
  const store = useAppStore()
  const message = useMessage()
  const storyState = shallowRef<ProjectStoryState>()
  const isLoadingStoryState = ref(true)
  let latestRequest = 0
  let cancelScheduled: (() => void) | undefined

  async function loadStoryState(): Promise<void> {
    const request = ++latestRequest
    isLoadingStoryState.value = true
    // It tells which chapters were rewritten, and the last words may still wait.
    await store.flushChapterMutations()
    const answer = await platformApi
      .readStoryState(projectId)
      .catch((error) => ({ success: false as const, error: errorMessage(error) }))
    if (request !== latestRequest) return
    storyState.value = answer.success ? answer.result : undefined
    isLoadingStoryState.value = false
    if (!answer.success) message.error(answer.error || '读取世界状态失败')
  }

  function scheduleStoryStateLoad(): void {
    cancelScheduled?.()
    if (projectId) cancelScheduled = whenIdle(loadStoryState)
    else isLoadingStoryState.value = false
  }

  scheduleStoryStateLoad()
  // A draft written in the studio meanwhile has moved the story on.
  onActivated(scheduleStoryStateLoad)
  onScopeDispose(() => {
    cancelScheduled?.()
    latestRequest++
  })
  return { storyState, isLoadingStoryState, loadStoryState }
}
