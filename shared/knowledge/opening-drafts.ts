import { nowIso, uniqueId } from '@shared/values'
import type { KnowledgeDocument } from './types'

const OPENING_TASK = 'story-opening-stage'

/** Notes of what the project has not taken word for word. */
export function buildOpeningDrafts(
  projectId: string,
  stages: readonly { title: string; draftMarkdown: string }[],
): KnowledgeDocument[] {
  const now = nowIso()
  return stages
    .filter(({ draftMarkdown }) => draftMarkdown)
    .map(({ title, draftMarkdown }) => ({
      id: uniqueId('knowledge'),
      projectId,
      title: `开书草案：${title}`,
      sourceType: 'workflow-document',
      sourceLabel: '协同开书',
      content: draftMarkdown,
      summary: '',
      keywords: [],
      metadata: { agentTask: OPENING_TASK },
      createdAt: now,
      updatedAt: now,
    }))
}

/** Much of it may have been dropped since: it can be looked up, and no request tells it by itself. */
export const isOpeningDraft = ({ metadata }: KnowledgeDocument): boolean => metadata.agentTask === OPENING_TASK
