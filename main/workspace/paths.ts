import { join } from 'node:path'

export function getWorkspaceDbPath(dataDirectory: string): string {
  return join(dataDirectory, 'workspace.db')
}

/** Where versions from before the database kept the workspace. */
export function getWorkspaceFilePath(dataDirectory: string): string {
  return join(dataDirectory, 'workspace.json')
}
