import type { AiRunKnowledge } from './types'

const MAX_NAMED_SOURCES = 10

/** The knowledge that went into a prompt, on one line; empty when there was none. */
export function formatUsedKnowledge(entries: readonly Pick<AiRunKnowledge, 'title' | 'sourceLabel'>[]): string {
  return entries
    .slice(0, MAX_NAMED_SOURCES)
    .map(({ title, sourceLabel: from }) => (title.trim() || '未命名知识') + (from.trim() && `（${from.trim()}）`))
    .join('、')
}

export const KNOWLEDGE_NOTICE = '本次使用知识来源：'

/** The program's own rules for writing, and the blocks of its orders, are no sources to an author. */
export const sourcesIn = (used: readonly AiRunKnowledge[]) =>
  used.filter(({ documentId }) => !/^(?:skill(?:-reference)?|prompt-context):/.test(documentId))

export function formatKnowledgeNotice(used: readonly AiRunKnowledge[]): string {
  const sources = sourcesIn(used).map((entry) => ({ ...entry, title: `《${entry.title.trim() || '未命名知识'}》` }))
  return sources.length > 0 ? KNOWLEDGE_NOTICE + formatUsedKnowledge(sources) : ''
}
