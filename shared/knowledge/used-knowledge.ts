import type { AiRunKnowledge } from './types'

const MAX_NAMED_SOURCES = 10

/** The knowledge that went into a prompt, on one line; empty when there was none. */
export function formatUsedKnowledge(entries: readonly Pick<AiRunKnowledge, 'title' | 'sourceLabel'>[]): string {
  return entries
    .slice(0, MAX_NAMED_SOURCES)
    .map(
      ({ title, sourceLabel }) => (title.trim() || '未命名知识') + (sourceLabel.trim() && `（${sourceLabel.trim()}）`),
    )
    .join('、')
}

export const KNOWLEDGE_NOTICE = '本次使用知识来源：'

export function formatKnowledgeNotice(used: readonly AiRunKnowledge[]): string {
  const sources = used.map((entry) => ({ ...entry, title: `《${entry.title.trim() || '未命名知识'}》` }))
  return used.length > 0 ? KNOWLEDGE_NOTICE + formatUsedKnowledge(sources) : ''
}
