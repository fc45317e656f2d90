import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import type { CoverWorkbenchHistoryItem } from '@shared/projects/types'
import { defineCodec, defineOpenCodec, list, object, optionalObject, text, times } from './codec'

export const knowledgeDocumentCodec = defineCodec<KnowledgeDocument>({
  id: text,
  projectId: text,
  title: text,
  sourceType: text,
  sourceLabel: text,
  content: text,
  summary: text,
  keywords: list,
  metadata: object,
  ...times,
})

export const referenceWorkCodec = defineOpenCodec<ReferenceWork>({
  id: text,
  title: text,
  source: text,
  notes: text,
  fileName: text,
  metadata: object,
  analysis: optionalObject,
})

export const coverHistoryCodec = defineCodec<CoverWorkbenchHistoryItem>({
  id: text,
  createdAt: text,
  cover: text,
  promptTitle: text,
  prompt: text,
  summary: text,
  keywords: list,
  genre: text,
  targetPlatform: text,
  authorName: text,
  extraNotes: text,
})
