import type { CloudImportProgress } from '@shared/cloud/project-sync'
import { expect, it } from 'vitest'
import { applyWorkspaceCloudSyncStatusEvent, sharedCloudImportProgress } from './cloud-projects'

it('the notice of a failed first upload stays until a run of that work has sent the rest', () => {
  const failed = { projectId: 'p1', phase: 'import-progress', importStage: 'failed' } as CloudImportProgress
  const isShown = () => sharedCloudImportProgress.value !== null
  applyWorkspaceCloudSyncStatusEvent(failed)
  const shown = [
    { projectId: 'p1', phase: 'started' },
    { projectId: 'p1', phase: 'failed' },
    { projectId: 'p2', phase: 'finished' },
    { projectId: 'p1', phase: 'finished' },
  ].map((event) => {
    applyWorkspaceCloudSyncStatusEvent(event)
    return isShown()
  })
  expect(shown).toEqual([true, true, true, false])
})
