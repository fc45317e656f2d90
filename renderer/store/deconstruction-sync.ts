// Nothing in the studio sends this notice yet: it stands ready for a cloud that copies deconstructions by itself.
import { backfillReferenceWorkFingerprintMetadata } from '@shared/knowledge/document-owners'
import { remoteDocumentIdOf } from '@shared/knowledge/reference-documents'
import type { DeconstructionCloudNotice } from '@shared/reference-library/cloud-types'
import { asText, finiteNumber, nowIso, trimmedList, trimmedText } from '@shared/values'
import { onScopeDispose } from 'vue'
import type { StoreCore } from './core'

const RETRY_MS = 500
const MAX_RETRIES = 10

const withMetadata = <T extends { metadata: object }>(record: T, fields: object): T => ({
  ...record,
  metadata: { ...record.metadata, ...fields },
})

/** Marks a work and its documents with their copy in the cloud's library. */
export function createDeconstructionSync({ state: { referenceWorks, knowledgeDocuments }, persistence }: StoreCore) {
  const retries = new Set<ReturnType<typeof setTimeout>>()
  onScopeDispose(() => retries.forEach(clearTimeout))

  /** An import may still be bringing the records when the notice comes, so it waits for them a while. */
  function handleDeconstructionCloudSynced(notice: Partial<DeconstructionCloudNotice>, attempt = 0): void {
    const workId = trimmedText(notice.referenceWorkId)
    const remoteBookId = trimmedText(notice.remoteBookId)
    const remoteHash = trimmedText(notice.remoteHash)
    if (!workId || !remoteBookId || !remoteHash) return

    const remote = {
      remoteBookId,
      remoteHash,
      hasOriginalAttachment: notice.hasOriginalAttachment === true,
      originalAttachmentHash: asText(notice.originalAttachmentHash),
      originalAttachmentSize: finiteNumber(notice.originalAttachmentSize) ?? 0,
      hasFingerprint: notice.hasFingerprint === true,
      fingerprintCount: finiteNumber(notice.fingerprintCount) ?? 0,
    }
    const cloudSyncedAt = trimmedText(notice.cloudSyncedAt) || nowIso()
    const documentIds = new Set(trimmedList(notice.documentIds))
    const hasWork = referenceWorks.value.some(({ id }) => id === workId)
    const hasDocuments = knowledgeDocuments.value.some(({ id }) => documentIds.has(id))

    if (hasWork) {
      const works = referenceWorks.value.map((work) =>
        work.id === workId ? withMetadata(work, { ...remote, cloudSyncedAt }) : work,
      )
      referenceWorks.value = backfillReferenceWorkFingerprintMetadata(works, knowledgeDocuments.value)
    }
    if (hasDocuments) {
      knowledgeDocuments.value = knowledgeDocuments.value.map((document) => {
        if (!documentIds.has(document.id)) return document
        return withMetadata(document, { ...remote, remoteDocumentId: remoteDocumentIdOf(document) })
      })
    }
    if (hasWork || hasDocuments) persistence.schedulePersist('fast')

    const isWaiting = !hasWork || (documentIds.size > 0 && !hasDocuments)
    if (!isWaiting || attempt === MAX_RETRIES) return
    const retry = setTimeout(() => {
      retries.delete(retry)
      handleDeconstructionCloudSynced(notice, attempt + 1)
    }, RETRY_MS)
    retries.add(retry)
  }

  return { handleDeconstructionCloudSynced }
}
