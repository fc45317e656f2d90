import { cachedFor, finiteNumber, trimmedText } from '@shared/values'
import type { KnowledgeDocument, ReferenceWork } from './types'

/** Begins the id under which the library lists documents that name no work. What is made from them bears it, too. */
export const MISSING_WORK = 'reference-asset-'
const FINGERPRINT_FIELD = /author_fingerprint|style_fingerprint/i

export function isReferenceDocument(document: KnowledgeDocument): boolean {
  return document.sourceType.startsWith('reference-')
}

/** Empty when the document names no work. */
export function ownerIdOf({ metadata }: KnowledgeDocument): string {
  const id = trimmedText(metadata.referenceWorkId)
  return id.startsWith(MISSING_WORK) ? '' : id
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
 * The work's id decides, also where it is none of this library: a teammate's book may have the same title. Earlier versions
 * have stored documents without one. Those belong to the works of their file, and by title only where no file is known.
 */
export function referenceDocumentMatchesWork(
  document: KnowledgeDocument,
  work: Pick<ReferenceWork, 'id' | 'title' | 'fileName'>,
): boolean {
  const { metadata } = document
  const ownerId = ownerIdOf(document)
  if (ownerId) return ownerId === work.id.trim()

  const [fileName, ownFileName] = [work.fileName.trim(), trimmedText(metadata.referenceFileName ?? metadata.fileName)]
  if (fileName && ownFileName) return fileName === ownFileName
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
    const count = fingerprints.filter((document) => referenceDocumentMatchesWork(document, work)).length
    const known = finiteNumber(work.metadata.fingerprintCount) ?? 0
    if (count === 0 || (work.metadata.hasFingerprint === true && known >= count)) return work
    return { ...work, metadata: { ...work.metadata, hasFingerprint: true, fingerprintCount: Math.max(known, count) } }
  })
  return marked.some((work, index) => work !== works[index]) ? marked : works
}
