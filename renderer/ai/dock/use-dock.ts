import { controlLongTextJob, longTextJobs } from '@renderer/long-text-decomposition/client'
import { accessOf } from '@renderer/long-text-decomposition/jobs'
import { useClock } from '@renderer/platform/elapsed'
import { useAppStore } from '@renderer/store'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { type DockEntry, dockEntries } from './entries'

export function useDock() {
  const store = useAppStore()
  const message = useMessage()
  const dismissedJobs = reactive(new Set<string>())
  const collapsed = ref(false)
  let collapsedByUser = false
  /** Work that begins unfolds the dock below what the author is writing, and what had ended before only takes room. */
  const leftOut = shallowRef<readonly string[]>([])
  const runOf = ({ key, startedAt }: DockEntry) => `${key} ${startedAt}`

  const entries = computed(() =>
    dockEntries(
      [...longTextJobs.value.values()].filter(({ id }) => !dismissedJobs.has(id)),
      [...store.runningAiTasks, ...store.recentAiTasks],
    ),
  )
  const countOf = (stage: DockEntry['stage']) =>
    computed(() => entries.value.filter((entry) => entry.stage === stage).length)
  const runningCount = countOf('running')
  const isWorking = computed(() => runningCount.value > 0)
  watch(
    isWorking,
    (works) => {
      if (works && collapsed.value) leftOut.value = entries.value.filter(({ stage }) => stage !== 'running').map(runOf)
      collapsed.value = !works || collapsedByUser
    },
    { immediate: true },
  )

  /** A job that does not stop goes on costing money. */
  const reportFailedPause = (error: unknown) => message.error(`暂停失败：${errorMessage(error)}`)

  return {
    entries,
    listed: computed(() => entries.value.filter((entry) => !leftOut.value.includes(runOf(entry)))),
    runningCount,
    failedCount: countOf('error'),
    collapsed,
    now: useClock(() => isWorking.value),
    toggle(): void {
      collapsed.value = collapsedByUser = !collapsed.value
      leftOut.value = []
    },
    stop({ job, key }: DockEntry): void {
      if (job) controlLongTextJob(accessOf(job), { operation: 'pause' }).catch(reportFailedPause)
      else store.cancelAiTask(key)
    },
    remove({ job, key }: DockEntry): void {
      if (job) dismissedJobs.add(job.id)
      else store.dismissAiTask(key)
    },
  }
}
