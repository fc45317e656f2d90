import type { AiService } from '@main/ai/service'
import type { AssetFiles } from '@main/asset-files/files'
import type { HostChannels } from '@main/channels/types'
import type { SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceStore } from '@main/workspace/store'
import type { TeamPublication } from '@shared/assets/requests'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { ImageLists } from './image-lists'
import type { ImageEntity } from './rows'
import type { StoredImages } from './stored-images'

/** What the team cloud has to say about a project's pictures. */
export interface TeamImages {
  isTeamProject(projectId: string): boolean
  /** Starts the publication of pictures that an entity has just been given. */
  publishAddedImages(entity: ImageEntity, addedImages: string[]): Promise<TeamPublication>
  /** The paths that others have deleted. */
  readDeletedPaths(db: SqliteDatabase, projectId: string): string[]
  /** The scene that this one was merged into, else itself. */
  resolveCanonicalSceneIdentityId(db: SqliteDatabase, projectId: string, sceneId: string): string
}

/** What the picture channels share. */
export interface AssetContext extends Pick<AiService, 'withCancellableAiTask'> {
  channels: HostChannels
  workspace: WorkspaceStore
  assets: AssetFiles
  lists: ImageLists
  team: TeamImages
  /** With what pages have published but not saved; nothing when there is no such project. */
  readProject(projectId: string): Promise<ProjectWorkspace | undefined>
  readStoredImages(projectId: string): Promise<StoredImages>
}
