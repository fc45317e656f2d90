import { isAdaptationRunDocument } from '@shared/adaptation/run-document'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import type { DeconstructedWork } from '@shared/reference-library/cloud-types'
import { trimmedText } from '@shared/values'

const keyOf = ({ metadata }: KnowledgeDocument) => trimmedText(metadata.documentKey)

/**
 * The documents of a package as the library takes them in. They are other people's, and may replace documents of
 * the same work only: one that bears the id or key of any other document here is told apart from it. What was made
 * here since the package went up stays, and is answered by its number.
 */
export function downloadedDocuments(
  { referenceWork, knowledgeDocuments }: DeconstructedWork,
  held: readonly KnowledgeDocument[],
): { documents: KnowledgeDocument[]; newerHere: number } {
  const workId = referenceWork.id
  const bookId = trimmedText(referenceWork.metadata.remoteBookId)
  const isOwn = ({ metadata }: KnowledgeDocument) =>
    metadata.referenceWorkId === workId || (!!bookId && metadata.remoteBookId === bookId)
  const others = held.filter((document) => !isOwn(document))
  const ids = new Set(others.map(({ id }) => id))
  const keys = new Set(others.map(keyOf).filter(Boolean))
  const own = held.filter(isOwn)
  const isNewerHere = (document: KnowledgeDocument) =>
    own.some(
      (one) =>
        (one.id === document.id || (!!keyOf(one) && keyOf(one) === keyOf(document))) &&
        Date.parse(one.updatedAt) > Date.parse(document.updatedAt),
    )
  const received = knowledgeDocuments
    .filter((document) => !isAdaptationRunDocument(document))
    .map((document) => {
      const key = keyOf(document)
      if (!ids.has(document.id) && !keys.has(key)) return document
      const metadata = { ...document.metadata, documentKey: `${workId}::${key || document.id}` }
      return { ...document, id: `${workId}-${document.id}`, metadata }
    })
  const documents = received.filter((document) => !isNewerHere(document))
  return { documents, newerHere: received.length - documents.length }
}
