import { useTextLock } from '@renderer/ai/locks/use-text-lock'
import { useAppStore } from '@renderer/store'
import { useMessage } from 'naive-ui'
import { computed, reactive } from 'vue'
import { activeSoftCheckRuns, softCheckRunKey } from '../soft-check-runs'
import { useStoryboardEntries } from '../use-storyboard-entries'
import { removeSegment } from '../write-repaired'
import { useOpenStoryboard } from './use-open-storyboard'
import { useStoryboardReading } from './use-storyboard-reading'

/** The check of the open storyboard, as both its report and its segments need it. */
export function useStoryboardPanels() {
  const store = useAppStore()
  const message = useMessage()
  const storyboard = useOpenStoryboard()
  const reading = useStoryboardReading()
  const { handleStoryboardSoftCheck } = useStoryboardEntries()
  const lockReason = useTextLock()

  const document = computed(() => storyboard.document)
  const options = computed(() => document.value?.storyboardOptions)
  const report = computed(() => reading.report)
  const run = computed(() =>
    activeSoftCheckRuns.get(softCheckRunKey(store.selectedProjectId, document.value?.id ?? '')),
  )
  const repairBlock = computed(() => {
    if (lockReason.value) return lockReason.value
    if (run.value) return run.value.repairingSegmentVideo ? '请等待当前视频段重修完成' : '请等待后台软校验完成'
    if (!options.value || !report.value) return '请先重新软校验，再重修视频段'
    return reading.isStale ? '分镜或原文已更新，请先重新软校验' : ''
  })

  async function jump(videoNumber: number): Promise<void> {
    if (!(await storyboard.jumpStoryboardSegment(videoNumber))) message.warning('分镜中已找不到这个视频段')
  }

  function remove(videoNumber: number): void {
    store.flushEditorContent()
    const { document: held } = storyboard
    if (held && reading.script !== undefined) removeSegment(store, held, reading.script, videoNumber)
  }

  return reactive({
    document,
    options,
    report,
    run,
    isLocked: computed(() => !!lockReason.value),
    isChecking: computed(() => !!run.value && !run.value.repairingSegmentVideo && !run.value.repairingIssueId),
    /** Why no repair can start now. */
    repairBlock,
    jump,
    remove,
    recheck: () => handleStoryboardSoftCheck(),
    stop: () => run.value?.cancel(),
  })
}
