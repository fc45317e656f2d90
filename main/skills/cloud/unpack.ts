// An archive comes from the network: its names and sizes are judged as they are stored, and none is believed.
import { createWriteStream } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname, isAbsolute, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { crc32 } from 'node:zlib'
import { relativeManagedPath } from '@main/support/managed-path'
import { type Entry, fromBufferPromise, type ZipFile } from 'yauzl'
import { SKILL_FILE } from '../package-files'

const CLOUD_SKILL_MAX_FILES = 500
const MAX_UNCOMPRESSED_MIB = 50
const CLOUD_SKILL_MAX_UNCOMPRESSED_BYTES = MAX_UNCOMPRESSED_MIB * 1024 * 1024

const storedName = (entry: Entry) => entry.fileNameRaw.toString('utf8')

const isSymlink = (entry: Entry) => ((entry.externalFileAttributes >>> 16) & 0xf000) === 0xa000

function assertWithinLimit(bytes: number): void {
  if (bytes > CLOUD_SKILL_MAX_UNCOMPRESSED_BYTES)
    throw new Error(`云 Skill 解压体积超过 ${MAX_UNCOMPRESSED_MIB} MB 上限`)
}

function normalizeArchivePath(entry: Entry): string {
  const name = storedName(entry).replaceAll('\\', '/')
  const segments = name.split('/').filter(Boolean)
  const isUnsafe = !name || name.includes('\0') || /^([a-z]:)?\//i.test(name) || isAbsolute(name)
  if (isUnsafe || segments.some((segment) => segment === '.' || segment === '..')) {
    throw new Error(`云 Skill 制品包含不安全路径：${storedName(entry)}`)
  }
  return segments.join('/')
}

async function fileEntriesOf(zip: ZipFile): Promise<Entry[]> {
  const files: Entry[] = []
  for await (const entry of zip.eachEntry()) if (!/[/\\]$/.test(storedName(entry))) files.push(entry)
  if (files.length > CLOUD_SKILL_MAX_FILES) {
    throw new Error(`云 Skill 文件数超过上限：${files.length}/${CLOUD_SKILL_MAX_FILES}`)
  }
  assertWithinLimit(files.reduce((sum, entry) => sum + entry.uncompressedSize, 0))
  return files
}

/** Answers the bytes written. They are counted as they come, since an entry may hold far more than it declares. */
async function writeEntries(zip: ZipFile, files: Entry[], folder: string): Promise<number> {
  let totalBytes = 0
  let hasInstructions = false
  for (const entry of files) {
    if (isSymlink(entry)) throw new Error(`云 Skill 制品禁止包含符号链接：${storedName(entry)}`)
    const path = normalizeArchivePath(entry)
    const target = join(folder, path)
    if (!relativeManagedPath(folder, target)) throw new Error(`云 Skill 制品路径越界：${path}`)
    hasInstructions ||= path === SKILL_FILE

    async function* checked(chunks: AsyncIterable<Buffer>) {
      let sum = 0
      for await (const chunk of chunks) {
        totalBytes += chunk.length
        assertWithinLimit(totalBytes)
        sum = crc32(chunk, sum)
        yield chunk
      }
      if (sum !== entry.crc32) throw new Error(`下载的技能里有损坏的文件：${path}，请重新同步技能`)
    }
    await mkdir(dirname(target), { recursive: true })
    await pipeline(checked(await zip.openReadStreamPromise(entry)), createWriteStream(target))
  }
  if (!hasInstructions) throw new Error('云 Skill 制品根目录缺少 SKILL.md')
  return totalBytes
}

const remove = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 3 })

async function swapIntoPlace(built: string, destination: string, backup: string): Promise<void> {
  const hasBackup = await rename(destination, backup).then(
    () => true,
    () => false,
  )
  try {
    await rename(built, destination)
  } catch (error) {
    if (hasBackup) {
      await remove(destination)
      await rename(backup, destination).catch(() => {})
    }
    throw error
  }
  await remove(backup)
}

/** Afterwards `destination` is the whole new package, or what it was before. */
export async function materializeCloudSkillArchive(bytes: Buffer, destination: string) {
  const zip = await fromBufferPromise(bytes, { decodeStrings: false, validateEntrySizes: false })
  const files = await fileEntriesOf(zip)
  const stamp = `${process.pid}-${Date.now()}`
  const temporary = `${destination}.tmp-${stamp}`
  try {
    await remove(temporary)
    await mkdir(temporary, { recursive: true, mode: 0o700 })
    const totalBytes = await writeEntries(zip, files, temporary)
    await swapIntoPlace(temporary, destination, `${destination}.backup-${stamp}`)
    return { fileCount: files.length, totalBytes }
  } finally {
    await remove(temporary)
  }
}
