import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { writePrivateFile } from '@main/support/atomic-file'
import { unlessMissing } from '@main/support/missing'

/** Files in one folder of the cloud's directory, or in memory without a directory. The cloud itself names them. */
export function createFileStore(dataDir: string | undefined, folder: string) {
  const inMemory = new Map<string, Buffer>()
  const pathOf = (name: string) => join(dataDir ?? '', folder, name)

  return {
    async write(name: string, bytes: Buffer): Promise<void> {
      if (dataDir) await writePrivateFile(pathOf(name), bytes)
      else inMemory.set(name, bytes)
    },
    read: async (name: string): Promise<Buffer | undefined> =>
      dataDir ? unlessMissing(readFile(pathOf(name))) : inMemory.get(name),
    async remove(name: string): Promise<void> {
      if (dataDir) await rm(pathOf(name), { force: true })
      else inMemory.delete(name)
    },
  }
}
