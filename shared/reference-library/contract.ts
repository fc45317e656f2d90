// What a taken-apart reference work says of itself, in the metadata of the work and of its documents.
import { choice, trimmedText } from '@shared/values'

export const REFERENCE_WORK_KINDS = ['novel-long', 'novel-short', 'short-drama', 'screenplay'] as const
export type ReferenceWorkKind = (typeof REFERENCE_WORK_KINDS)[number]

type ReferenceSourceForm = 'screenplay' | 'prose'
export type DeconstructionMode = 'quick-style' | 'full-contract'
type ContractStatus = 'complete' | 'partial' | 'legacy'

/** Whether each output of a deconstruction is there. */
export type PrimaryOutputs = Record<string, boolean>

/** In this order, which prompts show. */
export interface ContractMetadata {
  sourceForm: ReferenceSourceForm
  workKind: ReferenceWorkKind
  deconstructionMode: DeconstructionMode
  contractVersion: string
  contractStatus: ContractStatus
  primaryOutputs: PrimaryOutputs
}

export const CONTRACT_METADATA_KEYS = [
  'sourceForm',
  'workKind',
  'deconstructionMode',
  'contractVersion',
  'contractStatus',
  'primaryOutputs',
] as const satisfies readonly (keyof ContractMetadata)[]

export const CONTRACT_VERSIONS: Record<ReferenceWorkKind, string> = {
  'novel-long': 'novel-long-v1',
  'novel-short': 'novel-short-v1',
  'short-drama': 'screenplay-v1',
  screenplay: 'screenplay-v1',
}

/** Short dramas and screenplays are taken apart episode by episode, and never with the methods of novels. */
export function isScriptKind(workKind: unknown): workKind is 'short-drama' | 'screenplay' {
  return workKind === 'short-drama' || workKind === 'screenplay'
}

// Stored values as this vocabulary. What is missing or unknown reads as a long novel of which little is certain.
export const normalizeSourceForm = (value: unknown): ReferenceSourceForm => choice(value, ['screenplay'], 'prose')
export const normalizeWorkKind = (value: unknown): ReferenceWorkKind =>
  choice(value, REFERENCE_WORK_KINDS, 'novel-long')
export const normalizeContractVersion = (value: unknown, workKind: ReferenceWorkKind): string =>
  trimmedText(value) || CONTRACT_VERSIONS[workKind]
export const normalizeContractStatus = (value: unknown): ContractStatus =>
  choice(value, ['complete', 'partial'], 'legacy')
