import { cachedFor, finiteNumber, trimmedText } from '@shared/values'
import type { KnowledgeDocument, ReferenceWork } from './types'

const FINGERPRINT_FIELD = /author_fingerprint|style_fingerprint/i

export function isReferenceDocument(document: KnowledgeDocument): boolean {
  return document.sourceType.startsWith('reference-')
}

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

/**
 * A document that names a work of the `library` belongs to that work alone. Only the others are matched by title
 * or file name, which two books may share.
 */
export function referenceDocumentMatchesWork(
  document: KnowledgeDocument,
  work: Pick<ReferenceWork, 'id' | 'title' | 'fileName'>,
  library: readonly Pick<ReferenceWork, 'id'>[],
): boolean {
  const { metadata } = document
  const ownerId = trimmedText(metadata.referenceWorkId)
  if (ownerId && ownerId === work.id.trim()) return true
  if (ownerId && library.some(({ id }) => id === ownerId)) return false

  const fileName = work.fileName.trim()
  if (fileName && fileName === trimmedText(metadata.referenceFileName ?? metadata.fileName)) return true
  const title = work.title.trim()
  if (!title) return false
  return (
    title === trimmedText(metadata.sourceTitle) ||
    document.title.includes(title) ||
    document.sourceLabel.includes(title)
  )
}

/** Marks the works that have style fingerprints. Answers the same list when every mark is already there. */
export function backfillReferenceWorkFingerprintMetadata(
  works: ReferenceWork[],
  documents: readonly KnowledgeDocument[],
): ReferenceWork[] {
  if (works.length === 0) return works
  const fingerprints = documents.filter(isStyleFingerprintKnowledgeDocument)
  const marked = works.map((work) => {
    const count = fingerprints.filter((document) => referenceDocumentMatchesWork(document, work, works)).length
    const known = finiteNumber(work.metadata.fingerprintCount) ?? 0
    if (count === 0 || (work.metadata.hasFingerprint === true && known >= count)) return work
    return { ...work, metadata: { ...work.metadata, hasFingerprint: true, fingerprintCount: Math.max(known, count) } }
  })
  return marked.some((work, index) => work !== works[index]) ? marked : works
}
