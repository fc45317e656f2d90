import type { KnowledgeSourceType } from './types'

/** What of a reading guides a style, and what lends plot beats: the best first. */
export const STYLE_TYPES: KnowledgeSourceType[] = ['reference-style-profile', 'reference-contract', 'reference-summary']
export const BEAT_TYPES: KnowledgeSourceType[] = [
  'reference-emotion-module',
  'reference-rhythm-index',
  'reference-beat-unit',
  'reference-character-system',
  'reference-setting-system',
  'reference-contract',
  'reference-chunk',
  'reference-summary',
]

/** What the parts of a reading are called, on pages and in requests. */
export const READING_LABELS = {
  'reference-style-profile': '文风/格式画像',
  'reference-rhythm-index': '节奏索引',
  'reference-emotion-module': '情绪模块',
  'reference-character-system': '角色/阻力系统',
  'reference-setting-system': '设定系统',
  'reference-beat-unit': '桥段/分集单元',
}

const SOURCE_TYPE_LABELS: Readonly<Record<string, string>> = {
  'canon-fact': '项目 canon',
  'chapter-summary': '章节摘要',
  'workflow-document': '流程文档',
  'reference-summary': '拆书总纲',
  'reference-contract': '完整拆解契约',
  ...READING_LABELS,
}

export function resolveKnowledgeSourceTypeLabel(sourceType: string): string {
  return SOURCE_TYPE_LABELS[sourceType] ?? '拆书分块/原文'
}

const WORK_KINDS: Readonly<Record<string, string>> = {
  'novel-long': '长篇小说',
  'novel-short': '短篇小说',
  'short-drama': '微短剧',
  screenplay: '普通剧本',
}
export const formatWorkKind = (workKind: string) => WORK_KINDS[workKind] ?? '未识别'

let dateTime: Intl.DateTimeFormat | undefined

/** Local time, as in 2026/01/05 09:07. */
export function formatKnowledgeDateTime(value?: string | null): string {
  const time = new Date(value ?? '')
  if (Number.isNaN(time.getTime())) return value?.trim() || '未知时间'
  // Making a format costs far more than using it, and a library shows thousands of times.
  dateTime ??= new Intl.DateTimeFormat('zh-CN', {
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  })
  return dateTime.format(time)
}
