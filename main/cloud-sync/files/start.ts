import { createFileDigests } from '@main/support/file-digests'
import { createGate } from '@shared/async/gate'
import { isAllowedCloudAssetLocalPath } from '@shared/cloud-sync/asset-paths'
import type { CloudSyncContext } from '../context'
import { listWorkspaceAssetCandidates } from './candidates'
import { createAssetDownloads } from './download'
import { createAssetUploads } from './upload'

const MAX_PARALLEL_DOWNLOADS = 4

/** The ways of a project's files to the cloud and back. */
export function startCloudFiles(context: Pick<CloudSyncContext, 'client' | 'cloud' | 'workspace'>) {
  const { workspace } = context
  const digestOf = createFileDigests()
  const uploads = createAssetUploads(context, digestOf)
  const downloads = createAssetDownloads(context, uploads, digestOf)

  /** What cannot be had is left out, as it is without a cloud. */
  async function bringProjectFiles(projectId: string, signal?: AbortSignal): Promise<void> {
    const files = listWorkspaceAssetCandidates(await workspace.ensureWorkspaceDb(), projectId)
    const gate = createGate(MAX_PARALLEL_DOWNLOADS)
    const bring = (localPath: string) =>
      gate.run(() => downloads.ensureWorkspaceCloudAssetFreshByLocalPath(localPath), signal).catch(() => undefined)
    await Promise.all([...new Set(files.map(({ localPath }) => localPath))].map(bring))
    signal?.throwIfAborted()
  }

  workspace.steps.add('cloud-files', {
    beforeFileRead: async (path) =>
      isAllowedCloudAssetLocalPath(path) && downloads.ensureWorkspaceCloudAssetFreshByLocalPath(path),
    beforeProjectFilesRead: bringProjectFiles,
  })

  return { ...uploads, ...downloads }
}
