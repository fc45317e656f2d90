// What a run reports of the knowledge that went into it, and of the documents that it produced.

import type { DocumentCollector } from '@main/ports/knowledge'
import type { AiTaskContext, AiTaskPayload, RetrievedKnowledgeItem } from '@shared/ai/types'
import { CONSTRAINT_MARK } from '@shared/knowledge/constraints'
import type { KnowledgeDocumentDraft, KnowledgeSourceType } from '@shared/knowledge/types'
import { stripSkillFrontmatter } from '@shared/skills/frontmatter'
import type { PickedSkill } from '@shared/skills/types'
import { collapseWhitespace } from '@shared/text/plain-text'
import { asText, nowIso, recordList, scalarText, trimmedList, trimmedText, uniqueBy, uniqueId } from '@shared/values'
import { shortSnippet } from './snippet'

export const SKILL_PRIVATE_NOTICE = '本次生成使用了这份 Skill 内容，原文不在调用记录中展示。'

const MAX_LISTED_SKILLS = 4
const MAX_LISTED_CONSTRAINTS = 8

function skillEntries({ id, name, content, referenceContents }: PickedSkill): RetrievedKnowledgeItem[] {
  const shared = { sourceType: 'workflow-document', snippet: SKILL_PRIVATE_NOTICE } as const
  const body = {
    ...shared,
    documentId: `skill:${id}:body`,
    title: `${name} / SKILL.md`,
    sourceLabel: `skill · ${id}`,
    keywords: [id, 'skill-body'],
  }
  const files = trimmedList(referenceContents.map(({ file }) => file)).map((file) => ({
    ...shared,
    documentId: `skill-reference:${id}:${file}`,
    title: `${name} / ${file}`,
    sourceLabel: `skill-reference · ${id}`,
    keywords: [id, file, 'skill-reference'],
  }))
  return stripSkillFrontmatter(content).trim() ? [body, ...files] : files
}

/** Nothing for a blank text. */
function blockEntry(
  kind: string,
  title: string,
  sourceType: KnowledgeSourceType,
  text: unknown,
): RetrievedKnowledgeItem[] {
  const snippet = shortSnippet(collapseWhitespace(asText(text)))
  if (!title || !snippet) return []
  const keywords = [kind, 'prompt-context']
  return [
    {
      documentId: `prompt-context:${kind}`,
      title,
      sourceType,
      sourceLabel: `prompt-context · ${kind}`,
      snippet,
      keywords,
    },
  ]
}

function constraintEntries(constraints: unknown): RetrievedKnowledgeItem[] {
  return recordList(constraints)
    .slice(0, MAX_LISTED_CONSTRAINTS)
    .flatMap(({ id, title, content, summary }) =>
      blockEntry('project-constraint', trimmedText(title), 'canon-fact', trimmedText(content) || summary).map(
        (entry) => ({
          ...entry,
          documentId: `${entry.documentId}:${scalarText(id) || entry.title}`,
          keywords: ['project-constraint', entry.title],
        }),
      ),
    )
}

/** Adds the mounted skills, never with their text, and the blocks that stand in the task's context. */
export function mergeSkillReferenceKnowledge(
  usedKnowledge: RetrievedKnowledgeItem[],
  skills: PickedSkill[],
  context: AiTaskContext = {},
): RetrievedKnowledgeItem[] {
  const entries = [
    ...usedKnowledge,
    ...skills.slice(0, MAX_LISTED_SKILLS).flatMap(skillEntries),
    ...blockEntry('story-state', '项目状态块', 'canon-fact', context.storyStateBlock),
    ...blockEntry('semantic-segments', '相关正文语义片段', 'chapter-summary', context.semanticSegmentsBlock),
    ...constraintEntries(context.knowledgeDocuments),
    ...blockEntry('project-constraints', '项目硬约束', 'canon-fact', context.projectConstraints),
  ]
  return uniqueBy(entries, ({ documentId }) => documentId)
}

export function createDocumentCollector({ task, context }: AiTaskPayload): DocumentCollector {
  const origin = {
    sourceTitle: trimmedText(context.referenceTitle ?? context.sourceTitle),
    referenceFileName: trimmedText(context.referenceFileName ?? context.sourceFileName),
    referenceWorkId: trimmedText(context.referenceWorkId),
    projectId: trimmedText(context.projectId),
    // Keeps what was written from one chunk from being taken for the whole work.
    deconstructionPass: trimmedText(context.deconstructionPass),
    // Of a style that was described twice, what one run has said belongs together.
    agentRun: uniqueId('run'),
  }
  const { sourceTitle, referenceFileName, referenceWorkId, projectId } = origin
  const knownOrigin = Object.fromEntries(Object.entries(origin).filter(([, value]) => value))
  const documents: KnowledgeDocumentDraft[] = []

  function collectDocument(document: KnowledgeDocumentDraft): void {
    const source = referenceWorkId || sourceTitle || document.sourceLabel || 'unknown-source'
    const place = ['agent', projectId || 'global', source, task, document.title]
    // 章节摘要 of another chapter is another document.
    const defaultKey = place.concat(trimmedText(context.chapterId) || []).join('::')
    const documentKey = trimmedText(document.metadata?.documentKey) || defaultKey
    const label = document.sourceLabel || referenceFileName || sourceTitle
    const now = nowIso()
    documents.push({
      // Every page that hears of the run stores the document.
      id: uniqueId('knowledge'),
      createdAt: now,
      updatedAt: now,
      ...document,
      ...(projectId && { projectId }),
      // A stranger's book may be called so, and only the author lays down what all later texts must obey.
      sourceLabel: (label !== CONSTRAINT_MARK.sourceLabel && label) || 'agent',
      metadata: { ...document.metadata, documentKey, agentTask: task, ...knownOrigin },
    })
  }

  return { documents, collectDocument }
}
