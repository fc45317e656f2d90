import { asText, type UnknownRecord } from '@shared/values'

export const TASK_KINDS = ['image', 'video'] as const

export interface DesktopTaskKey {
  id: string
  kind: (typeof TASK_KINDS)[number]
}

export interface DesktopTaskHint extends DesktopTaskKey {
  projectId?: string
}

/** The cloud's record of a task, as given: `id`, `kind`, `status` and the task's own fields. */
export type DesktopTaskSnapshot = UnknownRecord

const STATUS_WORDS = {
  running: ['queued', 'pending', 'processing', 'accepted', 'running'],
  finished: ['completed', 'complete', 'succeeded', 'success'],
  failed: ['failed', 'dismissed', 'error', 'cancelled', 'canceled'],
}

export function isTaskStatus(status: unknown, phase: keyof typeof STATUS_WORDS): boolean {
  return STATUS_WORDS[phase].includes(asText(status).toLowerCase())
}

/** The pause after the given number of failures in a row: 3 s, doubled up to 30 s. */
export function backOffMs(failures: number): number {
  return Math.min(30_000, 3000 * 2 ** (failures - 1))
}
