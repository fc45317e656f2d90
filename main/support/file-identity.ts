import type { BigIntStats } from 'node:fs'

/** The same for all hard links of a file. Where the system has no inode numbers, every path is a file of its own. */
export function fileKey(path: string, { dev, ino }: BigIntStats): string {
  return ino ? `${dev}:${ino}` : path
}
