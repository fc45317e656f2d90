import { isAdaptationRunDocument } from '@shared/adaptation/run-document'
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import type { DeconstructedWork } from '@shared/reference-library/cloud-types'
import { trimmedText } from '@shared/values'

const keyOf = ({ metadata }: KnowledgeDocument) => trimmedText(metadata.documentKey)

/** Works keep their ids in the library: a book of somebody who went on with a work bears the id of the author's own. */
export function isBookOf(work: ReferenceWork | undefined, { referenceWork }: DeconstructedWork): boolean {
  return !work || trimmedText(work.metadata.remoteBookId) === trimmedText(referenceWork.metadata.remoteBookId)
}

/**
 * The documents of a package as the library takes them in. They are other people's, and may replace documents of
 * the same book only: one that bears the id or key of any other document here is told apart from it. What was made
 * here since the package went up stays, and is answered by its number. `withdrawn` came with an earlier package, and
 * the uploader has taken it out since.
 */
export function downloadedDocuments(
  received: DeconstructedWork,
  held: readonly KnowledgeDocument[],
  heldWork: ReferenceWork | undefined,
): { documents: KnowledgeDocument[]; newerHere: number; withdrawn: KnowledgeDocument[] } {
  const { referenceWork, knowledgeDocuments } = received
  const workId = referenceWork.id
  const bookId = trimmedText(referenceWork.metadata.remoteBookId)
  const isSameBook = isBookOf(heldWork, received)
  const isOwn = ({ metadata }: KnowledgeDocument) =>
    (isSameBook && metadata.referenceWorkId === workId) || (!!bookId && metadata.remoteBookId === bookId)
  const others = held.filter((document) => !isOwn(document))
  const ids = new Map(others.map((document) => [document.id, document]))
  const keys = new Set(others.map(keyOf).filter(Boolean))
  const own = held.filter(isOwn)
  const isNewerHere = (document: KnowledgeDocument) =>
    own.some(
      (one) =>
        (one.id === document.id || (!!keyOf(one) && keyOf(one) === keyOf(document))) &&
        Date.parse(one.updatedAt) > Date.parse(document.updatedAt),
    )
  const prefix = isSameBook ? workId : bookId
  const documents = knowledgeDocuments
    .filter((document) => !isAdaptationRunDocument(document) && ids.get(document.id)?.content !== document.content)
    .map((document) => {
      const key = keyOf(document)
      if (!ids.has(document.id) && !keys.has(key)) return document
      const metadata = { ...document.metadata, documentKey: `${prefix}::${key || document.id}` }
      return { ...document, id: `${prefix}-${document.id}`, metadata }
    })
  const taken = documents.filter((document) => !isNewerHere(document))
  const offered = new Set(documents.flatMap((document) => [document.id, keyOf(document)]))
  const withdrawn = own.filter(
    (one) =>
      bookId &&
      one.metadata.remoteBookId === bookId &&
      one.metadata.downloadedAt &&
      !offered.has(one.id) &&
      !offered.has(keyOf(one)),
  )
  return { documents: taken, newerHere: documents.length - taken.length, withdrawn }
}
