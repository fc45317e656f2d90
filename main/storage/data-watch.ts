import type { WarnOfData } from '@main/app/data-warnings'
import {
  describeWayBack,
  findBackupOfLostLibrary,
  findBackupOfReplacedLibrary,
  findNewestBackupWithBooks,
} from '@main/backups/rescue'
import type { Backups } from '@main/backups/service'
import type { WorkspaceStore } from '@main/workspace/store'

const LOOK_EVERY_MS = 30 * 60_000
const BACKUP_EVERY_MS = 24 * 60 * 60_000

interface DataWatchOptions {
  userDataDir: string
  warn: WarnOfData
  backups: Pick<Backups, 'createStartupBackup'>
}

/** Tells the author of a library that is gone or damaged and of a backup that failed, with the way back. */
export function createDataWatch({ userDataDir, warn, backups }: DataWatchOptions) {
  let timer: NodeJS.Timeout | undefined

  function noteDamage(isDamaged: boolean): void {
    const wayBack = () => describeWayBack(userDataDir, findNewestBackupWithBooks(userDataDir))
    const text = '本地数据库 workspace.db 已损坏，已停止写入；还能读取的作品可以查看和导出。'
    warn('damaged', isDamaged ? text + wayBack() : undefined)
  }

  async function checkAndBackUp(workspace: Pick<WorkspaceStore, 'ensureWorkspaceDb' | 'isSound'>): Promise<void> {
    // At a first start there is nothing to copy until the database has been made.
    const db = await workspace.ensureWorkspaceDb().catch(() => undefined)
    const rescue = db && findBackupOfLostLibrary(userDataDir)
    if (rescue) {
      const wayBack = describeWayBack(userDataDir, rescue)
      warn('lost', `本地数据库 workspace.db 是空的或已丢失，但备份里还有作品。${wayBack}也可以直接新建作品，从头开始。`)
    }
    const replaced = db && findBackupOfReplacedLibrary(userDataDir)
    if (replaced) {
      const wayBack = describeWayBack(userDataDir, replaced)
      const text =
        '本地数据库 workspace.db 曾经丢失，现在看到的是旧文件 data/workspace.json 里的作品，之后写的内容在备份里。'
      warn('lost', `${text}${wayBack}不需要那份备份时，删除它即可，不再提示。`)
    }
    await backUp(workspace)
    backUpDaily(workspace)
  }

  async function backUp(workspace: Pick<WorkspaceStore, 'isSound'>): Promise<void> {
    const warning = await backups.createStartupBackup()
    // The backup reads every page, and so is often the first to meet damage.
    if (!warning || (await workspace.isSound())) warn('backup-failed', warning)
  }

  /** Many only close the lid, and start the studio once in a month. */
  function backUpDaily(workspace: Pick<WorkspaceStore, 'isSound'>): void {
    let last = Date.now()
    // By the clock: a timer of a day would count only the hours in which the machine is awake.
    const look = () => {
      if (Math.abs(Date.now() - last) < BACKUP_EVERY_MS) return
      last = Date.now()
      void backUp(workspace)
    }
    timer = setInterval(look, LOOK_EVERY_MS).unref()
  }

  return { noteDamage, checkAndBackUp, stop: () => clearInterval(timer) }
}
