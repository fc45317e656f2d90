import { crc32 } from 'node:zlib'
import { type Entry, fromBufferPromise } from 'yauzl'

/** Of all that is read from one file. The longest novels have a tenth of it. */
const MAX_UNPACKED_BYTES = 256 * 1024 * 1024

export class UnpackLimitError extends Error {
  constructor() {
    super(`文件解压后超过 ${MAX_UNPACKED_BYTES / 1024 / 1024} MB，可能已损坏；请另存为 TXT 后再导入。`)
  }
}

export interface ZipArchive {
  has(name: string): boolean
  /** Nothing for a name that the archive lacks. Rejects when the entry is damaged, or gives what is left of it. */
  read(name: string, evenDamaged?: boolean): Promise<Buffer | undefined>
}

async function readEntries(bytes: Buffer) {
  const zip = await fromBufferPromise(bytes)
  const entries = new Map<string, Entry>()
  for await (const entry of zip.eachEntry()) {
    // Many writers store Chinese names as UTF-8 without saying so.
    entries.set(entry.fileName, entry).set(entry.fileNameRaw.toString('utf8'), entry)
  }
  return { zip, entries }
}

export async function openZip(bytes: Buffer): Promise<ZipArchive> {
  const { zip, entries } = await readEntries(bytes).catch((cause) => {
    throw new Error('文件不完整、已损坏或有密码保护', { cause })
  })
  let unpackedBytes = 0
  return {
    has: (name) => entries.has(name),
    async read(name, evenDamaged = false) {
      const entry = entries.get(name)
      if (!entry) return undefined
      // The reader fails an entry that outgrows the size it declares.
      unpackedBytes += entry.uncompressedSize
      if (unpackedBytes > MAX_UNPACKED_BYTES) throw new UnpackLimitError()
      const chunks: Buffer[] = []
      const unpack = async () => {
        for await (const chunk of await zip.openReadStreamPromise(entry)) chunks.push(chunk)
        return true
      }
      const isUnpacked = await unpack().catch(() => false)
      const content = Buffer.concat(chunks)
      if (!evenDamaged && (!isUnpacked || crc32(content) !== entry.crc32))
        throw new Error(`压缩包内的文件已损坏：${name}`)
      return content
    },
  }
}
