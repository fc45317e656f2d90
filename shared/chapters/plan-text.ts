// Until somebody writes a chapter, its plan is its text. Whoever publishes, keeps or compares what a chapter says asks here.
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { asRecord, asText } from '@shared/values'
import { isPlaceholderSummary } from './outline-summary'

export const isWritten = (chapter: unknown): boolean => getChapterCharacterCount(asRecord(chapter).content) > 0

export function textOrPlan(chapter: unknown): string {
  const { content, summary } = asRecord(chapter)
  if (isWritten(chapter)) return asText(content)
  return isPlaceholderSummary(summary) ? '' : asText(summary)
}
