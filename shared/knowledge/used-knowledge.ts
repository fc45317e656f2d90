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
