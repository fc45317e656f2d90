// An archive on disk, read by position. Its names are only ever looked up or judged, never used as paths here.
import { createWriteStream } from 'node:fs'
import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { crc32 } from 'node:zlib'
import { damagedEntry } from '@shared/archives/entries'
import { errorCode, parseJson } from '@shared/values'
import { type Entry, openPromise, type ZipFile } from 'yauzl'

const FILE_TYPE_BITS = 0o170000
const REGULAR_FILE = 0o100000
/** All JSON entries together: they are held in memory. */
export const MAX_JSON_BYTES = 500 * 2 ** 20
/** Books shrink to a tenth at best. Much that shrinks to next to nothing was made to fill the memory. */
const MAX_INFLATED_BYTES = 32 * 2 ** 20
const INFLATED_RATIO = 100
/** All files of an archive that shrank to next to nothing, or that share their bytes. More would fill the disk. */
const MAX_UNLIKELY_BYTES = 2 ** 30

export interface ArchiveFile {
  /** The listed size of each regular file, by name. Links and folders are absent. */
  sizes: ReadonlyMap<string, number>
  /** Nothing when there is no such entry. */
  readJson(name: string): Promise<unknown>
  unpack(name: string, path: string, signal: AbortSignal): Promise<void>
}

const isSystemError = (error: unknown) => /^E[A-Z]+$/.test(errorCode(error))

function isRegularFile(entry: Entry, name: string): boolean {
  const type = (entry.externalFileAttributes >>> 16) & FILE_TYPE_BITS
  return !name.endsWith('/') && (type === 0 || type === REGULAR_FILE)
}

async function listEntries(zip: ZipFile): Promise<Map<string, Entry>> {
  const entries = new Map<string, Entry>()
  for await (const entry of zip.eachEntry()) {
    const name = entry.fileNameRaw.toString('utf8')
    if (isRegularFile(entry, name)) entries.set(name, entry)
  }
  return entries
}

function assertLikelySize({ fileSize }: ZipFile, entries: ReadonlyMap<string, Entry>): void {
  const bytes = [...entries.values()].reduce((sum, { uncompressedSize }) => sum + uncompressedSize, 0)
  if (bytes > MAX_UNLIKELY_BYTES && bytes > fileSize * INFLATED_RATIO)
    throw new Error('归档包解压后会比它本身大上百倍，可能是用来占满磁盘的，没有导入。')
}

/** Ends with an error as soon as there are more bytes than were listed, and when the checksum differs. */
async function* checkedBytes(zip: ZipFile, entry: Entry | undefined, name: string): AsyncGenerator<Buffer> {
  if (!entry) throw damagedEntry(name)
  let checksum = 0
  try {
    for await (const chunk of await zip.openReadStreamPromise(entry)) {
      checksum = crc32(chunk, checksum)
      yield chunk
    }
  } catch (error) {
    throw isSystemError(error) ? error : damagedEntry(name)
  }
  if (checksum !== entry.crc32) throw damagedEntry(name)
}

function unreadable(error: unknown): never {
  throw isSystemError(error)
    ? error
    : new Error('文件不是 zip 格式的归档包，或者已不完整；请选择由“导出项目归档”保存的文件。')
}

export async function withArchiveFile<T>(filePath: string, work: (archive: ArchiveFile) => Promise<T>): Promise<T> {
  const options = { autoClose: false, decodeStrings: false, validateEntrySizes: true }
  const zip = await openPromise(filePath, options).catch(unreadable)
  try {
    const entries = await listEntries(zip).catch(unreadable)
    assertLikelySize(zip, entries)
    const bytesOf = (name: string) => checkedBytes(zip, entries.get(name), name)
    let jsonBytes = 0
    let inflatedBytes = 0
    return await work({
      sizes: new Map([...entries].map(([name, entry]) => [name, entry.uncompressedSize])),
      async readJson(name) {
        const entry = entries.get(name)
        if (!entry) return undefined
        jsonBytes += entry.uncompressedSize
        if (entry.uncompressedSize > entry.compressedSize * INFLATED_RATIO) inflatedBytes += entry.uncompressedSize
        if (jsonBytes > MAX_JSON_BYTES || inflatedBytes > MAX_INFLATED_BYTES)
          throw new Error(`归档包内的文件过大，无法读取：${name}`)
        const value = parseJson(new TextDecoder().decode(await buffer(bytesOf(name))))
        if (value === undefined) throw damagedEntry(name)
        return value
      },
      unpack: (name, path, signal) =>
        pipeline(bytesOf(name), createWriteStream(path, { flags: 'wx', flush: true }), { signal }),
    })
  } finally {
    zip.close()
  }
}
