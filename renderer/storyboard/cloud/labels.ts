import type { StoryboardSource } from '@shared/storyboard-tasks/options'
import type { StoryboardTask } from '@shared/storyboard-tasks/types'

export const STATUS_LABELS: Record<StoryboardTask['status'], string> = {
  queued: '排队中',
  pending: '等待处理',
  running: '生成中',
  failed: '失败',
  canceled: '已取消',
  stale: '正文已变化',
  succeeded: '已完成',
}

export const SOURCE_LABELS: Record<StoryboardSource, string> = {
  'screenplay-adapted': '剧本 · 台词可改编',
  'screenplay-verbatim': '剧本 · 台词照原文',
  novel: '小说正文',
}

/** As it came, when it is no date. */
export function taskTime(createdAt: string): string {
  const time = new Date(createdAt)
  return Number.isNaN(time.getTime()) ? createdAt : time.toLocaleString('zh-CN', { hour12: false })
}
