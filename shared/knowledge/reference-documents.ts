import { cachedFor, trimmedText } from '@shared/values'
import type { KnowledgeDocument, ReferenceWork } from './types'

/** Begins the id under which the library lists documents that name no work. What is made from them bears it, too. */
export const MISSING_WORK = 'reference-asset-'
const FINGERPRINT_FIELD = /author_fingerprint|style_fingerprint/i

export const isFromVideo = (work: ReferenceWork | undefined, documents: readonly KnowledgeDocument[] = []): boolean =>
  [work, ...documents].some((each) => each?.metadata.videoAnalysisKnowledge === true)

export function isReferenceDocument(document: KnowledgeDocument): boolean {
  return document.sourceType.startsWith('reference-')
}

/** Empty when the document names no work. */
export function ownerIdOf({ metadata }: KnowledgeDocument): string {
  const id = trimmedText(metadata.referenceWorkId)
  return id.startsWith(MISSING_WORK) ? '' : id
}

/** Its id in the cloud, which is that of the copy it was first uploaded from. */
export const remoteDocumentIdOf = ({ id, metadata }: KnowledgeDocument): string =>
  trimmedText(metadata.remoteDocumentId) || id

/** A document of a reference work is the library's, under whichever project it happens to be filed. */
export function isLibraryDocument(document: KnowledgeDocument, works: readonly ReferenceWork[]): boolean {
  const { referenceWorkId, sourceTitle } = document.metadata
  return (
    isReferenceDocument(document) &&
    (trimmedText(referenceWorkId) !== '' || works.some(({ title }) => title === sourceTitle))
  )
}

export const isStyleFingerprintKnowledgeDocument = cachedFor(
  (document: KnowledgeDocument): boolean =>
    isReferenceDocument(document) &&
    (/style-fingerprint-extract/i.test(trimmedText(document.metadata.documentKey)) ||
      /风格指纹|author fingerprint/i.test(document.title) ||
      document.keywords.includes('风格指纹') ||
      FINGERPRINT_FIELD.test(document.summary) ||
      FINGERPRINT_FIELD.test(document.content)),
)

/** The host's test. It also reads documents of the cloud, where a keyword may merely contain the word. */
export function isFingerprintDocument(document: KnowledgeDocument): boolean {
  return (
    isStyleFingerprintKnowledgeDocument(document) ||
    (isReferenceDocument(document) && document.keywords.some((keyword) => keyword.includes('风格指纹')))
  )
}
