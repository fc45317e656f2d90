/*
 * Gives the Chinese labels for a co-reading task's mode and status, and joins them with its
 * creation time.
 */
import type { CoReadingTask } from '@shared/co-reading/types'

/**
 * The Record type makes a mode without a label a compile error.
 */
export const CO_READING_MODES: Record<CoReadingTask['mode'], string> = {
  full: '全文提取',
  incremental: '增量提取',
  'gap-fill': '定向补漏',
}

const STATUS_LABELS: Record<CoReadingTask['status'], string> = {
  queued: '已排队',
  pending: '等待处理',
  running: '共读中',
  failed: '失败',
  canceled: '已取消',
  review: '待审核',
  approved: '已完成',
  stale: '已过期',
}

export const statusLabel = ({ status }: CoReadingTask) => STATUS_LABELS[status]

export function taskLabel(task: CoReadingTask): string {
  const time = new Date(task.createdAt).toLocaleString('zh-CN', { hour12: false })
  return [time, CO_READING_MODES[task.mode], statusLabel(task)].join(' · ')
}
