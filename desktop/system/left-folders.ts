import { lstat, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'

/**
 * The folders with such names in the system's temporary one, for whoever looks for what a killed process has left there.
 * Other users can put theirs beside them, and swap a part for a link to the author's books while it is being removed.
 */
export async function leftTemporaryFolders(names: RegExp): Promise<string[]> {
  const paths = (await readdir(tmpdir())).filter((name) => names.test(name)).map((name) => join(tmpdir(), name))
  const ownUser = process.getuid?.()
  const isOwn = async (path: string) => {
    const status = await lstat(path).catch(() => undefined)
    return status?.isDirectory() && (ownUser === undefined || status.uid === ownUser)
  }
  const owned = await Promise.all(paths.map(isOwn))
  return paths.filter((_, index) => owned[index])
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return !(error instanceof Error && 'code' in error && error.code === 'ESRCH')
  }
}

/** Removes what processes have left that were killed. The names begin with the prefix and the id of their process. */
export async function removeLeftFolders(prefix: string): Promise<void> {
  const names = new RegExp(`^${prefix}(\\d+)-`)
  for (const folder of await leftTemporaryFolders(names)) {
    const [, owner] = names.exec(basename(folder)) ?? []
    if (!isRunning(Number(owner))) await rm(folder, { recursive: true, force: true })
  }
}
