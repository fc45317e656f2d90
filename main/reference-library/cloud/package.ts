// The package in which a taken-apart work travels through the cloud's library.
import { sha256Of } from '@main/support/file-digests'
import { findProducedOutputs, lacksRequiredOutput } from '@shared/knowledge/contract-metadata'
import { isFingerprintDocument, remoteDocumentIdOf } from '@shared/knowledge/reference-documents'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import type { DeconstructedWork } from '@shared/reference-library/cloud-types'
import {
  normalizeContractStatus,
  normalizeContractVersion,
  normalizeSourceForm,
  normalizeWorkKind,
} from '@shared/reference-library/contract'
import { asRecord, nowIso, scalarText, stableStringify, type UnknownRecord } from '@shared/values'

/** What a package says of its deconstruction, for those who have not opened it. */
function buildContractManifest({ referenceWork, knowledgeDocuments }: DeconstructedWork, hasFingerprint: boolean) {
  const joined: UnknownRecord = Object.assign(
    {},
    referenceWork.metadata,
    ...knowledgeDocuments.map(({ metadata }) => metadata),
  )
  const produced = findProducedOutputs(knowledgeDocuments, joined, hasFingerprint)
  const workKind = normalizeWorkKind(joined.workKind)
  const status = normalizeContractStatus(joined.contractStatus)
  return {
    schemaVersion: 2,
    sourceForm: normalizeSourceForm(joined.sourceForm),
    workKind,
    contractVersion: normalizeContractVersion(joined.contractVersion, workKind),
    contractStatus: status === 'complete' && lacksRequiredOutput(workKind, produced) ? 'partial' : status,
    requiredOutputs: {
      rhythmIndex: produced.rhythmIndex,
      emotionModules: produced.emotionModules,
      styleProfile: produced.styleProfile,
      characterSystem: produced.characterSystem,
      settingSystem: produced.settingSystem,
      beatUnits: produced.beatUnits,
      episodeMap: asRecord(joined.primaryOutputs).episodeMap === true,
      structureCounts: produced.structureCounts,
    },
  }
}

/** A package of another version is refused, so this must be the same everywhere. */
export const SCHEMA_VERSION = 1

/** What the metadata of a work and its documents say of their copy in the cloud. It is no part of their content. */
const REMOTE_KEYS = new Set([
  'remoteBookId',
  'remoteHash',
  'remoteDocumentId',
  'downloadedAt',
  'cloudSyncedAt',
  'originalDownloadedAt',
  'hasOriginalAttachment',
  'originalAttachmentHash',
  'originalAttachmentSize',
  'hasFingerprint',
  'fingerprintCount',
  'fingerprintSyncedAt',
])

export interface OriginalAttachment {
  exists: boolean
  /** In bytes. */
  size: number
  /** Empty when there is none. */
  hash: string
}

function withoutRemoteKeys(metadata: unknown): UnknownRecord {
  return Object.fromEntries(Object.entries(asRecord(metadata)).filter(([key]) => !REMOTE_KEYS.has(key)))
}

const asContent = <T extends object>(record: T & { metadata?: unknown }) => ({
  ...record,
  metadata: withoutRemoteKeys(record.metadata),
})

/** What a package's content hash covers. Of a package that was received the values are as they came. */
interface HashedContent {
  cloudBookId: unknown
  sourceClientVersion: unknown
  referenceWork: object
  knowledgeDocuments: readonly object[]
  originalAttachment: unknown
}

export function contentHashOf(content: HashedContent): string {
  const { cloudBookId, sourceClientVersion, referenceWork, knowledgeDocuments, originalAttachment } = content
  const input = {
    schemaVersion: SCHEMA_VERSION,
    cloudBookId,
    sourceClientVersion,
    referenceWork: asContent(referenceWork),
    knowledgeDocuments: knowledgeDocuments.map(asContent),
    originalAttachment,
  }
  return sha256Of(stableStringify(input))
}

/** A work keeps the id under which it first came to the cloud, or came from there. */
function cloudBookIdOf({ referenceWork, knowledgeDocuments }: DeconstructedWork): string {
  const known = referenceWork.metadata.remoteBookId ?? knowledgeDocuments[0]?.metadata.remoteBookId
  const { title, fileName, analysis } = referenceWork
  const documents = knowledgeDocuments.map((document) => `${document.title}:${document.id}`).join('|')
  const seed = [title, fileName, analysis?.characterCount ?? '', documents].join('::')
  return scalarText(known) || `decon-${sha256Of(seed).slice(0, 24)}`
}

export function fingerprintState(documents: readonly KnowledgeDocument[]) {
  const fingerprintCount = documents.filter(isFingerprintDocument).length
  return { hasFingerprint: fingerprintCount > 0, fingerprintCount }
}

export function buildPackage(work: DeconstructedWork, originalAttachment: OriginalAttachment, appVersion: string) {
  const publishedAt = nowIso()
  const cloudBookId = cloudBookIdOf(work)
  const contentHash = contentHashOf({ ...work, cloudBookId, sourceClientVersion: appVersion, originalAttachment })
  const { hasFingerprint } = fingerprintState(work.knowledgeDocuments)
  const remote = {
    remoteBookId: cloudBookId,
    remoteHash: contentHash,
    hasOriginalAttachment: originalAttachment.exists,
    hasFingerprint,
  }
  const packed: DeconstructedWork = {
    referenceWork: {
      ...work.referenceWork,
      metadata: { ...withoutRemoteKeys(work.referenceWork.metadata), ...remote, cloudSyncedAt: publishedAt },
    },
    knowledgeDocuments: work.knowledgeDocuments.map((document) => ({
      ...document,
      metadata: {
        ...withoutRemoteKeys(document.metadata),
        ...remote,
        remoteDocumentId: remoteDocumentIdOf(document),
      },
    })),
  }
  return {
    schemaVersion: SCHEMA_VERSION,
    cloudBookId,
    contentHash,
    manifest: buildContractManifest(packed, hasFingerprint),
    sourceClientVersion: appVersion,
    publishedAt,
    ...packed,
    originalAttachment,
  }
}
