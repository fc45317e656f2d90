// A new novel designed in three widening circles: its core, the expansion, and a check of both.
import type { BootstrapContext, SpiralExpandResult, SpiralSeedResult, SpiralValidateResult } from './tasks/bootstrap'
import type { AiSettingsInput, CutMark } from './types'

export interface SpiralBootstrapInput
  extends Pick<
    BootstrapContext,
    'projectId' | 'projectTitle' | 'projectGenre' | 'projectNovelLength' | 'projectSkills' | 'selectedReferenceWorks'
  > {
  settings: AiSettingsInput
  projectPremise: string
}

/**
 * The keys double as the phase names, so a new member here also widens SpiralPhase and the
 * progress events.
 */
export interface SpiralBootstrapResult {
  seed: SpiralSeedResult & CutMark
  expand: SpiralExpandResult & CutMark
  validate: SpiralValidateResult & CutMark
}

export type SpiralPhase = keyof SpiralBootstrapResult

/**
 * Checking status narrows an event to its result or error. Checking phase does not narrow the
 * result, which stays a union of all three.
 */
export type SpiralProgressEvent = { phase: SpiralPhase } & (
  | { status: 'running' }
  | { status: 'done'; result: SpiralBootstrapResult[SpiralPhase] }
  | { status: 'error'; error: string }
)

/**
 * One shared object, not a fresh copy for each use: pushing into its lists would change it for
 * every importer.
 */
export const EMPTY_EXPAND: SpiralExpandResult = { supportingCharacters: [], outlineBeats: [], expandedWorldview: [] }

/**
 * Its flags are all true and its lists empty, so it reads just like a check that found no
 * problems.
 */
export const EMPTY_VALIDATE: SpiralValidateResult = {
  arcValidation: { isComplete: true, gaps: [] },
  plotCausalChain: { isSound: true, breaks: [] },
  settingConsistency: { isConsistent: true, contradictions: [] },
  patches: { characterAdjustments: [], outlineAdjustments: [], worldviewAdditions: [] },
}
