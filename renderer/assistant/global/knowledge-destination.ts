import type { AppStore } from '@renderer/store'
import type { AssistantToolCall } from '@shared/assistant/types'
import { asRecord, trimmedText } from '@shared/values'

/** The title under which a call saves its document. */
export function savedDocumentTitle({ args, result = '' }: AssistantToolCall): string {
  return trimmedText(asRecord(args).title) || trimmedText(/知识文档：(.*?)（/.exec(result)?.[1]) || '新保存的知识文档'
}

export function openKnowledgeSaveDestination(store: AppStore, call: AssistantToolCall): void {
  const title = savedDocumentTitle(call)
  const document = store.projectKnowledgeDocuments.find((candidate) => candidate.title === title)
  store.setPanel('project-knowledge')
  if (document) store.setAssistantFocusTarget('project-knowledge', document.id)
}
