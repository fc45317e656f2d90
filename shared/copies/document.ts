import type { KnowledgeDocument } from '@shared/knowledge/types'
import { type EntityIdMap, remapWorkspaceEntityIds } from './remap'

/**
 * A project's own document for its copy. Its key is new too: whatever is saved under a key takes the place of all
 * documents that have it.
 */
export function copyDocument(document: KnowledgeDocument, idMap: EntityIdMap): KnowledgeDocument {
  const copy = remapWorkspaceEntityIds(document, idMap)
  const { documentKey } = copy.metadata
  const [from, to] = [document.projectId, copy.projectId]
  if (from === to || typeof documentKey !== 'string' || !documentKey.trim()) return copy
  const newKey = documentKey.includes(from) ? documentKey.replaceAll(from, to) : `${to}::${documentKey}`
  return { ...copy, metadata: { ...copy.metadata, documentKey: newKey } }
}
