import type { LongTextClaim } from '@shared/long-text-decomposition/records'
import { type Attempt, createAttempt } from './attempt'
import type { JobContext } from './context'
import { runCoordinator } from './units/coordinator'
import { runIntegration } from './units/integration'
import { runCoverage, runReading } from './units/reading'
import { runRegistry } from './units/registry'

function work(attempt: Attempt): Promise<void> {
  switch (attempt.unit.kind) {
    case 'coordinator':
      return runCoordinator(attempt, (child) => runUnit(attempt.context, child, attempt.signal))
    case 'reading':
      return runReading(attempt)
    case 'registry':
      return runRegistry(attempt)
    case 'coverage':
      return runCoverage(attempt)
    default:
      return runIntegration(attempt)
  }
}

/** Ends with the result committed or the failure recorded. Rejects only when the store took neither. */
export function runUnit(context: JobContext, claim: LongTextClaim, signal: AbortSignal): Promise<void> {
  const attempt = createAttempt(context, claim, signal)
  return work(attempt).catch(attempt.fail)
}
