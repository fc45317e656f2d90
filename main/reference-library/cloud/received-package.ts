// Checks a package that came from the cloud and makes records of it that fit into the library here.
import { normalizeKnowledgeDocuments } from '@shared/knowledge/documents'
import { isReferenceDocument, remoteDocumentIdOf } from '@shared/knowledge/reference-documents'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import type { DeconstructedWork } from '@shared/reference-library/cloud-types'
import {
  normalizeContractStatus,
  normalizeContractVersion,
  normalizeSourceForm,
  normalizeWorkKind,
} from '@shared/reference-library/contract'
import {
  asRecord,
  dropUndefined,
  finiteNumber,
  isRecord,
  nowIso,
  scalarText,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'
import { contentHashOf, fingerprintState, SCHEMA_VERSION } from './package'

/** What is here already. */
export type HeldRecords = Pick<WorkspacePayload, 'projects' | 'referenceWorks' | 'knowledgeDocuments'>

const isLongTextLink = ([key]: [string, unknown]) => key.startsWith('longText')
const hasId = (value: unknown): value is UnknownRecord => isRecord(value) && scalarText(value.id) !== ''

/** The package's records as they came, once version, hash and shape are found good. */
function checkedRecords(received: UnknownRecord) {
  const { schemaVersion, contentHash, referenceWork, knowledgeDocuments } = received
  if (schemaVersion !== SCHEMA_VERSION) throw new Error(`不支持的拆书包版本：${scalarText(schemaVersion)}`)
  const hash = trimmedText(contentHash)
  if (!/^[\da-f]{64}$/i.test(hash)) throw new Error('拆书包缺少有效内容 hash。')
  if (!hasId(referenceWork) || !Array.isArray(knowledgeDocuments) || !knowledgeDocuments.every(hasId)) {
    throw new Error('拆书包内容不完整，缺少参考作品或拆书文档。')
  }
  const { cloudBookId, sourceClientVersion, originalAttachment } = received
  const content = { cloudBookId, sourceClientVersion, referenceWork, knowledgeDocuments, originalAttachment }
  if (contentHashOf(content) !== hash) throw new Error('拆书包校验失败，内容 hash 不一致。')
  return { referenceWork, knowledgeDocuments, hash }
}

/**
 * The uploader's projects and long-text jobs do not exist here: a document bound to such a project would vanish at
 * the next load. The links that a record of the same id has here stay.
 */
function createLocalizer({ projects, referenceWorks, knowledgeDocuments }: HeldRecords) {
  const projectIds = new Set(projects.map(({ id }) => id))
  const held = new Map([...referenceWorks, ...knowledgeDocuments].map(({ id, metadata }) => [id, metadata]))
  const blankUnlessHere = (record: UnknownRecord) =>
    record.projectId === undefined || projectIds.has(scalarText(record.projectId))
      ? record
      : { ...record, projectId: '' }

  return (record: UnknownRecord): UnknownRecord => {
    const metadata = Object.entries(asRecord(record.metadata)).filter((entry) => !isLongTextLink(entry))
    const ownLinks = Object.entries(held.get(scalarText(record.id)) ?? {}).filter(isLongTextLink)
    return {
      ...blankUnlessHere(record),
      metadata: blankUnlessHere(Object.fromEntries([...metadata, ...ownLinks])),
    }
  }
}

/** What the manifest says of every document. A document's own word goes before it. */
function documentContract(own: UnknownRecord, manifest: UnknownRecord): UnknownRecord {
  const workKind = normalizeWorkKind(own.workKind ?? manifest.workKind)
  return {
    sourceForm: normalizeSourceForm(own.sourceForm ?? manifest.sourceForm),
    workKind,
    contractVersion: normalizeContractVersion(own.contractVersion ?? manifest.contractVersion, workKind),
    contractStatus: normalizeContractStatus(own.contractStatus ?? manifest.contractStatus),
    primaryOutputs: own.primaryOutputs ?? manifest.requiredOutputs,
  }
}

function workContract({ sourceForm, workKind, contractVersion, contractStatus, requiredOutputs }: UnknownRecord) {
  return dropUndefined({ sourceForm, workKind, contractVersion, contractStatus, primaryOutputs: requiredOutputs })
}

/** The work and its documents, ready to be merged into the library. Nothing is written. */
export function openReceivedPackage(received: UnknownRecord, held: HeldRecords): DeconstructedWork {
  const { hash, ...records } = checkedRecords(received)
  const localized = createLocalizer(held)
  const [work] = normalizeReferenceWorks([localized(records.referenceWork)])
  if (!work) throw new Error('拆书包内容不完整')
  const documents = normalizeKnowledgeDocuments(records.knowledgeDocuments.map(localized))

  const attachment = asRecord(received.originalAttachment)
  const remote = {
    remoteBookId: scalarText(received.cloudBookId),
    remoteHash: hash,
    downloadedAt: nowIso(),
    hasOriginalAttachment: attachment.exists === true,
    originalAttachmentHash: trimmedText(attachment.hash),
    originalAttachmentSize: finiteNumber(attachment.size) ?? 0,
    ...fingerprintState(documents),
  }
  const manifest = isRecord(received.manifest) ? received.manifest : undefined
  const statusOnly = ({ contractStatus }: UnknownRecord) => ({
    contractStatus: normalizeContractStatus(contractStatus),
  })

  const opened = (document: KnowledgeDocument): KnowledgeDocument => ({
    ...document,
    metadata: {
      ...document.metadata,
      // The uploader's library may have known it by its title alone, or by an earlier import of the same book.
      ...(isReferenceDocument(document) && { referenceWorkId: work.id }),
      ...(manifest ? documentContract(document.metadata, manifest) : statusOnly(document.metadata)),
      ...remote,
      remoteDocumentId: remoteDocumentIdOf(document),
    },
  })
  return {
    referenceWork: {
      ...work,
      metadata: {
        ...work.metadata,
        ...(manifest ? workContract(manifest) : statusOnly(work.metadata)),
        ...remote,
        originalDownloadedAt: '',
      },
    },
    knowledgeDocuments: documents.map(opened),
  }
}
