// The dock's entries: the tracked tasks of all pages, and the newest long-text jobs seen as such tasks.
import { isFullyImported, isLongTextJobActive } from '@renderer/long-text-decomposition/jobs'
import { longTextStateText } from '@renderer/long-text-decomposition/labels'
import type { AiTaskRun, AiTaskStage } from '@renderer/store/ai-tasks'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { clamp } from '@shared/values'

const MAX_JOB_ENTRIES = 6
const SCRIPT_SPLIT_KEY = /^short-drama-script-split(-batch)?:/

export interface DockEntry extends AiTaskRun {
  job?: LongTextJobSummary
}

/** Drafts and the chapter assistant show their progress where they write. */
export function belongsInDock({ kind, key }: AiTaskRun): boolean {
  return kind === 'chapter-draft' ? SCRIPT_SPLIT_KEY.test(key) : kind !== 'chapter-assistant'
}

function stageOf(job: LongTextJobSummary): AiTaskStage {
  if (isLongTextJobActive(job)) return 'running'
  if (job.status === 'blocked' || job.status === 'failed') return 'error'
  return job.status === 'cancelled' ? 'canceled' : 'done'
}

function entryOf(job: LongTextJobSummary): DockEntry {
  const { saved, total, active } = job.counts
  return {
    job,
    key: `long-text:${job.id}`,
    kind: 'reference',
    label: job.title,
    description: `${longTextStateText(job)} · 已保存 ${saved}/${total} · ${active} 项执行中`,
    progress: { completed: saved, total },
    startedAt: Date.parse(job.createdAt),
    finishedAt: isLongTextJobActive(job) ? undefined : Date.parse(job.updatedAt),
    stage: stageOf(job),
    error: job.error,
    projectId: job.projectId,
  }
}

export function dockEntries(jobs: readonly LongTextJobSummary[], runs: readonly AiTaskRun[]): DockEntry[] {
  const newest = jobs
    .filter((job) => !isFullyImported(job))
    .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
    .slice(0, MAX_JOB_ENTRIES)
    // Each saved unit makes a job the newest, and a row must not move away under the pointer.
    .sort((a, b) => b.createdAt.localeCompare(a.createdAt) || b.id.localeCompare(a.id))
  return [...newest.map(entryOf), ...runs.filter(belongsInDock)]
}

export function dockElapsedText({ stage, startedAt, finishedAt }: AiTaskRun, now: number): string {
  const elapsed = (stage === 'running' ? now : (finishedAt ?? now)) - startedAt
  if (elapsed < 1000) return '刚刚启动'
  const seconds = Math.round(elapsed / 1000)
  if (seconds < 60) return `已用时 ${seconds}s`
  return `已用时 ${Math.floor(seconds / 60)}m${seconds % 60 ? `${seconds % 60}s` : ''}`
}

export function progressPercent({ progress }: AiTaskRun): number {
  return progress?.total ? clamp(Math.round((progress.completed / progress.total) * 100), 0, 100) : 100
}
