import type { ModelPort } from '@main/ports/model'
import type { ReferenceSourceText } from '@main/transfer/reference-source'
import type { WorkspaceStore } from '@main/workspace/store'
import type { AiTaskSettings } from '@shared/ai/types'
import type { ReferenceImportRequest, ReferenceImportResult } from '@shared/reference-library/import-types'
import { uniqueId } from '@shared/values'
import { buildReferenceWorkFromImportedSource } from './imported-work'

export interface BookStorage {
  workspace: Pick<WorkspaceStore, 'referenceTexts'>
  model: Pick<ModelPort, 'normalizeSettings'>
  indexReferenceNovel(settings: AiTaskSettings, projectId: string, workId: string, text: string): Promise<void>
}

/** Keeps the text of a book that was read. Its record is stored by the page. */
export async function storeBook(
  { workspace, model, indexReferenceNovel }: BookStorage,
  source: ReferenceSourceText,
  request: ReferenceImportRequest,
): Promise<ReferenceImportResult> {
  const id = uniqueId('reference')
  await workspace.referenceTexts.write(id, source.text)
  const { projectId, settings = {} } = request
  // The search by meaning is an extra: nobody waits for it, and without it the import is complete.
  if (projectId) indexReferenceNovel(model.normalizeSettings(settings), projectId, id, source.text).catch(() => {})
  return {
    referenceWork: buildReferenceWorkFromImportedSource(id, request, source),
    suggestedWritingStylePrompt: '',
    knowledgeDocuments: [],
    failedDocuments: source.failedDocuments,
  }
}
