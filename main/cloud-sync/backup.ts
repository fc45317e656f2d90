import type { CloudSyncContext } from './context'

/** Before the cloud may overwrite anything here, what pages have not saved included. A backup that fails ends the operation; of a skipped one, the text is kept. */
export async function backUpBeforeCloudSync({
  backups,
  workspace,
}: Pick<CloudSyncContext, 'backups' | 'workspace'>): Promise<{ path: string; skipped: boolean }> {
  await workspace.flushWorkspace()
  const { path, skipped } = await backups.createUserDataBackup('before-cloud-sync')
  if (!skipped) return { path, skipped }
  return { path: await backups.createWorkspaceDatabaseSafetyBackup('before-cloud-sync'), skipped }
}
