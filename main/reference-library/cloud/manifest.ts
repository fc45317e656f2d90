/*
 * Sums up a deconstruction by merging the metadata of the work and its documents and comparing the
 * claimed contract status with the outputs that were really found. The result carries normalized
 * contract fields and one flag per output.
 */
import { findProducedOutputs, lacksRequiredOutput } from '@shared/knowledge/contract-metadata'
import type { DeconstructedWork } from '@shared/reference-library/cloud-types'
import {
  normalizeContractStatus,
  normalizeContractVersion,
  normalizeSourceForm,
  normalizeWorkKind,
} from '@shared/reference-library/contract'
import { asRecord, type UnknownRecord } from '@shared/values'

/** What a package says of its deconstruction, for those who have not opened it. */
export function buildContractManifest(
  { referenceWork, knowledgeDocuments }: DeconstructedWork,
  hasFingerprint: boolean,
) {
  // Later sources win: a document's value replaces the work's, and the last document's goes before
  // earlier ones. A work marked `complete` whose last document says `partial` is `partial`.
  const joined: UnknownRecord = Object.assign(
    {},
    referenceWork.metadata,
    ...knowledgeDocuments.map(({ metadata }) => metadata),
  )
  const produced = findProducedOutputs(knowledgeDocuments, joined, hasFingerprint)
  const workKind = normalizeWorkKind(joined.workKind)
  // The status can only be lowered here: `complete` turns into `partial` if a required output is
  // lacking, and other values pass as normalized.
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
