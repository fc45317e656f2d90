// Which works of the library a reference document belongs to. Whoever reads, lends or hands on documents of a work asks here.
import { isLocalCopyId } from '@shared/cloud-sync/entities'
import { cachedFor, finiteNumber, groupBy, trimmedText } from '@shared/values'
import { comparableText } from './center'
import { isReferenceDocument, isStyleFingerprintKnowledgeDocument, ownerIdOf } from './reference-documents'
import type { KnowledgeDocument, ReferenceWork } from './types'

type Described = Pick<ReferenceWork | KnowledgeDocument, 'metadata'>

const cloudBookOf = ({ metadata }: Described) => trimmedText(metadata.remoteBookId)
const textHashOf = ({ metadata }: Described) => trimmedText(metadata.originalAttachmentHash)
const fileKeyOf = (work: ReferenceWork) => comparableText(work.fileName || work.analysis?.fileName || '')

/** How a document names its source. */
export const documentSource = cachedFor(({ metadata }: KnowledgeDocument) => {
  const title = trimmedText(metadata.sourceTitle)
  const fileName = trimmedText(metadata.referenceFileName) || trimmedText(metadata.fileName)
  return { title, fileName, titleKey: comparableText(title), fileKey: comparableText(fileName) }
})

function indexOf(works: readonly ReferenceWork[], keyOf: (work: ReferenceWork) => string) {
  const groups = groupBy(works, keyOf)
  return (key: string): readonly ReferenceWork[] => (key && groups.get(key)) || []
}

const idsOf = (works: readonly ReferenceWork[]): ReadonlySet<string> => new Set(works.map(({ id }) => id))

/** Answers the ids of the works. Indexed once for a library, however many documents ask. */
export const createOwnerSearch = cachedFor((works: readonly ReferenceWork[]) => {
  const ofTitle = indexOf(works, ({ title }) => comparableText(title))
  const ofFile = indexOf(works, fileKeyOf)
  const ofCloudBook = indexOf(works, cloudBookOf)
  const ofText = indexOf(works, textHashOf)

  /** A team brings its own copy of a book from the cloud. It reads what the author has of the book, not the reverse. */
  const withCopies = (work: ReferenceWork) => [
    work,
    ...ofCloudBook(cloudBookOf(work)).filter(({ id }) => isLocalCopyId(id, work.id)),
  ]

  /** Another machine's import of the same text has another id. A title alone may be that of a teammate's other book. */
  function ofSameText(document: KnowledgeDocument) {
    const { titleKey, fileKey } = documentSource(document)
    const hash = textHashOf(document)
    const isOtherText = (work: ReferenceWork) => hash !== '' && ![hash, ''].includes(textHashOf(work))
    const ofName = ofTitle(titleKey).filter((work) => fileKey && fileKey === fileKeyOf(work) && !isOtherText(work))
    return [...ofCloudBook(cloudBookOf(document)), ...ofText(hash), ...ofName]
  }

  /** Earlier versions have stored documents without an id. The title counts only where no file is known. */
  function ofSource(document: KnowledgeDocument) {
    const { titleKey, fileKey } = documentSource(document)
    const isNamed = ({ title }: ReferenceWork) =>
      title !== '' && (document.title.includes(title) || document.sourceLabel.includes(title))
    const ofName = titleKey ? ofTitle(titleKey) : works.filter(isNamed)
    return [...ofName.filter((work) => !fileKey || !fileKeyOf(work)), ...ofFile(fileKey)]
  }

  const ofNamed = new Map(works.map((work) => [work.id, idsOf(withCopies(work))]))
  return (document: KnowledgeDocument): ReadonlySet<string> => {
    if (!isReferenceDocument(document)) return idsOf([])
    const ownerId = ownerIdOf(document)
    return ofNamed.get(ownerId) ?? idsOf(ownerId ? ofSameText(document) : ofSource(document))
  }
})

export function documentsByWork(
  works: readonly ReferenceWork[],
  documents: readonly KnowledgeDocument[],
): Map<string, KnowledgeDocument[]> {
  const ownersOf = createOwnerSearch(works)
  const byWork = new Map(works.map(({ id }): [string, KnowledgeDocument[]] => [id, []]))
  for (const document of documents) {
    for (const id of ownersOf(document)) byWork.get(id)?.push(document)
  }
  return byWork
}

/**
 * Marks the works that have style fingerprints. Answers the same list when every mark is already there. The marks travel
 * with the work, so those of its copies and of other machines' imports do not count.
 */
export function backfillReferenceWorkFingerprintMetadata(
  works: ReferenceWork[],
  documents: readonly KnowledgeDocument[],
): ReferenceWork[] {
  const fingerprints = documentsByWork(works, documents.filter(isStyleFingerprintKnowledgeDocument))
  const marked = works.map((work) => {
    const count = fingerprints.get(work.id)?.filter((each) => ['', work.id].includes(ownerIdOf(each))).length ?? 0
    const known = finiteNumber(work.metadata.fingerprintCount) ?? 0
    if (count === 0 || (work.metadata.hasFingerprint === true && known >= count)) return work
    return { ...work, metadata: { ...work.metadata, hasFingerprint: true, fingerprintCount: Math.max(known, count) } }
  })
  return marked.some((work, index) => work !== works[index]) ? marked : works
}

/**
 * Takes the mark from the works whose last style fingerprint has just been deleted. Nothing else does: a work of the cloud
 * can bear it before its documents have come.
 */
export function withoutLostFingerprints(
  works: ReferenceWork[],
  removed: readonly KnowledgeDocument[],
  left: readonly KnowledgeDocument[],
): ReferenceWork[] {
  const lost = removed.filter(isStyleFingerprintKnowledgeDocument)
  if (lost.length === 0) return works
  const [losses, held] = [lost, left.filter(isStyleFingerprintKnowledgeDocument)].map((some) =>
    documentsByWork(works, some),
  )
  return works.map((work) => {
    if (!losses?.get(work.id)?.length || held?.get(work.id)?.length) return work
    return { ...work, metadata: { ...work.metadata, hasFingerprint: false, fingerprintCount: 0 } }
  })
}
