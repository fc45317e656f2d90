import type { WorkflowDocumentKey } from '@shared/outline/types'
import { asRecord, recordList } from '@shared/values'
import { readLines } from './reply-values'

/** The workflow documents as they travel between a model's reply and the project: one Markdown text per key. */
export type WorkflowDocumentTexts = Record<WorkflowDocumentKey, string>

/** Always all eight keys; an absent text is empty. */
export function normalizeWorkflowDocumentTexts(value?: unknown): WorkflowDocumentTexts {
  // A project holds them as a list, and a model that has seen one may answer so.
  const listed = recordList(value).map(({ key, title, content }) => [key ?? title, content])
  const texts = listed.length > 0 ? Object.fromEntries(listed) : asRecord(value)
  const textOf = (key: WorkflowDocumentKey) => readLines(texts[key])
  return {
    task_plan: textOf('task_plan'),
    findings: textOf('findings'),
    progress: textOf('progress'),
    current_status: textOf('current_status'),
    novel_setting: textOf('novel_setting'),
    character_relationships: textOf('character_relationships'),
    pending_hooks: textOf('pending_hooks'),
    resource_ledger: textOf('resource_ledger'),
  }
}
