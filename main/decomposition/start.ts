import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { LifecycleSteps } from '@main/app/lifecycle'
import { getWorkspaceDbPath } from '@main/workspace/paths'
import type { WorkspaceStore } from '@main/workspace/store'
import { projectsWithMarks } from '@main/workspace/sync-marks'
import type { DecompositionService, DecompositionSources } from './service'

export const JOB_DATABASE_NAME = 'asset-decomposition-v1.sqlite'

interface Sources extends Omit<DecompositionSources, 'assetsWritten'> {
  workspace: Pick<WorkspaceStore, 'dataDirectory' | 'ensureWorkspaceDb' | 'steps'>
}

/** Nothing of the subject is loaded before its first command. */
export function startDecomposition({ workspace, ...sources }: Sources): LifecycleSteps {
  const dbPath = join(workspace.dataDirectory, JOB_DATABASE_NAME)
  const workspaceDbPath = getWorkspaceDbPath(workspace.dataDirectory)
  let started: Promise<DecompositionService> | undefined

  /** The worker writes the cards, so the workspace does not hear of their marks by itself. */
  async function assetsWritten(projectId: string): Promise<void> {
    const marked = projectsWithMarks(await workspace.ensureWorkspaceDb(), [projectId])
    if (marked.length > 0) workspace.steps.afterSyncMarks(marked)
  }

  function service(): Promise<DecompositionService> {
    started ??= import('./service').then((module) =>
      module.createDecompositionService({ ...sources, assetsWritten }, { dbPath, workspaceDbPath }),
    )
    return started
  }

  sources.channels.handle('decomposition', async (command) => {
    await workspace.ensureWorkspaceDb()
    return { success: true, result: await (await service()).handle(command) }
  })
  workspace.steps.add('decomposition', {
    closeForDeletion: async ({ projectId }) => (await started)?.haltProject(projectId),
    afterDeletion: async ({ projectId }) => existsSync(dbPath) && (await service()).deleteProject(projectId),
  })

  const close = async () => (await started)?.close()
  return { finish: async () => (await started)?.haltAll(), abort: close, stop: close }
}
