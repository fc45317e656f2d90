import type { BigIntStats } from 'node:fs'
import { stat } from 'node:fs/promises'

/** The same for all hard links of a file. Where the system has no inode numbers, every path is a file of its own. */
export function fileKey(path: string, { dev, ino }: BigIntStats): string {
  return ino ? `${dev}:${ino}` : path
}

/** Stays with a folder that is renamed. A copy has another one, here as on the next machine. */
export async function folderKey(path: string): Promise<string> {
  const { ino, birthtimeNs } = await stat(path, { bigint: true })
  return `${ino}:${birthtimeNs}`
}
