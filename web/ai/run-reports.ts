import type { UnknownRecord } from '@shared/values'
import type { WebContext } from '../core/context'
import type { Fence } from '../core/session-scope'

/** What came with an answer for the page's other parts: the run's record, and what was found in the new text. */
export function tellRun({ notify }: Pick<WebContext, 'notify'>, report: UnknownRecord, fence: Fence): void {
  const { type, meta, projectId, stateWarnings, postGenerationIssues } = report
  if (type === 'ai_run' || (meta && projectId)) notify('onAiRunEvent', report, fence)
  if (stateWarnings) notify('onChapterStateWarnings', stateWarnings, fence)
  if (postGenerationIssues) notify('onChapterPostGenerationIssues', postGenerationIssues, fence)
}
