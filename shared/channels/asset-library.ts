import type { WorkspaceAssetLibrarySnapshot } from '../images/types'
import { request } from './define'

interface MediumIds {
  projectId: string
  cloudProjectId: string
  cloudNodeId: string
  cloudMediaId: string
}

export interface LocalMedium {
  /** The path of the file among the managed assets. */
  localPath: string
  sha256: string
  revision: number
  state: 'ready'
  /** It was here already. */
  cacheHit: boolean
}

/** The library of pictures that a team keeps in its cloud. */
export const assetLibraryRequests = {
  /** `skipped` for a project that belongs to no team. */
  getWorkspaceCloudAssetLibrarySnapshot: request<
    { projectId: string },
    {
      skipped?: boolean
      reason?: 'not-team-bound'
      projectId?: string
      cloudProjectId?: string
      snapshot?: WorkspaceAssetLibrarySnapshot
    }
  >('plotvane:workspace-cloud-asset-library-snapshot', '读取团队云资产库失败'),
  materializeAssetLibraryMedia: request<MediumIds & { sha256?: string; revision?: number }, MediumIds & LocalMedium>(
    'plotvane:asset-library-materialize-media',
    '团队资产媒体下载失败',
  ),
}
