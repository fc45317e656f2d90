import type { PlanAInputMetadata, PlanAProcessOutcome } from '@shared/external-jobs/types'
import { notBuilt } from './not-built'

/** `MAX_DIAGNOSTIC_TEXT` characters at most when no length is given. */
export const sanitizePlanADiagnosticText: (value: unknown, maxLength?: number) => string = notBuilt

export const makeInputMetadata: (value: unknown, index: number) => PlanAInputMetadata = notBuilt

export const normalizeProcessOutcome: (value: unknown) => PlanAProcessOutcome = notBuilt
