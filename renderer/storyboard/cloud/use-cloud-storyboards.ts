// The storyboard tasks of one episode at the backend of the browser edition. A change whose answer was lost is never
// sent again by itself: it is looked for among the tasks, or the author lets go of it.
import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import { sharedCloudSession } from '@renderer/store/cloud-session'
import type { TaskAnswer } from '@shared/channels/web-edition'
import type { ChapterAddress } from '@shared/chapters/chapter-key'
import { MAX_STORYBOARD_SEGMENTS } from '@shared/storyboard-tasks/limits'
import type { StoryboardTaskOptions } from '@shared/storyboard-tasks/options'
import {
  confirmsStoryboardMutation,
  isActiveStoryboardTask,
  type StoryboardMutation,
  type StoryboardOverview,
  type StoryboardTask,
  webStoryboardDurationBlockReason,
} from '@shared/storyboard-tasks/types'
import { clamp, errorMessage } from '@shared/values'
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue'
import { followStoryboardTask, releaseStoryboards, replacedStoryboard } from './followed-tasks'
import {
  clearStoredStoryboardMutationWithSharedLock,
  mutateStoryboardWithSharedLock,
  readStoredStoryboardMutation,
  releaseUnknownStoryboardMutation,
  storyboardMutationKey,
} from './shared-mutations'

const POLL_MS = 2500
const LONGEST_PAUSE_MS = 30_000
const UNREACHABLE = { success: false as const, error: '无法连接云端分镜' }

const SENT: Record<StoryboardMutation['action'], string> = {
  start: '任务已受理',
  cancel: '已发送取消请求',
  retry: '已发送重试请求',
}

async function clearSharedMarker(scope: string, operationId: string): Promise<void> {
  try {
    await clearStoredStoryboardMutationWithSharedLock(localStorage, navigator.locks, scope, operationId)
  } catch {
    // Without a storage there is no marker.
  }
}

async function send(mutation: StoryboardMutation): Promise<TaskAnswer<StoryboardTask>> {
  const answer = getPlatformBridgeOrNull()?.mutateStoryboard?.(mutation)
  return answer ?? { success: false, error: '当前平台不支持云端分镜操作。' }
}

/** By scope, the change of which this tab does not know what became of it. It outlives the panel. */
const unresolved = new Map<string, StoryboardMutation>()

export type CloudStoryboards = ReturnType<typeof useCloudStoryboards>

/** `saveText` brings what the author has just typed to the backend, which makes the storyboard of what it has. */
export function useCloudStoryboards(place: () => ChapterAddress, saveText: () => Promise<void>) {
  const overview = shallowRef<StoryboardOverview>()
  const selectedId = ref('')
  const fetched = shallowRef<StoryboardTask>()
  const pending = shallowRef<StoryboardMutation>()
  const loading = ref(false)
  const busy = ref(false)
  const notice = ref('')
  const error = ref('')
  const model = ref('')
  const hasAcceptedRisk = ref(false)
  const hasReleased = ref(false)
  const options = reactive<StoryboardTaskOptions>({
    duration: 15,
    segments: 5,
    source: 'screenplay-adapted',
    performance: 'native',
    aspect: '9:16',
  })
  let mayRisk = false
  let failures = 0
  // Each makes the late answers of what it counts drop themselves.
  let generation = 0
  let detailGeneration = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  const scope = computed(() => {
    const { user, activeOrganizationId, activeTeamId } = sharedCloudSession.value ?? {}
    const { projectId, chapterId } = place()
    const parts = [user?.id, activeOrganizationId, activeTeamId, projectId, chapterId]
    return JSON.stringify(parts.map((part) => part ?? null))
  })
  const tasks = computed(() => overview.value?.tasks ?? [])
  const detail = computed(() =>
    fetched.value?.id === selectedId.value ? fetched.value : tasks.value.find(({ id }) => id === selectedId.value),
  )
  const models = computed(() => {
    const { images = [], models = [] } = overview.value ?? {}
    return images.length ? models.filter(({ supportsImages }) => supportsImages) : models
  })
  const blockReason = computed(() => webStoryboardDurationBlockReason(options.duration, overview.value))
  const replaced = computed(() =>
    model.value ? replacedStoryboard({ ...place(), model: model.value, options }) : undefined,
  )
  const isWaiting = computed(() => loading.value || busy.value || pending.value !== undefined)
  const canStart = computed(() => {
    const { enabled, skill } = overview.value ?? {}
    // The start saves the text first: the cloud need not know the episode yet.
    const isReady = enabled && !!skill?.version
    const hasModel = models.value.some(({ modelKey }) => modelKey === model.value)
    return !!isReady && hasModel && !blockReason.value && !isWaiting.value && !error.value
  })

  function stopPolling(): void {
    clearTimeout(timer)
    timer = undefined
  }

  function schedulePoll(asked: number, hasFailed = false): void {
    stopPolling()
    if (asked !== generation) return
    if (hasFailed) failures++
    else if (!pending.value && !tasks.value.some(isActiveStoryboardTask)) return
    const pause = hasFailed ? Math.min(LONGEST_PAUSE_MS, 1000 * 2 ** Math.min(failures, 5)) : POLL_MS
    timer = setTimeout(() => void refresh(asked), pause)
  }

  function clearState(): void {
    generation++
    detailGeneration++
    stopPolling()
    overview.value = fetched.value = pending.value = undefined
    selectedId.value = model.value = error.value = notice.value = ''
    hasAcceptedRisk.value = hasReleased.value = loading.value = busy.value = mayRisk = false
    failures = 0
  }

  function loseAccess(reason: string): void {
    if (pending.value) void clearSharedMarker(scope.value, pending.value.operationId)
    unresolved.delete(scope.value)
    clearState()
    error.value = reason
  }

  /** False when it has failed, and the panel still stands where it stood. */
  async function readDetail(task: StoryboardTask): Promise<boolean> {
    const asked = ++detailGeneration
    selectedId.value = task.id
    if (fetched.value?.id !== task.id) fetched.value = undefined
    const { projectId, chapterId } = place()
    const reading = getPlatformBridgeOrNull()?.getStoryboard?.(projectId, chapterId, task.id)
    const answer: TaskAnswer<StoryboardTask> | undefined = await reading?.catch(() => UNREACHABLE)
    if (asked !== detailGeneration) return true
    if (answer?.success) {
      fetched.value = answer.result
      return true
    }
    const reason = answer?.error || '读取任务失败'
    if (answer?.accessLost) {
      loseAccess(reason)
      return true
    }
    error.value = reason
    return false
  }

  async function selectTask(task: StoryboardTask): Promise<void> {
    const asked = generation
    if (!(await readDetail(task))) schedulePoll(asked, true)
  }

  function follow(task: StoryboardTask, mutation: StoryboardMutation): void {
    void followStoryboardTask(task, mutation.action === 'start' ? mutation : undefined)
  }

  function reconcile(): void {
    const lost = pending.value
    const task = lost && tasks.value.find((one) => confirmsStoryboardMutation(one, lost))
    if (!task) return
    follow(task, lost)
    void clearSharedMarker(scope.value, lost.operationId)
    unresolved.delete(scope.value)
    pending.value = undefined
    selectedId.value = task.id
    notice.value = '已与云端任务对账'
  }

  async function refresh(asked = generation): Promise<void> {
    const bridge = getPlatformBridgeOrNull()
    if (asked !== generation || loading.value || !bridge?.listStoryboards) return
    stopPolling()
    loading.value = true
    const { projectId, chapterId } = place()
    const answer: TaskAnswer<StoryboardOverview> = await bridge
      .listStoryboards(projectId, chapterId)
      .catch(() => UNREACHABLE)
    if (asked !== generation) return
    loading.value = false
    if (!answer.success) {
      if (answer.accessLost) return loseAccess(answer.error)
      schedulePoll(asked, true)
      error.value = answer.error
      return
    }
    failures = 0
    error.value = ''
    overview.value = answer.result
    releaseStoryboards(tasks.value)
    if (!models.value.some(({ modelKey }) => modelKey === model.value)) model.value = models.value[0]?.modelKey ?? ''
    reconcile()
    const task = tasks.value.find(({ id }) => id === selectedId.value) ?? tasks.value[0]
    if (task) await readDetail(task)
    else {
      detailGeneration++
      selectedId.value = ''
      fetched.value = undefined
    }
    schedulePoll(asked, !!error.value)
  }

  /** What another tab is waiting for, this one waits for, too. */
  function syncSharedMutationMarker(): void {
    const key = scope.value
    try {
      const stored = readStoredStoryboardMutation(localStorage, key)
      if (stored) {
        unresolved.set(key, stored)
        if (!busy.value) pending.value = stored
      } else if (!busy.value) {
        const held = unresolved.get(key)
        unresolved.delete(key)
        if (pending.value === held) pending.value = undefined
      }
    } catch (failure) {
      error.value = errorMessage(failure, '无法读取跨标签等待标记，已阻止新操作。')
    }
  }

  function afterFailure(answer: TaskAnswer<StoryboardTask> & { success: false }, asked: number, key: string): void {
    const reason = answer.error || '云端分镜操作失败'
    if (answer.accessLost) {
      clearState()
      error.value = reason
      return
    }
    error.value = reason
    if (!answer.unknown) {
      pending.value = undefined
      try {
        const stored = readStoredStoryboardMutation(localStorage, key)
        if (stored) {
          unresolved.set(key, stored)
          pending.value = stored
        }
      } catch {
        // Its own message has been shown.
      }
    }
    schedulePoll(asked, true)
  }

  async function mutate(mutation: StoryboardMutation): Promise<void> {
    const key = scope.value
    if (isWaiting.value || unresolved.has(key)) return
    const riskOverride = mayRisk
    mayRisk = hasReleased.value = false
    busy.value = true
    error.value = ''
    const asked = generation
    unresolved.set(key, mutation)
    pending.value = mutation
    detailGeneration++
    try {
      const answer = await mutateStoryboardWithSharedLock({
        scope: key,
        mutation,
        riskOverride,
        send: () => send(mutation),
      })
      if (answer.success || !answer.unknown) releaseUnknownStoryboardMutation(unresolved, key, mutation)
      if (asked !== generation) return
      if (!answer.success) return afterFailure(answer, asked, key)
      follow(answer.result, mutation)
      pending.value = undefined
      fetched.value = answer.result
      selectedId.value = answer.result.id
      notice.value = SENT[mutation.action]
      await refresh(asked)
    } catch {
      if (asked !== generation) return
      error.value = '回执未知，操作号已保留，可重新连接后对账'
      schedulePoll(asked, true)
    } finally {
      if (asked === generation) busy.value = false
    }
  }

  async function start(): Promise<void> {
    if (!canStart.value) return
    const asked = generation
    busy.value = true
    // A list that is read meanwhile would hold the text before.
    stopPolling()
    try {
      await saveText()
      if (asked === generation) await refresh(asked)
    } catch (failure) {
      if (asked !== generation) return
      error.value = errorMessage(failure)
      schedulePoll(asked, true)
    } finally {
      if (asked === generation) busy.value = false
    }
    const { chapter, skill, images = [] } = overview.value ?? {}
    if (asked !== generation || !canStart.value || !chapter || !skill) return
    const segments = clamp(Math.trunc(Number(options.segments)) || 1, 1, MAX_STORYBOARD_SEGMENTS)
    await mutate({
      action: 'start',
      ...place(),
      operationId: crypto.randomUUID(),
      revision: chapter.revision,
      images: images.map(({ mediaId, linkId }) => ({ mediaId, linkId })),
      skillVersion: skill.version,
      model: model.value,
      options: { ...options, segments },
    })
  }

  const change = (action: 'retry' | 'cancel') => (task: StoryboardTask) =>
    mutate({ action, ...place(), operationId: crypto.randomUUID(), taskId: task.id })

  /** The change is neither sent again nor taken for done. The next one may go out although its marker is still there. */
  function releaseUnknownWait(): void {
    const lost = pending.value
    if (!hasAcceptedRisk.value || !lost) return
    if (!releaseUnknownStoryboardMutation(unresolved, scope.value, lost)) return
    pending.value = undefined
    hasReleased.value = mayRisk = true
    hasAcceptedRisk.value = false
    error.value = ''
    notice.value = '已解除本地等待锁；此前操作仍未核实，本操作没有重发，也未标记为成功。'
  }

  /** Another tab has changed the marker, or cleared the whole storage. */
  function onStorage({ key }: StorageEvent): void {
    if (key !== null && key !== storyboardMutationKey(scope.value)) return
    syncSharedMutationMarker()
    // That tab may be gone before it finds its task, and whatever it has found is news here.
    if (pending.value) schedulePoll(generation)
    else void refresh()
  }

  watch(
    scope,
    (key) => {
      clearState()
      pending.value = unresolved.get(key)
      syncSharedMutationMarker()
      void refresh()
    },
    { immediate: true },
  )
  window.addEventListener('storage', onStorage)
  onScopeDispose(() => {
    window.removeEventListener('storage', onStorage)
    clearState()
  })

  return {
    ...{ overview, tasks, selectedId, detail, models, model, options, blockReason, replaced },
    ...{ loading, busy, pending, notice, error, isWaiting, canStart, hasAcceptedRisk, hasReleased },
    ...{ start, selectTask, releaseUnknownWait, retry: change('retry'), cancel: change('cancel') },
    resolveUnknown: () => refresh(),
  }
}
