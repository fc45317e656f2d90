import { platformApi } from '@renderer/platform/api'
import { detectPlatformCapabilities } from '@renderer/platform/capabilities'
import type { CanvasChapterScope } from '@shared/canvas/scope-storage'
import { CAPABILITY_OF_MODE, type VqDesktopBridge } from '@shared/external-jobs/desktop-bridge'
import { MAX_PLAN_A_INPUT_FILE_BYTES } from '@shared/external-jobs/input-limits'
import type { PlanABridgeEvent, PlanAExecutionMode } from '@shared/external-jobs/types'
import { asRecord, asText, errorMessage } from '@shared/values'
import type { JobMedium } from '@shared/web-edition/external-jobs'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { endsJob, type JobNote, noteOf } from './event-texts'
import { explainFailure } from './failure-texts'
import { type JobForm, keepForms, lacking, newNodeId, payloadOf, readForms } from './form'
import { type FieldValue, JOB_TOOLS, type JobTool } from './tools'

interface RunningJob {
  /** Empty until the backend has given it out. */
  jobId: string
  since: number
  isCancelling?: boolean
}

interface TimedNote extends JobNote {
  at: Date
}

const KEPT_NOTES = 50
/** A lease that should have ended is looked up this much later. */
const LEASE_GRACE_MS = 1000

/** What the backend has answered to the commit. */
function mediumOf(outcome: unknown): JobMedium | undefined {
  const { mediaId, mimeType } = asRecord(asRecord(outcome).result)
  return mediaId ? { mediaId: asText(mediaId), mimeType: asText(mimeType) } : undefined
}

function offeredTools(): JobTool[] {
  const capabilities = detectPlatformCapabilities()
  return JOB_TOOLS.filter(({ mode }) => capabilities[CAPABILITY_OF_MODE[mode]])
}

/** The jobs that an episode's canvas page has run on this machine, one at a time. */
export function useLocalJobs(scope: CanvasChapterScope, desktop: VqDesktopBridge) {
  const { projectId, chapterId } = scope
  const tools = offeredTools()
  const kept = shallowRef(readForms(scope))
  const running = shallowRef<RunningJob>()
  const medium = shallowRef<JobMedium>()
  const notes = shallowRef<TimedNote[]>([])
  const uploading = ref('')
  /** The job that notes and result are of. Its output can arrive long after it has run. */
  let shownJobId = ''

  const tool = computed(() => tools.find(({ id }) => id === kept.value.toolId) ?? tools[0])
  const form = computed(() => tool.value && kept.value.forms[tool.value.id])
  const obstacle = computed(() => (tool.value && form.value ? lacking(tool.value, form.value) : ''))

  function keep(changes: Partial<typeof kept.value>): void {
    kept.value = { ...kept.value, ...changes }
    keepForms(scope, kept.value)
  }

  function changeForm(changes: Partial<JobForm>): void {
    if (!tool.value || !form.value) return
    const changed = { ...form.value, ...changes, nodeId: newNodeId() }
    keep({ forms: { ...kept.value.forms, [tool.value.id]: changed } })
  }

  /** One that repeats the last takes its place. */
  function note(added: JobNote): void {
    const earlier = notes.value[0]?.text === added.text ? notes.value.slice(1) : notes.value
    notes.value = [{ ...added, at: new Date() }, ...earlier].slice(0, KEPT_NOTES)
  }

  const noteFailure = (text: string, error: unknown) =>
    note({ text, detail: explainFailure(errorMessage(error)), isFailure: true })

  /** Once the end of a job is known, the same form is a new one. */
  function end(made?: JobMedium): void {
    if (made) medium.value = made
    if (!running.value) return
    running.value = undefined
    changeForm({})
  }

  function hear(event: PlanABridgeEvent): void {
    const jobId = event.type === 'outbox' ? event.entry.jobId : event.type !== 'diagnostic' && event.jobId
    if (jobId !== false && jobId !== shownJobId) return
    const told = noteOf(event)
    if (told) note(told)
    // A refused cancel is followed by the job's own end.
    if (event.type !== 'external-job' || event.state === 'cancel_rejected') return
    if (endsJob(event)) end(mediumOf(event.result))
    else running.value = undefined
  }

  /** The course of another job is none of its own. */
  function showJob(jobId: string): void {
    shownJobId = jobId
    medium.value = undefined
    notes.value = []
  }

  function chooseTool(toolId: string): void {
    if (toolId !== tool.value?.id) showJob('')
    keep({ toolId })
  }

  async function run(): Promise<void> {
    const nodeId = form.value?.nodeId
    await lookedAtEarlierJob
    // It was done meanwhile, and another run would order it anew.
    if (nodeId !== form.value?.nodeId) return
    if (!tool.value || !form.value || running.value || uploading.value || obstacle.value) return
    const { id, mode } = tool.value
    const inputPayload = payloadOf(tool.value, form.value)
    const node = { projectId, nodeId: form.value.nodeId, executionMode: mode }
    let jobId = ''
    running.value = { jobId, since: Date.now() }
    showJob(jobId)
    // The name of its node must outlive the page.
    keep({ toolId: id })
    try {
      const { operationId, ...claim } = await platformApi.claimExternalJob!({ ...node, toolKind: id })
      jobId = claim.jobId
      shownJobId = jobId
      running.value = { jobId, since: Date.now() }
      const outcome = await desktop.executeExternalJob({
        ...{ ...node, chapterId, toolId: id, operationId, inputPayload },
        job: { ...claim, executionMode: mode, toolKind: id },
      })
      if (running.value?.jobId === jobId) end(mediumOf(outcome))
    } catch (error) {
      // Of an end that was told, all has been said. One that was not may be that of the studio, after which it goes on.
      if (running.value?.jobId !== jobId || running.value.isCancelling) return
      noteFailure('任务没有完成', error)
      running.value = undefined
    }
  }

  async function cancel(): Promise<void> {
    if (!running.value?.jobId) return
    running.value = { ...running.value, isCancelling: true }
    try {
      const { cancelled, state } = asRecord(await desktop.cancelExternalJob(running.value.jobId))
      if (cancelled !== false) return end()
      note({ text: state ? '结果正在交给云端，已不能取消' : '这台电脑没有在运行这个任务' })
      if (running.value) running.value = { ...running.value, isCancelling: false }
    } catch (error) {
      noteFailure('本机已停止，云端没有收到取消', error)
      end()
    }
  }

  async function addFiles(files: readonly File[]): Promise<void> {
    for (const file of files) {
      uploading.value = file.name
      try {
        if (file.size > MAX_PLAN_A_INPUT_FILE_BYTES) throw new Error('文件不能超过 500 MB')
        const uploaded = await platformApi.uploadJobMedium!(projectId, file)
        changeForm({ files: [...(form.value?.files ?? []), { ...uploaded, name: file.name }] })
      } catch (error) {
        noteFailure(`“${file.name}”没有上传成功`, error)
      }
    }
    uploading.value = ''
  }

  let timer: ReturnType<typeof setTimeout> | undefined

  /** A job goes on while its page is closed, and one that was cut short waits for its next run. */
  async function followEarlierJob(): Promise<void> {
    const { nodeId = '' } = form.value ?? {}
    const job = await platformApi.readExternalJob!(projectId, nodeId).catch(() => null)
    if (!job || nodeId !== form.value?.nodeId || (running.value && running.value.jobId !== job.jobId)) return
    shownJobId = job.jobId
    running.value ??= { jobId: shownJobId, since: Date.now() }
    if (job.state !== 'open') return end(job.medium)
    const left = Date.parse(job.leaseUntil) - Date.now()
    if (left > 0) {
      timer = setTimeout(followEarlierJob, left + LEASE_GRACE_MS)
      return
    }
    running.value = undefined
    note({ text: '上次的任务没有做完，再次运行会接着做' })
  }

  const stopHearing = desktop.onExternalJobEvent(hear)
  onScopeDispose(() => {
    stopHearing()
    clearTimeout(timer)
  })
  const lookedAtEarlierJob = followEarlierJob()

  return {
    ...{ tools, tool, form, obstacle, running, medium, notes, uploading },
    chooseTool,
    chooseMode: (mode: PlanAExecutionMode) => chooseTool(tools.find((one) => one.mode === mode)?.id ?? ''),
    setValue: (name: string, value: FieldValue) => changeForm({ values: { ...form.value?.values, [name]: value } }),
    removeFile: (at: number) => changeForm({ files: form.value?.files.toSpliced(at, 1) }),
    ...{ addFiles, run, cancel },
  }
}
