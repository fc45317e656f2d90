import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { openSeededWorkspace } from '@main/workspace/testing'
import { aChapter, aPayload } from '@shared/testing/builders'
import { getBackupRootPath } from './layout'
import { createUserDataBackupAtPath, type UserDataBackupOptions } from './user-data-backup'

const HOUR_MS = 3_600_000

/** A user-data directory whose workspace is open and holds the project "p1". */
export async function aUserDataDirectory(chapters = [aChapter({ content: '<p>初稿</p>' })]) {
  const root = temporaryDirectory()
  const backupRoot = getBackupRootPath(root)
  const payload = aPayload({ chapters })
  const workspace = await openSeededWorkspace(payload, { dataDirectory: join(root, 'data') })
  return {
    root,
    backupRoot,
    workspace,
    put(path: string, content = path): string {
      const file = join(root, path)
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, content)
      return file
    },
    /** Made at the given hour after a fixed midnight. */
    backUpAt: (hour: number, options: Partial<UserDataBackupOptions> = {}) =>
      createUserDataBackupAtPath({
        userDataPath: root,
        backupRoot,
        reason: 'before-update-install',
        appVersion: '1.0.0',
        now: new Date(Date.UTC(2025, 2, 4) + hour * HOUR_MS),
        ...options,
      }),
  }
}
