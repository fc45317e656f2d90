/*
 * Judges from its documents which outputs a work's deconstruction has produced, and keeps its
 * claimed status in line with that. The metadata of all documents is joined, the produced outputs
 * are found from it and from the document types, and these are checked against what the kind of
 * work requires.
 */
import { CONTRACT_METADATA_KEYS, isScriptKind, type PrimaryOutputs } from '@shared/reference-library/contract'
import { asRecord, trimmedText, type UnknownRecord } from '@shared/values'
import { isFinalContract } from './primary-style'
import { isStyleFingerprintKnowledgeDocument } from './reference-documents'
import type { KnowledgeDocument, KnowledgeSourceType } from './types'

/**
 * The keys must match the names in the required lists: a name that is not found here reads as not
 * produced.
 */
const OUTPUT_KINDS = {
  rhythmIndex: 'reference-rhythm-index',
  emotionModules: 'reference-emotion-module',
  styleProfile: 'reference-style-profile',
  characterSystem: 'reference-character-system',
  settingSystem: 'reference-setting-system',
  beatUnits: 'reference-beat-unit',
  report: 'reference-contract',
} satisfies Record<string, KnowledgeSourceType>

const SCRIPT_OUTPUTS = ['rhythmIndex', 'emotionModules', 'styleProfile', 'characterSystem', 'beatUnits']

/**
 * Any kind that is neither a script nor a short novel, an empty one included, gets the longest
 * list.
 */
function requiredOutputs(workKind: string): string[] {
  if (isScriptKind(workKind)) return SCRIPT_OUTPUTS
  return workKind === 'novel-short'
    ? ['report', 'beatUnits', 'styleProfile', 'structureCounts']
    : [...SCRIPT_OUTPUTS, 'settingSystem']
}

/** `metadata` is that of the work and its documents, joined. */
export function findProducedOutputs(
  documents: readonly KnowledgeDocument[],
  metadata: UnknownRecord,
  hasFingerprint: boolean,
): PrimaryOutputs {
  const kinds = new Set(documents.filter(isFinalContract).map(({ sourceType }) => sourceType))
  // A style fingerprint counts as a style profile, even without a final document of that type.
  if (hasFingerprint) kinds.add(OUTPUT_KINDS.styleProfile)
  return {
    ...Object.fromEntries(Object.entries(OUTPUT_KINDS).map(([output, kind]) => [output, kinds.has(kind)])),
    structureCounts: asRecord(metadata.primaryOutputs).structureCounts === true,
  }
}

export function lacksRequiredOutput(workKind: string, produced: PrimaryOutputs): boolean {
  return requiredOutputs(workKind).some((output) => !produced[output])
}

/** What these documents say of the deconstruction of their work. A status "complete" must bear out. */
export function extractContractMetadata(documents: readonly KnowledgeDocument[]): UnknownRecord {
  // Where documents disagree on a key, the later one wins, so the order of the list matters.
  const joined: UnknownRecord = Object.assign({}, ...documents.map(({ metadata }) => metadata))
  const primaryOutputs = findProducedOutputs(documents, joined, documents.some(isStyleFingerprintKnowledgeDocument))
  const given = CONTRACT_METADATA_KEYS.filter((key) => joined[key] !== undefined)
  const isLacking = lacksRequiredOutput(trimmedText(joined.workKind), primaryOutputs)
  // Order matters: the lowered status must follow the given keys to replace "complete", and the
  // outputs found here replace stored ones. A "novel-short" with report, beat units and style
  // profile but no structure counts becomes "partial". Other statuses pass unchanged.
  return {
    ...Object.fromEntries(given.map((key) => [key, joined[key]])),
    ...(joined.contractStatus === 'complete' && isLacking && { contractStatus: 'partial' }),
    primaryOutputs,
  }
}
