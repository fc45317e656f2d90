import type { Fence } from '../core/session-scope'

/** The most files that one choice may bring. */
export const MAX_CHOSEN_FILES = 100
/** Of all choices: an author adds to what is chosen already. They are handles, not contents. */
export const MAX_STAGED_FILES = 2000

const PREFIX = 'web-file://'

/** Under which account, and for which project, a file was chosen. */
export type StagedBrowserFileScope = Pick<Fence, 'epoch'> & { projectId?: string }

interface Entry extends StagedBrowserFileScope {
  file: File
}

let lastId = 0

const isSameScope = (entry: StagedBrowserFileScope, expected?: StagedBrowserFileScope) =>
  !expected ||
  (entry.epoch === expected.epoch &&
    (!entry.projectId || !expected.projectId || entry.projectId === expected.projectId))

/** Files that the author has chosen. Each has a path, which travels through the interface as a path of the desktop does. */
export function createStagedBrowserFiles() {
  const entries = new Map<string, Entry>()
  const aliases = new Map<string, string>()

  const idOf = (path: string) => (path.startsWith(PREFIX) ? path.slice(PREFIX.length) : aliases.get(path))

  function release(id: string): void {
    entries.delete(id)
    for (const [path, target] of aliases) if (target === id) aliases.delete(path)
  }

  return {
    stageBrowserFile(file: File, { epoch, projectId }: StagedBrowserFileScope): string {
      const id = `web-file-${++lastId}`
      entries.set(id, { file, epoch, projectId })
      const [oldest] = entries.keys()
      if (entries.size > MAX_STAGED_FILES && oldest) release(oldest)
      return PREFIX + id
    },
    /** For the name that the backend has given the same file. */
    aliasStagedBrowserFile(path: string, file: File, scope?: StagedBrowserFileScope): void {
      if (!path || path.startsWith(PREFIX)) return
      const [newest] =
        [...entries].reverse().find(([, entry]) => entry.file === file && isSameScope(entry, scope)) ?? []
      if (newest) aliases.set(path, newest)
    },
    getStagedBrowserFile(path: string, expected?: StagedBrowserFileScope): File | undefined {
      const entry = entries.get(idOf(path) ?? '')
      return entry && isSameScope(entry, expected) ? entry.file : undefined
    },
    releaseStagedBrowserFile(path: string): void {
      const id = idOf(path)
      if (id) release(id)
    },
    clearStagedBrowserFiles(): void {
      entries.clear()
      aliases.clear()
    },
  }
}
