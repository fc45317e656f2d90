import { randomBytes } from 'node:crypto'
import { rm, stat, statfs, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { logWarning } from './log-error'
import { unlessMissing } from './missing'

const SIZE = 16 * 1024 ** 2
/** The author's own saves go before it. */
const PLENTY = 4 * SIZE

export type SpareRoom = ReturnType<typeof createSpareRoom>

/**
 * A part of the disk that is held back for deletions. They write too, into logs and notes, and on a full disk nothing
 * but a deletion makes room.
 */
export function createSpareRoom(folder: string) {
  // No backup takes a file of this ending.
  const file = join(folder, 'spare-room.tmp')

  /** Takes the room while the disk has plenty. */
  async function keep(): Promise<void> {
    try {
      if ((await unlessMissing(stat(file)))?.size === SIZE) return
      const { bavail, bsize } = await statfs(folder)
      // Some file systems store a file of zeros in no room at all.
      if (bavail * bsize >= PLENTY) await writeFile(file, await promisify(randomBytes)(SIZE), { mode: 0o600 })
    } catch (error) {
      logWarning('[spare-room] not kept', error)
      await rm(file, { force: true }).catch(() => {})
    }
  }

  return {
    keep,
    /** Runs what makes room, and what fails if there is none at all. */
    async lendTo<T>(work: () => Promise<T>): Promise<T> {
      await rm(file, { force: true }).catch((error) => logWarning('[spare-room] not given back', error))
      return work().finally(keep)
    },
  }
}
