import { lstat, readdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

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
