import { createReadStream } from 'node:fs'
import { readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { writeFileAtomic } from '@main/support/atomic-file'
import { assertInPlace } from '@main/support/kept-database'
import { unlessMissing } from '@main/support/missing'
import { writePatiently } from './patient-write'

export interface StoredFile {
  size: number
  /** The bytes from `start` to before `end`. */
  read(start: number, end: number): Iterable<Uint8Array> | AsyncIterable<Uint8Array>
}

/** Files in one folder of the cloud's directory, or in memory without a directory. The cloud itself names them. */
export function createFileStore(dataDir: string | undefined, folder: string) {
  const inMemory = new Map<string, Buffer>()

  /** While their disk is away, no file counts as missing, and none is written in its place. */
  function pathOf(name: string): string {
    if (dataDir) assertInPlace(dataDir)
    return join(dataDir ?? '', folder, name)
  }

  function openInMemory(name: string): StoredFile | undefined {
    const bytes = inMemory.get(name)
    return bytes && { size: bytes.length, read: (start, end) => [bytes.subarray(start, end)] }
  }

  async function write(name: string, content: Buffer | AsyncIterable<Uint8Array>): Promise<void> {
    if (dataDir) await writeFileAtomic(pathOf(name), content, 0o600)
    else inMemory.set(name, Buffer.isBuffer(content) ? content : await buffer(content))
  }

  return {
    write,
    /** For what a model was paid to make. */
    writePaid: (name: string, content: Buffer, signal: AbortSignal) =>
      writePatiently(() => write(name, content), signal),
    read: async (name: string): Promise<Buffer | undefined> =>
      dataDir ? unlessMissing(readFile(pathOf(name))) : inMemory.get(name),
    /** For large files, of which a player wants one piece after the other. */
    async open(name: string): Promise<StoredFile | undefined> {
      if (!dataDir) return openInMemory(name)
      const stats = await unlessMissing(stat(pathOf(name)))
      const read = (start: number, end: number) => createReadStream(pathOf(name), { start, end: end - 1 })
      return stats && { size: stats.size, read }
    },
    async remove(name: string): Promise<void> {
      if (dataDir) await rm(pathOf(name), { force: true })
      else inMemory.delete(name)
    },
  }
}
