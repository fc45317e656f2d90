// Whose word a stored text is. Only the author binds a request: with his texts, his cards, outline, world and opening as
// they are now, also where an AI wrote them and he let them stand. All else is told as what it is, or not at all.
import { CONVERSATION_TASKS } from '@shared/ai/task-kinds'
import { isOneOf } from '@shared/values'
import { isMadeByAgent } from './agent-documents'
import { isAuditReport } from './audit-report'
import { isReferenceDocument, ownerIdOf } from './reference-documents'
import type { KnowledgeDocument } from './types'

/**
 * An audit's report, or what an assistant has filed: unasked or on the author's word, which nothing tells apart. What is saved
 * out of a book's own conversation belongs to the book, whatever type it bears.
 */
export const isNote = (document: KnowledgeDocument): boolean =>
  isAuditReport(document) ||
  isOneOf(document.metadata.agentTask, CONVERSATION_TASKS) ||
  (isMadeByAgent(document) && !isReferenceDocument(document))

/** Stands above what an opening has laid down: authors change their plot and their people, and it tells the former ones. */
export const rankOfPlan = (changes: readonly string[] = []): string =>
  `说法不一致时，以各章（集）的大纲和已经写成的正文为准，其次是作者后来的改动，再次是人物、关系、组织和设定的资料。${changes.length > 0 ? `作者后来的改动：${changes.join('；')}。` : ''}`

/** Stands above notes. */
export const NOTES_HINT =
  '以下是 AI 助手保存的笔记、分析和建议，不是已经定下的设定，也不代表故事里发生过：可以参考，不必照办；与正文、大纲、设定或作者的要求不一致时，以后者为准。'

/** Stands above what was so at some time, as in 第12章 or 2026-03-01. */
export const stateHint = (when: string): string =>
  `以下是${when}时的情况。此后写成的章节已经把故事往前推进，两者不一致时以章节为准。`

/** Stands above an earlier conversation. */
export const TALK_HINT = '助理说过的改动、提案和建议不等于作者已经采纳，以现在的正文和资料为准。'

/** Where a document comes from, as a request says it. `originalId` is the work that the project retells. */
export function toldSourceOf(document: KnowledgeDocument, originalId?: string): string {
  if (isNote(document)) return 'AI 笔记，不是已定的设定'
  if (!isReferenceDocument(document)) return document.sourceLabel
  return originalId && ownerIdOf(document) === originalId ? '本书改编的原作' : '参考作品，不是本书的内容'
}
