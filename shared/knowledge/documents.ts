import {
  asRecord,
  choice,
  nowIso,
  recordList,
  scalarText,
  scalarTextList,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import { KNOWLEDGE_DOCUMENT_SOURCE_TYPES, type KnowledgeDocument } from './types'

export const MAX_KNOWLEDGE_KEYWORDS = 20

/** Whether documents of this type are a project's own memory rather than reference material. */
export function isProjectKnowledgeSource(sourceType: unknown): boolean {
  return sourceType === 'workflow-document' || sourceType === 'canon-fact' || sourceType === 'chapter-summary'
}

/** `now` is read once for a list: documents are stored newest first, so a tick of the clock would reorder them. */
function knownFields(document: UnknownRecord, now: string): KnowledgeDocument {
  const metadata = asRecord(document.metadata)
  const projectId = scalarText(document.projectId) || scalarText(metadata.projectId)
  const createdAt = trimmedText(document.createdAt) || now
  return {
    id: scalarText(document.id),
    projectId,
    title: trimmedText(document.title) || '未命名知识文档',
    sourceType: choice(document.sourceType, KNOWLEDGE_DOCUMENT_SOURCE_TYPES, 'reference-chunk'),
    sourceLabel: scalarText(document.sourceLabel),
    content: scalarText(document.content),
    summary: scalarText(document.summary),
    keywords: scalarTextList(document.keywords, MAX_KNOWLEDGE_KEYWORDS),
    metadata: projectId ? { ...metadata, projectId } : { ...metadata },
    createdAt,
    updatedAt: trimmedText(document.updatedAt) || createdAt,
  }
}

/** The documents as the host stores them: exactly the known fields, and only those with an id. */
export function normalizeStoredKnowledgeDocuments(value: unknown): KnowledgeDocument[] {
  const now = nowIso()
  return recordList(value)
    .map((document) => knownFields(document, now))
    .filter((document) => document.id)
}

/** The documents as pages hold them: unknown members pass, and drafts without an id stay. */
export function normalizeKnowledgeDocuments(value: unknown): KnowledgeDocument[] {
  const now = nowIso()
  return recordList(value).map((document) => ({ ...document, ...knownFields(document, now) }))
}
