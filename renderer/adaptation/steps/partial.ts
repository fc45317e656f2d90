// Results that are of use although something of them is missing.
import type { UnknownRecord } from '@shared/values'

export const isPartialAiResult = (result: UnknownRecord): boolean => result.__partial === true

export const partialNotice = (label: string): string =>
  `${label}只返回了部分结果，已保留可用内容；请核对后继续，或重新分析。`
