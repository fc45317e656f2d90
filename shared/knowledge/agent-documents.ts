// A model may name the key of a document that it saves, and a document replaces those of its key.
import { trimmedText } from '@shared/values'
import { isStyleFingerprintKnowledgeDocument } from './reference-documents'
import type { KnowledgeDocument } from './types'

const AGENT_KEY = 'agent::'

type Filed = Pick<KnowledgeDocument, 'title' | 'metadata'> & { projectId?: string }

const sourceOf = ({ metadata }: Filed) =>
  trimmedText(metadata.referenceWorkId) || trimmedText(metadata.sourceTitle) || 'unknown-source'

export const isMadeByAgent = (document: KnowledgeDocument) =>
  trimmedText(document.metadata.agentTask) !== '' ||
  trimmedText(document.metadata.documentKey).startsWith(AGENT_KEY) ||
  isStyleFingerprintKnowledgeDocument(document)

/** With a key of its own where the chosen one belongs to another project or source, or to what no run has written. */
export function withRightfulKey<Document extends Filed>(document: Document, stored: readonly KnowledgeDocument[]) {
  const { metadata, projectId = '', title } = document
  const holders = stored.filter((entry) => trimmedText(entry.metadata.documentKey) === metadata.documentKey)
  const isRightful = holders.every(
    (holder) => holder.projectId === projectId && sourceOf(holder) === sourceOf(document) && isMadeByAgent(holder),
  )
  if (isRightful) return document
  const documentKey = AGENT_KEY + [projectId || 'global', sourceOf(document), title].join('::')
  return { ...document, metadata: { ...metadata, documentKey } }
}
