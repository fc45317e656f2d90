import { takeCloudSyncOverview } from '@renderer/store/cloud-projects'
import type { Envelope } from '@shared/channels'
import type { WorkspaceCloudSyncOverview } from '@shared/cloud/project-sync'

/** The result, or an error with the host's text. An overview that came along is shown from now on, also after a failure. */
export function resultOf<Result>(
  answer: Envelope<{ result: Result }, { result: { overview?: WorkspaceCloudSyncOverview } }>,
  fallback: string,
): Result {
  const result = answer.result as { overview?: WorkspaceCloudSyncOverview } | undefined
  takeCloudSyncOverview(result?.overview)
  if (!answer.success) throw new Error(answer.error || fallback)
  return answer.result
}
