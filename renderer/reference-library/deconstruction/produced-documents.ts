import { useAppStore } from '@renderer/store'
import { tellsNothing } from '@shared/ai/left-out'
import { withRightfulKey } from '@shared/knowledge/agent-documents'
import type { ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import { extractContractMetadata } from '@shared/knowledge/contract-metadata'
import { isReferenceDocument, isStyleFingerprintKnowledgeDocument } from '@shared/knowledge/reference-documents'
import {
  KNOWLEDGE_DOCUMENT_SOURCE_TYPES,
  type KnowledgeDocument,
  type KnowledgeSourceType,
} from '@shared/knowledge/types'
import {
  asRecord,
  asText,
  isOneOf,
  recordList,
  timeAfter,
  trimmedList,
  trimmedText,
  type UnknownRecord,
  uniqueId,
} from '@shared/values'
import { mergeReferenceDocuments, projectIdIfKept, updateReferenceWorkMetadata } from './library-writes'

const SUMMARY_LENGTH = 220
const MAX_KEYWORDS = 20

/** Whether an agent may file documents of this type. */
function isKnowledgeSourceType(value: unknown): value is KnowledgeSourceType {
  return value !== 'video-analysis' && isOneOf(value, KNOWLEDGE_DOCUMENT_SOURCE_TYPES)
}

function toDocument(
  entry: UnknownRecord,
  { id: assetId, title: assetTitle, fileName }: ReferenceAssetLibrary,
  runProjectId: string,
  now: string,
): KnowledgeDocument[] {
  const title = trimmedText(entry.title)
  const content = asText(entry.content)
  const { sourceType } = entry
  if (!title || tellsNothing(content) || !isKnowledgeSourceType(sourceType)) return []
  const metadata = asRecord(entry.metadata)
  const projectId = projectIdIfKept(trimmedText(entry.projectId) || trimmedText(metadata.projectId) || runProjectId)
  const source = assetId || assetTitle || 'unknown-source'
  const defaultKey = ['agent', projectId || 'global', source, 'knowledge-center', title].join('::')
  return [
    {
      id: trimmedText(entry.id) || uniqueId('knowledge'),
      projectId,
      title,
      sourceType,
      sourceLabel: trimmedText(entry.sourceLabel) || fileName || assetTitle,
      content,
      summary: trimmedText(entry.summary) || content.slice(0, SUMMARY_LENGTH),
      keywords: trimmedList(entry.keywords, { maxItems: MAX_KEYWORDS }),
      metadata: {
        ...metadata,
        projectId,
        documentKey: trimmedText(metadata.documentKey) || defaultKey,
        sourceTitle: assetTitle,
        referenceFileName: fileName,
        referenceWorkId: assetId,
      },
      createdAt: now,
      updatedAt: now,
    },
  ]
}

/** Files what an agent has saved of a reference work, and notes on the work what it has now. Answers how many. */
export function mergeProducedKnowledgeDocuments(
  produced: unknown,
  asset: ReferenceAssetLibrary,
  runProjectId: string,
): number {
  const { knowledgeDocuments } = useAppStore()
  const times = knowledgeDocuments.flatMap(({ id, createdAt }) =>
    asset.relatedDocumentIds.includes(id) ? createdAt : [],
  )
  // The style that was described last is in force, also when a wrong clock has dated an earlier one ahead.
  const now = timeAfter(...times)
  const documents = recordList(produced)
    .flatMap((entry) => toDocument(entry, asset, runProjectId, now))
    .filter(isReferenceDocument)
    .map((document) => withRightfulKey(document, knowledgeDocuments))
  if (documents.length === 0) return 0
  mergeReferenceDocuments(documents)
  const fingerprints = documents.filter(isStyleFingerprintKnowledgeDocument)
  updateReferenceWorkMetadata(asset.id, {
    ...extractContractMetadata(documents),
    ...(fingerprints.length < documents.length && { importedOnly: false }),
    ...(fingerprints.length > 0 && { hasFingerprint: true }),
  })
  return documents.length
}
