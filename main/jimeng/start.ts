import { existsSync } from 'node:fs'
import type { CredentialCipher } from '@desktop/types'
import type { LifecycleSteps } from '@main/app/lifecycle'
import type { HostChannels } from '@main/channels/types'
import { jimengTaskDatabasePath } from '@main/projects/jimeng-tasks'
import { logWarning } from '@main/support/log-error'
import type { WorkspaceStore } from '@main/workspace/store'
import { createJimengAccountRequests, type JimengAccount } from './account-requests'
import { createJimengManager } from './manager'
import { createJimengSessionStore } from './session-store'
import type { JimengLocalSidecarManager } from './types'

interface JimengChannelOptions {
  channels: HostChannels
  getSidecarManager(): JimengAccount
}

function registerJimengLocalChannels({ channels, getSidecarManager }: JimengChannelOptions): void {
  const account = createJimengAccountRequests(getSidecarManager)
  channels.handle('getJimengLocalStatus', account.getStatus)
  channels.handle('saveAndValidateJimengLocal', account.saveAndValidate)
  channels.handle('validateJimengLocal', account.validate)
  channels.handle('clearJimengLocal', account.clear)
}

interface JimengOptions {
  userDataDir: string
  credentials: CredentialCipher
  channels: HostChannels
  workspace: Pick<WorkspaceStore, 'steps'>
  ffprobePath?: string
}

/** The manager is made at its first use, or at the start when an earlier run has left tasks. */
export function startJimeng({ userDataDir, credentials, channels, workspace, ffprobePath }: JimengOptions) {
  const taskDatabasePath = jimengTaskDatabasePath(userDataDir)
  let manager: JimengLocalSidecarManager | undefined

  const getSidecarManager = () =>
    (manager ??= createJimengManager({
      session: createJimengSessionStore(userDataDir, credentials),
      taskDatabasePath,
      ffprobePath,
    }))

  async function resume(): Promise<void> {
    if (!existsSync(taskDatabasePath)) return
    await getSidecarManager()
      .resumePersistedTasks()
      .catch((error) => logWarning('[jimeng-local] 恢复后台任务失败:', error))
  }

  registerJimengLocalChannels({ channels, getSidecarManager })
  workspace.steps.add('jimeng-local', {
    closeForDeletion: ({ projectId }) => manager?.forgetProjectTasks(projectId),
  })
  const steps: LifecycleSteps = {
    start: resume,
    flush: () => manager?.refuseClosing(),
    // A quit can still be cancelled while subjects finish, and a stopped sidecar would leave its tasks waiting.
    save: () => manager?.stop(),
    abort: () => manager?.stopSync(),
    stop: () => manager?.stopSync(),
  }
  return { getSidecarManager, steps }
}
