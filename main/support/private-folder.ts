import { chmodSync, mkdirSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** Makes the folder, or closes one that is there, to all but this user. */
export function ensurePrivateFolder(path: string): string {
  mkdirSync(path, { recursive: true, mode: 0o700 })
  try {
    chmodSync(path, 0o700)
  } catch {
    // Some file systems have no modes.
  }
  return path
}

/** Leaves a file or folder to its owner alone, where there is one. */
export function closeToOthers(path: string): void {
  try {
    chmodSync(path, statSync(path).mode & 0o700)
  } catch {
    // It is not there, or its file system has no modes.
  }
}

/** What all studios of one system user share, whatever their data folders: the locks and the local cloud's key. */
export function systemUserFolder(): string {
  return ensurePrivateFolder(process.env.PLOTVANE_PRIVATE_DIR?.trim() || join(homedir(), '.plotvane'))
}
