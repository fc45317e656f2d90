import { isAdaptationRunDocument } from '@shared/adaptation/run-document'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import type { DeconstructedWork } from '@shared/reference-library/cloud-types'
import { trimmedText } from '@shared/values'

const keyOf = ({ metadata }: KnowledgeDocument) => trimmedText(metadata.documentKey)

/**
 * The documents of a package as the library takes them in. They are other people's, and may replace documents of
 * the same work only: one that bears the id or key of any other document here is told apart from it.
 */
export function downloadedDocuments(
  { referenceWork, knowledgeDocuments }: DeconstructedWork,
  held: readonly KnowledgeDocument[],
): KnowledgeDocument[] {
  const workId = referenceWork.id
  const bookId = trimmedText(referenceWork.metadata.remoteBookId)
  const others = held.filter(
    ({ metadata }) => metadata.referenceWorkId !== workId && (!bookId || metadata.remoteBookId !== bookId),
  )
  const ids = new Set(others.map(({ id }) => id))
  const keys = new Set(others.map(keyOf).filter(Boolean))
  return knowledgeDocuments
    .filter((document) => !isAdaptationRunDocument(document))
    .map((document) => {
      const key = keyOf(document)
      if (!ids.has(document.id) && !keys.has(key)) return document
      const metadata = { ...document.metadata, documentKey: `${workId}::${key || document.id}` }
      return { ...document, id: `${workId}-${document.id}`, metadata }
    })
}
