// An author keeps a work on this machine for a while. Nothing that is written meanwhile may be lost by that.
import type { Machine } from './machines'
import type { Work } from './records'

/** Answers what was done, or nothing for a work that is not in the cloud. */
export async function pauseOrResume(studio: Machine, { projectId }: Work): Promise<string | undefined> {
  const sql = "SELECT sync_mode AS mode FROM cloud_sync_projects WHERE local_project_id = ? AND cloud_project_id <> ''"
  const mode = studio.query<{ mode: string }>(sql, projectId)[0]?.mode
  if (!mode) return undefined
  const isPaused = mode === 'local-only'
  await studio.call(isPaused ? 'resumeWorkspaceCloudSync' : 'pauseWorkspaceCloudSync', { projectId })
  return isPaused ? 'resume the sync' : 'pause the sync'
}

export async function resumeAll(studios: readonly Machine[], works: readonly Work[]): Promise<void> {
  for (const studio of studios)
    for (const { projectId } of works) await studio.call('resumeWorkspaceCloudSync', { projectId })
}
