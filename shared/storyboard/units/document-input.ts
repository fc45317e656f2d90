import type { ChapterParallelDocument } from '@shared/chapters/types'
import type { ScriptSplitProductionDocumentInput } from './types'

export const productionInput = (document: ChapterParallelDocument): ScriptSplitProductionDocumentInput => ({
  documentId: document.id,
  title: document.title,
  contentText: document.content,
  sourceHash: document.sourceChapterContentHash,
  skillId: document.skillId,
  skillName: document.skillName,
  skillVersion: document.skillVersion,
})
