/*
 * Holds the state of a dialog that uploads an archive for inspection, commits an approved preview,
 * cancels tasks and opens finished projects. Uploading, committing and cancelling go through
 * `run`, which admits one operation at a time and then lists the tasks again. A listing enters the
 * state through `take`, which also withdraws consents that no longer fit it. Answers that arrive
 * after a reset or after closing are recognised by `since` and dropped. A timer repeats the
 * listing while a task is active.
 */
import { platformApi } from '@renderer/platform/api'
import { errorMessage, isSameValue } from '@shared/values'
import type { ArchiveMigrationSpace, ArchiveMigrationTask } from '@shared/web-edition/archive-migration'
import { computed, onBeforeUnmount, reactive, ref, shallowRef } from 'vue'
import { approvalKey, inShownOrder, isActive, isReviewable } from './task-texts'

const POLL_MS = 3000
const FAILED = '云端归档操作失败。'
const SPACE_CHANGED = '当前空间或登录已变化。请重新读取空间后确认。'

/**
 * An older entry with the same `uploadId` is dropped, so a commit takes the place of its
 * inspection instead of standing beside it.
 */
const withFirst = (task: ArchiveMigrationTask, tasks: readonly ArchiveMigrationTask[]) => [
  task,
  ...tasks.filter(({ uploadId }) => uploadId !== task.uploadId),
]

/** The archives that the author brings into the browser's works, as one dialog sees them. */
export function useArchiveMigration(onImported: (projectId: string) => void) {
  const space = shallowRef<ArchiveMigrationSpace>()
  const tasks = shallowRef<readonly ArchiveMigrationTask[]>([])
  const file = shallowRef<File>()
  /** In the order in which they were ticked. */
  const modules = ref<string[]>([])
  const uploadConsent = ref(false)
  /** At most one preview is agreed to at a time. */
  const approvedPreview = ref('')
  const busy = ref(false)
  const loading = ref(false)
  const progress = ref<number>()
  const error = ref('')
  /** Answers to what was asked before a reset are dropped. */
  let revision = 0
  let ended = false
  let uploading: AbortController | undefined

  // Call this before the first await: it remembers the present revision, and the function it
  // returns turns false once a reset or the closing has happened.
  const since = () => {
    const asked = revision
    return () => !ended && asked === revision
  }

  function reset(): void {
    // The revision changes before the abort, so the rejection of the aborted upload counts as
    // unwanted and cannot overwrite the message set below.
    revision++
    uploading?.abort()
    space.value = undefined
    tasks.value = []
    file.value = undefined
    modules.value = []
    uploadConsent.value = false
    approvedPreview.value = ''
    progress.value = undefined
    error.value = SPACE_CHANGED
  }

  function take(listed: ArchiveMigrationSpace): void {
    // Consent was given for the modules on offer at that time. When the offer changes, it has to
    // be given again, and ticks for modules no longer offered go.
    if (!isSameValue(listed.modules, space.value?.modules)) {
      modules.value = modules.value.filter((module) => listed.modules.includes(module))
      uploadConsent.value = false
    }
    space.value = listed
    tasks.value = listed.tasks
    // The approval holds only while the listing has a reviewable task with the same upload and
    // preview hash. A preview with new content therefore needs a new approval.
    const isListed = listed.tasks.some((task) => isReviewable(task) && approvalKey(task) === approvedPreview.value)
    if (!isListed) approvedPreview.value = ''
  }

  async function refresh(clearsError = true): Promise<void> {
    // A call during another listing or operation is dropped, not queued.
    if (ended || loading.value || busy.value) return
    const isWanted = since()
    loading.value = true
    if (clearsError) error.value = ''
    try {
      const list = platformApi.listArchiveMigrations
      if (!list) throw new Error('当前网页未启用云归档。')
      const listed = await list(space.value)
      if (isWanted()) take(listed)
    } catch (cause) {
      if (!isWanted()) return
      // A failed listing empties a dialog that had a space, which also pauses the polling. `reset`
      // writes a message of its own, so the actual cause has to be set after it.
      if (space.value) reset()
      error.value = errorMessage(cause, FAILED)
    } finally {
      loading.value = false
    }
  }

  async function run(
    operation: (space: ArchiveMigrationSpace, isWanted: () => boolean) => Promise<unknown>,
  ): Promise<void> {
    // The operation works with the space as it was at the start, even if the state changes while
    // it waits.
    const held = space.value
    if (!held || busy.value || loading.value) return
    const isWanted = since()
    error.value = ''
    busy.value = true
    try {
      await operation(held, isWanted)
    } catch (cause) {
      if (isWanted()) {
        // A platform without this check counts as a changed space. Here too the reset comes first,
        // because it sets `error` itself.
        if (!platformApi.isArchiveMigrationSpaceCurrent?.(held)) reset()
        error.value = errorMessage(cause, FAILED)
      }
    } finally {
      busy.value = false
    }
    // This has to wait until `busy` is false, or `refresh` would return at once. It leaves the
    // error alone, so the message of a failed operation stays readable.
    if (isWanted()) await refresh(false)
  }

  const canUpload = computed(
    () =>
      Boolean(space.value?.modules.length && file.value?.size && modules.value.length) &&
      uploadConsent.value &&
      !busy.value &&
      !loading.value,
  )

  function upload(): Promise<void> {
    const chosen = file.value
    if (!chosen || !canUpload.value) return Promise.resolve()
    return run(async (held, isWanted) => {
      // The consent is spent on this attempt. After a failure the file and the ticked modules
      // remain, but consent must be given again.
      uploadConsent.value = false
      uploading = new AbortController()
      progress.value = 0
      try {
        const showProgress = (sent: number, total: number) => {
          // Whole percents: 1 of 3 bytes sent shows as 33.
          if (isWanted()) progress.value = Math.round((sent / total) * 100)
        }
        const task = await platformApi.uploadArchiveMigration?.(
          held,
          chosen,
          [...modules.value],
          uploading.signal,
          showProgress,
        )
        if (!task || !isWanted()) return
        tasks.value = withFirst(task, tasks.value)
        file.value = undefined
        modules.value = []
      } finally {
        uploading = undefined
        progress.value = undefined
      }
    })
  }

  const commit = (task: ArchiveMigrationTask) =>
    run(async (held, isWanted) => {
      const { uploadId, preview } = task
      // The key joins upload and preview hash, so agreeing to one preview never commits another.
      // The approval is used up before the request, and a failed commit needs a new one.
      if (!preview || approvalKey(task) !== approvedPreview.value) return
      approvedPreview.value = ''
      const started = await platformApi.commitArchiveMigration?.(held, uploadId, preview.previewHash)
      if (started && isWanted()) tasks.value = withFirst(started, tasks.value)
    })

  const cancel = ({ uploadId }: ArchiveMigrationTask) =>
    run(async (held, isWanted) => {
      await platformApi.cancelArchiveMigration?.(held, uploadId)
      if (!isWanted()) return
      // Shown as cancelled at once; the listing that `run` starts afterwards brings the backend's
      // own state.
      tasks.value = tasks.value.map((task) => (task.uploadId === uploadId ? { ...task, status: 'cancelled' } : task))
    })

  /** Only what the backend still calls a finished migration is opened. */
  async function open(projectId: string): Promise<void> {
    if (!space.value || busy.value || loading.value) return
    await refresh()
    const isMade = tasks.value.some(
      (task) => task.phase === 'commit' && task.status === 'succeeded' && task.projectId === projectId,
    )
    // A failed refresh leaves an error, so a project is not opened on the strength of an old list.
    if (!ended && space.value && !error.value && isMade) onImported(projectId)
  }

  // Consent belongs to one file, so choosing another withdraws it.
  function choose(chosen: File): void {
    file.value = chosen
    uploadConsent.value = false
    progress.value = undefined
  }

  function chooseModules(chosen: string[]): void {
    modules.value = chosen
  }

  const stopListening = platformApi.onArchiveMigrationSessionReset?.(reset)
  // A tick that falls into a running listing or operation does nothing, so slow answers do not
  // pile up.
  const poll = setInterval(() => space.value && tasks.value.some(isActive) && refresh(false), POLL_MS)
  void refresh()

  // Once `ended` is set it stays set, and answers still under way change nothing any more.
  function close(): void {
    ended = true
    clearInterval(poll)
    uploading?.abort()
    stopListening?.()
  }
  onBeforeUnmount(close)

  return reactive({
    space,
    tasks: computed(() => inShownOrder(tasks.value)),
    file,
    modules,
    uploadConsent,
    approvedPreview,
    busy,
    loading,
    progress,
    error,
    canUpload,
    refresh,
    upload,
    commit,
    cancel,
    open,
    choose,
    chooseModules,
    close,
  })
}

export type ArchiveMigration = ReturnType<typeof useArchiveMigration>
