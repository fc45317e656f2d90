// The files of the user-data directory and the disk space that they take. Blocks its thread: for the worker only.
import { type BigIntStats, lstatSync, readdirSync, statfsSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { fileKey } from '@main/support/file-identity'
import { isMissing } from '@main/support/missing'
import { errorMessage, groupBy } from '@shared/values'

const PROGRESS_STEP = 500
/** Ten backups share their files, and yet each has an entry for every picture. */
const MAX_POSITIONS = 3_000_000
const MAX_WARNINGS = 30
const BLOCK_BYTES = 512
/** The single-instance markers of the browsers. */
const EXPECTED_LINK = /^(?:(?:browser-\w+|Partitions[\\/][\w-]+)[\\/])?Singleton(?:Lock|Cookie|Socket)$/

export interface StorageInventoryFile {
  path: string
  /** Equal for the hard links of one file. */
  key: string
  size: number
  allocated: number
  links: number
  mtime: number
  ctime: number
}

export interface Inventory {
  root: string
  /** Sorted by path. */
  files: StorageInventoryFile[]
  isComplete: boolean
  /** Later steps add their own. */
  warnings: Set<string>
}

export function describeFile(path: string, status: BigIntStats): StorageInventoryFile {
  const size = Number(status.size)
  const blocks = Number(status.blocks)
  return {
    path,
    key: fileKey(path, status),
    size,
    allocated: Number.isFinite(blocks) ? blocks * BLOCK_BYTES : size,
    links: Number(status.nlink),
    mtime: Number(status.mtimeMs),
    ctime: Number(status.ctimeMs),
  }
}

export function takeInventory(root: string, onProgress?: (files: number) => void): Inventory {
  const inventory: Inventory = { root, files: [], isComplete: true, warnings: new Set() }
  const { files, warnings } = inventory
  const stack = [root]
  const shown = (path: string) => relative(root, path) || '.'
  function markIncomplete(warning: string): void {
    inventory.isComplete = false
    warnings.add(warning)
  }
  function visit(path: string): void {
    const status = lstatSync(path, { bigint: true })
    if (status.isFile()) files.push(describeFile(path, status))
    else if (status.isDirectory()) for (const name of readdirSync(path)) stack.push(join(path, name))
    else if (status.isSymbolicLink() && !EXPECTED_LINK.test(shown(path))) warnings.add(`跳过链接：${shown(path)}`)
  }

  let visited = 0
  for (let path = stack.pop(); path !== undefined; path = stack.pop()) {
    if (++visited > MAX_POSITIONS) {
      markIncomplete('文件过多，本次统计未完成；请先按项目整理后重新扫描。')
      break
    }
    try {
      visit(path)
    } catch (error) {
      if (!isMissing(error)) markIncomplete(`无法读取 ${shown(path)}：${errorMessage(error)}`)
    }
    if (visited % PROGRESS_STEP === 0) onProgress?.(files.length)
  }
  files.sort((a, b) => (a.path < b.path ? -1 : 1))
  return inventory
}

function firstIndexFrom(files: readonly StorageInventoryFile[], path: string): number {
  let low = 0
  let high = files.length
  while (low < high) {
    const middle = (low + high) >>> 1
    if (files[middle]!.path < path) low = middle + 1
    else high = middle
  }
  return low
}

const AFTER_SEPARATOR = String.fromCharCode(sep.charCodeAt(0) + 1)

/** The files that are one of the paths or lie inside one, each once. */
export function filesAt({ files }: Inventory, paths: readonly string[]): StorageInventoryFile[] {
  const between = (from: string, to: string) => files.slice(firstIndexFrom(files, from), firstIndexFrom(files, to))
  const found = paths.flatMap((path) => [...between(path, `${path}\0`), ...between(path + sep, path + AFTER_SEPARATOR)])
  return [...new Set(found)]
}

/** The names of the folders directly in `folder` that hold a file. */
export function foldersIn(inventory: Inventory, folder: string): string[] {
  const segments = filesAt(inventory, [folder]).map(({ path }) => path.slice(folder.length + 1).split(sep))
  return [...new Set(segments.flatMap(([name, ...rest]) => (name && rest.length ? [name] : [])))]
}

function sumOverFiles(files: readonly StorageInventoryFile[], counts: (links: number, found: number) => boolean) {
  let bytes = 0
  for (const group of groupBy(files, ({ key }) => key).values()) {
    const [file] = group
    if (file && counts(file.links, group.length)) bytes += file.allocated
  }
  return bytes
}

export function allocatedBytes(files: readonly StorageInventoryFile[]): number {
  return sumOverFiles(files, () => true)
}

/** A file frees its space only when its last link goes. */
export function reclaimableBytes(files: readonly StorageInventoryFile[]): number {
  return sumOverFiles(files, (links, found) => found >= links)
}

export function freeBytesOf(root: string): number | null {
  try {
    const { bavail, bsize } = statfsSync(root)
    return bavail * bsize
  } catch {
    return null
  }
}

export const reportedWarnings = ({ warnings }: Inventory): string[] => [...warnings].slice(0, MAX_WARNINGS)
