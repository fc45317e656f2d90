import type { SqliteDatabase } from '@main/support/sqlite'
import type { ImageListChange } from './rows'

/** What the team cloud has to say about a project's pictures. */
export interface TeamImages {
  isTeamProject(projectId: string): boolean
  /** In the transaction that changed an entity's lists: what the change was, until the cloud has it. */
  noteImageListChange(db: SqliteDatabase, change: ImageListChange): void
  /** The paths that others have deleted. */
  readDeletedPaths(db: SqliteDatabase, projectId: string): string[]
  /** The scene that this one was merged into, else itself. */
  resolveCanonicalSceneIdentityId(db: SqliteDatabase, projectId: string, sceneId: string): string
}
