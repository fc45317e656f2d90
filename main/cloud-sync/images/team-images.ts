import type { TeamImages } from '@main/assets/team-images'
import { resolveCanonicalSceneIdentityId } from '@main/workspace/scene-aliases'
import type { WorkspaceStore } from '@main/workspace/store'
import { readDeletedFiles } from '../deleted-images/tombstones'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { noteImageListChange } from './publications'

export const createTeamImages = (workspace: Pick<WorkspaceStore, 'getWorkspaceDbIfInitialized'>): TeamImages => ({
  isTeamProject(projectId) {
    const db = workspace.getWorkspaceDbIfInitialized()
    return !!db && readWorkspaceCloudProjectBinding(db, projectId)?.ownerType === 'team'
  },
  noteImageListChange,
  readDeletedPaths: (db, projectId) =>
    readDeletedFiles(db)
      .filter((file) => file.projectId === projectId)
      .map(({ localPath }) => localPath),
  resolveCanonicalSceneIdentityId,
})
