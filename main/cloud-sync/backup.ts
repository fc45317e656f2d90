import type { Backups } from '@main/backups/service'

/** Before the cloud may overwrite anything here. A backup that fails ends the operation; of a skipped one, the text is kept. */
export async function backUpBeforeCloudSync(
  backups: Pick<Backups, 'createUserDataBackup' | 'createWorkspaceDatabaseSafetyBackup'>,
): Promise<{ path: string; skipped: boolean }> {
  const { path, skipped } = await backups.createUserDataBackup('before-cloud-sync')
  if (!skipped) return { path, skipped }
  return { path: await backups.createWorkspaceDatabaseSafetyBackup('before-cloud-sync'), skipped }
}
