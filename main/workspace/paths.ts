import { join } from 'node:path'

/** The folder of `workspace.db` and of every managed asset file. */
export function getWorkspaceDataDirPath(userDataDirectory: string): string {
  return join(userDataDirectory, 'data')
}

export function getWorkspaceDbPath(dataDirectory: string): string {
  return join(dataDirectory, 'workspace.db')
}

/** Where versions from before the database kept the workspace. */
export function getWorkspaceFilePath(dataDirectory: string): string {
  return join(dataDirectory, 'workspace.json')
}
