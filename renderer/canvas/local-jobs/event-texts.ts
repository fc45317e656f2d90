/*
 * Turns the events of the desktop bridge into short notes for the author and tells which of them
 * close a job for good. noteOf chooses by the type of the event, then by its state, and sends
 * failure details through explainFailure. useLocalJobs shows the note first and then asks endsJob
 * whether the next run gets a new job.
 */
import {
  OUTPUT_WAITS,
  type PlanABridgeEvent,
  type PlanADiagnostic,
  type PlanAOutboxState,
} from '@shared/external-jobs/types'
import { explainFailure } from './failure-texts'

/** What the author reads of a job's way. */
export interface JobNote {
  text: string
  detail?: string
  isFailure?: boolean
}

const QUARANTINED: JobNote = { text: '上传记录已损坏，原文件已另存，从空的记录重新开始', isFailure: true }
const SKIPPED: JobNote = { text: '上传记录里有几条已损坏，已跳过', isFailure: true }

/**
 * A full Record, so a new outbox state does not compile until it has a text. ENDINGS is Partial
 * and lets one through.
 */
export const OUTBOX_STATES: Readonly<Record<PlanAOutboxState, string>> = {
  pending_upload: '等待上传',
  uploaded_pending_commit: '已上传，等待云端确认',
  committed: '已交到云端',
  superseded_media_preserved: '任务已被别处接手，文件留在云端',
  failed_permanent: '云端不接受',
}

type JobEvent = Extract<PlanABridgeEvent, { type: 'external-job' }>

function failure({ phase, sanitizedDetail }: PlanADiagnostic): JobNote {
  // In these phases the work itself is done and only its delivery failed, so the note speaks of a
  // retry. Another phase, such as local_exec, gives 任务失败.
  const hasOutput = phase === 'upload' || phase === 'commit' || phase === 'outbox_persist'
  return {
    text: hasOutput ? '结果没有交到云端，稍后会自动重试' : '任务失败',
    detail: explainFailure(sanitizedDetail),
    isFailure: true,
  }
}

const ENDINGS: Partial<Record<JobEvent['state'], string>> = {
  committed: '结果已交到云端',
  cancelled: '已取消',
  cancel_rejected: '本机已停止，云端没有接受取消',
  lease_expired: '与云端失去联系太久，任务已停止；再次运行会接着做',
  lease_superseded: '任务已被别处接手，本机已停止',
  superseded_media_preserved: '任务已被别处接手，文件留在云端',
}

/** Nothing for what other events say as well. */
export function noteOf(event: PlanABridgeEvent): JobNote | undefined {
  if (event.type === 'diagnostic')
    return event.diagnostic.terminalState === 'journal_quarantined' ? QUARANTINED : SKIPPED
  if (event.type === 'heartbeat') return { text: '正在运行，已与云端确认' }
  if (event.type === 'outbox') {
    const { state } = event.entry
    if (state === 'pending_upload') return { text: '结果已生成，正在上传' }
    return state === 'uploaded_pending_commit' ? { text: '已上传，正在等云端确认' } : undefined
  }
  const text = ENDINGS[event.state]
  // Must come before the last line, where a state without an ending falls to failure() and could
  // promise a retry.
  if (event.state === 'failed_permanent')
    return { text: '云端不接受这个结果', detail: explainFailure(event.diagnostic.sanitizedDetail), isFailure: true }
  return text === undefined ? failure(event.diagnostic) : { text }
}

/** A job out of touch, or whose output was not fetched, goes on with its next run. */
export const endsJob = ({ state, diagnostic }: JobEvent): boolean =>
  state !== 'lease_expired' && !diagnostic.sanitizedDetail.startsWith(OUTPUT_WAITS)
